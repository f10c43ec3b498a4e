import { createElement } from '../elements.ts';
import { buildImagePdf } from './imagePdf.ts';
import type { Picture } from './picture.ts';

/** The height of a sheet for its width: A4 across, without its margins. */
const SHEET = 194 / 281;

const SVG_TYPE = 'image/svg+xml;charset=utf-8';

/** Saves the picture where the user wants it. `scale` makes a PNG sharper. */
export async function savePicture(picture: Picture, format: 'svg' | 'png', name: string, scale = 1): Promise<void> {
  const blob = format === 'svg'
    ? new Blob([serializePicture(picture)], { type: SVG_TYPE })
    : await encode(await renderPicture(picture, scale), 'image/png');
  await downloadBlob(blob, `${name}.${format}`);
}

/** Saves a PDF whose page has the picture's proportions. The picture in it has pixels, two for each unit. */
export async function saveImagePdf(picture: Picture, name: string): Promise<void> {
  const canvas = await renderPicture(picture, 2);
  const jpeg = await encode(canvas, 'image/jpeg', 0.96);
  const bytes = buildImagePdf(new Uint8Array(await jpeg.arrayBuffer()), canvas.width, canvas.height);
  await downloadBlob(new Blob([bytes], { type: 'application/pdf' }), `${name}.pdf`);
}

/** Has the picture printed on a sheet, sharp at any size. The main process asks for the file, named for the title. */
export async function printPicture(picture: Picture, title: string): Promise<void> {
  const { svg, width, height } = picture;
  // The first line of a picture says what it shows.
  const heading = svg.querySelector('text')!.textContent!;
  await window.api.exportPortfolioHealthPdf({ title, heading, svg: wrapForPrint(picture), width, height });
}

/** Saves a chart in the format that an export menu names: `pdf`, `png` or `svg`. */
export async function saveChart(picture: Picture, name: string, format: string): Promise<void> {
  if (format === 'pdf') await printPicture(picture, name);
  else await savePicture(picture, format === 'svg' ? 'svg' : 'png', name);
}

/** Without characters that no picture file may hold: names pasted from other programs, or cut within one, have them. */
export function serializePicture({ svg }: Picture): string {
  return new XMLSerializer().serializeToString(svg)
    .replace(/[\0-\x08\x0b\x0c\x0e-\x1f\ufffe\uffff]|\p{Surrogate}/gu, '');
}

export async function renderPicture(picture: Picture, scale: number): Promise<HTMLCanvasElement> {
  const { width, height, background } = picture;
  const image = new Image();
  image.src = getAddress(picture);
  await image.decode();
  const canvas = createElement('canvas', { width: Math.round(width * scale), height: Math.round(height * scale) });
  const context = canvas.getContext('2d');
  if (!context) throw new Error('Could not prepare the chart image.');
  context.fillStyle = background;
  context.fillRect(0, 0, canvas.width, canvas.height);
  context.drawImage(image, 0, 0, canvas.width, canvas.height);
  return canvas;
}

/** Through the main process, which asks before it replaces a file and tells when it could not be written. */
export async function downloadBlob(blob: Blob, filename: string): Promise<void> {
  const reader = new FileReader();
  await new Promise((resolve, reject) => {
    Object.assign(reader, { onload: resolve, onerror: reject });
    reader.readAsDataURL(blob);
  });
  await window.api.saveFile(filename, (reader.result as string).split(',', 2)[1] ?? '');
}

async function encode(canvas: HTMLCanvasElement, type: string, quality?: number): Promise<Blob> {
  const blob = await new Promise<Blob | null>(resolve => { canvas.toBlob(resolve, type, quality); });
  if (!blob) throw new Error(`Could not encode the chart as ${type === 'image/png' ? 'PNG' : 'JPEG'}.`);
  return blob;
}

/** The window's policy admits pictures from data addresses only. */
function getAddress(picture: Picture): string {
  return `data:${SVG_TYPE},${encodeURIComponent(serializePicture(picture))}`;
}

/** The printed document may load no font. A picture in it brings its own, and a high one is shown part by part. */
function wrapForPrint(picture: Picture): string {
  const { width, height } = picture;
  const image = `<image id="picture" width="${width}" height="${height}" href="${getAddress(picture)}"/>`;
  return splitIntoSheets(picture).map(({ top, bottom }) => (
    `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${bottom - top}" viewBox="0 ${top} ${width} ${bottom - top}">`
    + `${top === 0 ? image : '<use href="#picture"/>'}</svg>`)).join('');
}

function splitIntoSheets({ width, height, breaks = [] }: Picture): { top: number; bottom: number }[] {
  const sheet = Math.floor(width * SHEET);
  const sheets = [];
  let top = 0;
  while (breaks.length > 0 && breaks.at(-1)! - top > sheet) {
    const bottom = breaks.findLast(place => place > top && place - top <= sheet) ?? top + sheet;
    sheets.push({ top, bottom });
    top = bottom;
  }
  // Below the content there is only margin.
  return [...sheets, { top, bottom: breaks.length > 0 ? Math.min(height, top + sheet) : height }];
}
