import { takeLastSegment } from '../../common/fileNames.ts';
import { normalizeOriginalFilename as removeAgencyToken } from '../../database/normalization/assets/originalFilename.ts';

/**
 * The portfolio's rule for file names. Unlike others it also finds a file again whose name came with a folder and an
 * agency's token ("shoots/7Z_beach.jpg").
 */
export function normalizedFilename(filename: string | null | undefined): string {
  const name = removeAgencyToken(takeLastSegment(filename)) ?? '';
  return name.normalize('NFKC').toLocaleLowerCase('en-US');
}
