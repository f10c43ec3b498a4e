/** Agencies write the same as on_demand and On Demand, Subscription and Subscriptions: the first spelling stands for all. */
export function createSpelling(): (term: string | null) => string {
  const spellings = new Map<string, string>();
  return term => {
    const name = term?.trim() || 'Unknown';
    const word = name.toLowerCase().replaceAll('_', ' ').replace(/s$/, '');
    if (!spellings.has(word)) spellings.set(word, name);
    return spellings.get(word)!;
  };
}
