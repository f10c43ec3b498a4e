import { createTestPage, type TestPage } from '../pages/testPage.ts';
import { accountSite } from './sites.ts';

/** The values of the form's lists. */
export type TestForm = Record<'reportTypes' | 'years' | 'months' | 'contractIds', string[]> & { selectedYear: string };

export interface TestRoyalty {
  contract: string;
  invoice: string;
  item?: string;
  /** As the site writes it: "05-mar-2026". */
  day: string;
  /** That of the statement, where it is another: "apr-2026". */
  month?: string;
}

const HEADINGS = [
  'Name', 'Contact ID', 'Contract ID', 'Invoice Number', 'Royalty Month', 'Sales Date', 'Asset Number', 'Gross Royalty in USD',
];

/**
 * The page on which one asks for statements. These have names as "2026-03 tsv 88"; `answer` gives a status, a table or page, or why
 * nothing came.
 */
export function createExportPage(form: TestForm, answer: (statement: string) => number | string): TestPage {
  const page = createTestPage(() => ({}), {
    viewPage: () => ({ address: page.getUrl(), status: 200, isBotCheck: false, isProven: true }),
    readForm: () => form,
    sendForm: script => {
      const [year, month, contract, format] = ['Years', 'Months', 'contractId', 'exportFormat']
        .map(name => new RegExp(`"${name}": "(\\w+)"`).exec(script)![1]!) as [string, string, string, string];
      const shown = answer(`${year}-${month} ${format} ${contract}`);
      return {
        failure: String(shown).startsWith('ERR') ? shown : null, status: typeof shown === 'number' ? shown : 200,
        address: `${accountSite.origin}/Reports/Royalties`, text: String(shown),
      };
    },
  });
  return page;
}

export function writeStatement(royalties: readonly TestRoyalty[]): string {
  const rows = royalties.map(({ contract, invoice, item = '', day, month = day.slice(3) }) => (
    ['', '', contract, invoice, month, day, item, '1.50']));
  return [HEADINGS, ...rows].map(cells => cells.join('\t')).join('\n');
}
