/** Texts in the order in which they first came. A column of their places takes a tenth of the memory of the texts. */
interface Dictionary {
  texts: string[];
  /** The text's place; a new text gets one. */
  getPlace(text: string): number;
}

export function createDictionary(texts: string[] = []): Dictionary {
  const places = new Map(texts.map((text, place) => [text, place]));
  return {
    texts,
    getPlace(text) {
      let place = places.get(text);
      if (place === undefined) {
        place = texts.push(text) - 1;
        places.set(text, place);
      }
      return place;
    },
  };
}
