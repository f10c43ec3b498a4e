/**
 * Writes a PDF with a single page by hand: five numbered objects, a table of where each begins,
 * and a trailer that leads to the table. Everything goes through `write`, whose running byte count
 * supplies the offsets, so parts must be written in file order.
 */
const PAGE_WIDTH = 842;

/** A PDF file whose one page is the picture, in its proportions and as wide as an A4 sheet is long. */
export function buildImagePdf(jpegBytes: Uint8Array, imageWidth: number, imageHeight: number): Uint8Array<ArrayBuffer> {
  // For 3200 × 1200 pixels: 842 × 1200 / 3200 = 315.75, so the page is 316 high.
  const pageHeight = Math.round((PAGE_WIDTH * imageHeight) / imageWidth);
  // PDF draws an image as a square of one unit; `cm` stretches it over the page.
  const content = `q\n${PAGE_WIDTH} 0 0 ${pageHeight} 0 0 cm\n/Im0 Do\nQ\n`;
  const image = `<< /Type /XObject /Subtype /Image /Width ${imageWidth} /Height ${imageHeight} /ColorSpace /DeviceRGB`
    + ` /BitsPerComponent 8 /Filter /DCTDecode /Length ${jpegBytes.length} >>`;
  const objects = [
    ['<< /Type /Catalog /Pages 2 0 R >>'],
    ['<< /Type /Pages /Kids [3 0 R] /Count 1 >>'],
    [`<< /Type /Page /Parent 2 0 R /MediaBox [0 0 ${PAGE_WIDTH} ${pageHeight}]`
      + ' /Resources << /XObject << /Im0 4 0 R >> >> /Contents 5 0 R >>'],
    [`${image}\nstream\n`, jpegBytes, '\nendstream'],
    [`<< /Length ${content.length} >>\nstream\n${content}endstream`],
  ];

  const file: Uint8Array[] = [];
  let length = 0;
  const write = (part: string | Uint8Array): void => {
    const bytes = typeof part === 'string' ? new TextEncoder().encode(part) : part;
    file.push(bytes);
    length += bytes.length;
  };

  write('%PDF-1.4\n');
  // Bytes that are no text tell other programs not to touch the file.
  write(Uint8Array.of(0x25, 0xc3, 0xa2, 0xc3, 0xa3, 0xc3, 0x8f, 0xc3, 0x93, 0x0a));
  const offsets = objects.map((parts, index) => {
    // Taken before the object is written: nine bytes of header and ten of the binary line put
    // object 1 at 19.
    const offset = length;
    [`${index + 1} 0 obj\n`, ...parts, '\nendobj\n'].forEach(write);
    return offset;
  });
  const tableOffset = length;
  write(`xref\n0 ${objects.length + 1}\n0000000000 65535 f \n`);
  // The format wants exactly 20 bytes an entry, hence the padding and the space before the line
  // break.
  for (const offset of offsets) write(`${String(offset).padStart(10, '0')} 00000 n \n`);
  write(`trailer\n<< /Size ${objects.length + 1} /Root 1 0 R >>\nstartxref\n${tableOffset}\n%%EOF`);
  return joinBytes(file, length);
}

function joinBytes(parts: Uint8Array[], length: number): Uint8Array<ArrayBuffer> {
  const bytes = new Uint8Array(length);
  let at = 0;
  for (const part of parts) {
    bytes.set(part, at);
    at += part.length;
  }
  return bytes;
}
