import type { Services } from '../services/index.ts';

export interface Pictured {
  originalFilename: string | null;
  thumbnailUrl: string | null;
}

/** What a page shows, with the stored pictures in the place of the agencies' own. */
export function createPictures(thumbnailCache: Services['thumbnailCache']) {
  return {
    /** A picture that isn't stored yet is waited for, though not for long. */
    async waitForPicture<Item extends Pictured>(item: Item): Promise<Item> {
      const { originalFilename, thumbnailUrl } = item;
      return { ...item, thumbnailUrl: await thumbnailCache.waitForThumbnail(originalFilename, thumbnailUrl) };
    },
    /** One that isn't stored yet is loaded for the next time. */
    async showCached<Item extends Pictured>(item: Item): Promise<Item> {
      const { originalFilename, thumbnailUrl } = item;
      return { ...item, thumbnailUrl: await thumbnailCache.takeCachedThumbnail(originalFilename, thumbnailUrl) };
    },
  };
}
