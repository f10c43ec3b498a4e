import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { printToPdf } from '../../platform/index.ts';
import { pagesFolder } from '../common/paths.ts';

const ROWS_AT_ONCE = 1500;

interface PrintedPage {
  paper: 'A3' | 'A4';
  title: string;
  subtitle: string;
  /** The bytes of a PNG, which stand with the program's name at the right of the title. */
  logo: Buffer | null;
  styles: string;
  /** Markup, with every text in it escaped. */
  body: string;
}

/** A document to print across the sheet. It may load nothing and run nothing. */
export function createPrintedPage({ paper, title, subtitle, logo, styles, body }: PrintedPage): string {
  return `<!DOCTYPE html>
<meta charset="utf-8">
<meta http-equiv="Content-Security-Policy" content="default-src 'none'; style-src 'unsafe-inline'; img-src data:">
<title>${escapeHtml(title)}</title>
<style>
@page { size: ${paper} landscape; margin: 12mm; }
body { margin: 0; font-family: sans-serif; }
header { display: flex; justify-content: space-between; margin-bottom: 12pt; }
h1, p { margin: 0; }
.brand { display: flex; align-items: center; gap: 6pt; height: 24px; font-weight: bold; }
${styles}
</style>
<header><div><h1>${escapeHtml(title)}</h1><p>${escapeHtml(subtitle)}</p></div>${logo ? createBrand(logo) : ''}</header>
${body}`;
}

/** Prints a table with any number of rows: a long one in parts, each a document with its own heading. */
export function printTable<Row>(rows: readonly Row[], createPart: (rows: Row[]) => string): Promise<Buffer> {
  const parts = Array.from({ length: Math.ceil(rows.length / ROWS_AT_ONCE) || 1 }, (_, part) => (
    createPart(rows.slice(part * ROWS_AT_ONCE, (part + 1) * ROWS_AT_ONCE))));
  return printToPdf(parts, { landscape: true, printBackground: true });
}

export function readPrintedLogo(): Buffer {
  return readFileSync(join(pagesFolder, 'Media', 'dashboard', 'logo-mark-transparent.png'));
}

export function escapeHtml(text: string): string {
  return text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;').replaceAll('"', '&quot;');
}

function createBrand(logo: Buffer): string {
  const address = `data:image/png;base64,${logo.toString('base64')}`;
  return `<div class="brand"><img src="${address}" width="24" height="24" alt="">Brindlemark</div>`;
}
