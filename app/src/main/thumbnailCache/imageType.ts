/** The picture's type by its first bytes, whatever its sender says; null for anything but the four types. */
export function detectImageMime(bytes: Buffer): string | null {
  const startsWith = (text: string, offset = 0): boolean =>
    bytes.toString('latin1', offset, offset + text.length) === text;

  if (startsWith('\xff\xd8\xff')) return 'image/jpeg';
  if (startsWith('\x89PNG\r\n\x1a\n')) return 'image/png';
  if (startsWith('RIFF') && startsWith('WEBP', 8)) return 'image/webp';
  if (startsWith('GIF87a') || startsWith('GIF89a')) return 'image/gif';
  return null;
}
