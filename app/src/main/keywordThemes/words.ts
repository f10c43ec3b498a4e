/** Keywords that say how a picture was made or framed, not what it shows. */
const GENERIC = new Set([
  '4k', '8k', 'a', 'an', 'and', 'at', 'background', 'beautiful', 'beauty', 'by', 'cinematic', 'clip', 'closeup',
  'close-up', 'color', 'colour', 'concept', 'copy space', 'design', 'detail', 'for', 'footage', 'from', 'hd',
  'horizontal', 'illustration', 'image', 'in', 'macro', 'modern', 'natural', 'nature', 'no people', 'nobody', 'of',
  'on', 'outdoor', 'outdoors', 'photo', 'photography', 'picture', 'real', 'scene', 'shot', 'stock', 'the', 'to',
  'vertical', 'video', 'view', 'with',
].map(word => singular(clean(word))));

const SELLING_WORDS = /\b(?:royalty[ -]?free|stock (?:photo|image|video|footage)|4k|8k|uhd|hd)\b/gi;
const LONGEST_TITLE = 300;

/** The form in which keywords are compared: "Trees" and "tree" are one. Empty for a keyword that tells no subject. */
export function normalize(keyword: string): string {
  const word = singular(clean(keyword));
  return /^[0-9]*$/.test(word) || GENERIC.has(word) ? '' : word;
}

export function cleanTitle(title: string | null | undefined): string {
  return (title ?? '').normalize('NFKC').replace(SELLING_WORDS, ' ').replace(/[_|–—-]+/g, ' ').replace(/\s+/g, ' ')
    .trim().slice(0, LONGEST_TITLE);
}

function clean(text: string): string {
  return text.normalize('NFKC').trim().toLocaleLowerCase('en-US').replace(/[^\p{L}\p{N}\s']/gu, ' ')
    .replace(/\s+/g, ' ').trim();
}

function singular(word: string): string {
  if (word.length < 5 || word.includes(' ')) return word;
  if (word.endsWith('ies') && word.length > 5) return `${word.slice(0, -3)}y`;
  if (word.endsWith('sses')) return word.slice(0, -2);
  return /(?<![sui])s$/.test(word) ? word.slice(0, -1) : word;
}
