import type { Services } from '../services/index.ts';

export interface Pictured {
  originalFilename: string | null;
  thumbnailUrl: string | null;
}

/** Gives items, on their way to a page, the address of their stored picture in place of the agency's own. */
export function createPictures(thumbnailCache: Services['thumbnailCache']) {
  return {
    /** A picture that isn't stored yet is waited for, though not for long. */
    async waitForPicture<Item extends Pictured>(item: Item): Promise<Item> {
      const { originalFilename, thumbnailUrl } = item;
      return { ...item, thumbnailUrl: await thumbnailCache.waitForThumbnail(originalFilename, thumbnailUrl) };
    },
    /** An item whose picture isn't stored yet keeps the agency's address, while the picture is loaded for the next time. */
    async showCached<Item extends Pictured>(item: Item): Promise<Item> {
      const { originalFilename, thumbnailUrl } = item;
      return { ...item, thumbnailUrl: await thumbnailCache.takeCachedThumbnail(originalFilename, thumbnailUrl) };
    },
  };
}
