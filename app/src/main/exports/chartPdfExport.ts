import { printToPdf } from '../../platform/index.ts';
import type { AppWindow, FileToSave } from '../../platform/types.ts';
import { formatUtcDate } from '../../shared/calendar.ts';
import type { ChartPdfExportRequest } from '../../shared/portfolioTrends.ts';
import { escapeHtml } from './printedPage.ts';
import { saveExport } from './saveExport.ts';

const LONGEST_SVG = 8_000_000;
const LONGEST_STEM = 90;

/** Prints a page's chart on A4 and saves it where the user wants it. A chart higher than a sheet goes on on the next. */
export async function exportPortfolioHealthPdf(
  window: AppWindow, request: Partial<ChartPdfExportRequest>,
): Promise<{ canceled: boolean }> {
  return saveExport(window, await createChartFile(request));
}

export async function createChartFile(
  request: Partial<Record<keyof ChartPdfExportRequest, unknown>>, now = new Date(),
): Promise<FileToSave> {
  const svg = String(request.svg ?? '');
  if (!svg.startsWith('<svg') || svg.length > LONGEST_SVG) throw new Error('Invalid portfolio trends chart export.');
  const viewport = {
    width: clampSize(request.width, { least: 320, usual: 1400, most: 1600 }),
    height: clampSize(request.height, { least: 240, usual: 900, most: 1200 }),
  };
  const document = createDocument(svg, String(request.heading ?? ''));
  const content = await printToPdf(document, { landscape: true, printBackground: true, viewport });
  return { name: createFileName(request.title, now), content };
}

/** Of the title only plain letters and digits are left, so that every system takes the name. */
export function createFileName(title: unknown, now: Date): string {
  const words = String(title ?? '').toLowerCase().replace(/[^a-z\d]+/g, '-').replace(/^-|-$/g, '');
  return `${words.slice(0, LONGEST_STEM) || 'portfolio-trends'}-${formatUtcDate(now)}.pdf`;
}

function clampSize(value: unknown, { least, usual, most }: Record<'least' | 'usual' | 'most', number>): number {
  return Math.min(Math.max(Number(value) || usual, least), most);
}

/** The document to print. It may load nothing and run nothing, whatever the picture holds. */
function createDocument(svg: string, heading: string): string {
  return `<!DOCTYPE html>
<meta charset="utf-8">
<meta http-equiv="Content-Security-Policy" content="default-src 'none'; img-src data:; style-src 'unsafe-inline'">
<title>${escapeHtml(heading)}</title>
<style>
@page { size: A4 landscape; margin: 8mm; }
html, body { margin: 0; padding: 0; background: white; }
body { width: 100%; font-family: system-ui, sans-serif; }
body > svg { display: block; width: 100%; max-width: 100%; height: auto; }
svg + svg { break-before: page; }
</style>
${svg}`;
}
