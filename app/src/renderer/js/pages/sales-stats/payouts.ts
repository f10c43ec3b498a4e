import { PAYOUT_CATEGORIES, type SalesStats, type SalesStatsQuery, type UnattributedPayoutsQuery } from '../../../../shared/salesStats.ts';
import { bindExports } from '../../controls/exportMenus.ts';
import { showFacts } from '../../controls/facts.ts';
import { findElement } from '../../elements.ts';
import { formatMoney, formatNumber, formatPercent } from '../../texts/formats.ts';
import { writeCount } from '../../texts/plurals.ts';
import { tr, writeLabel } from './texts.ts';

/** The menu writes the payments of the card into a file, and a line below tells how that went. */
export function bindPayoutExports(getQuery: () => SalesStatsQuery): void {
  bindExports(findElement('sales-stats-export'), async format => {
    showStatus(null);
    const { canceled, rows = 0 } = await window.api.exportUnattributedPayouts(
      { ...getQuery(), format: format as UnattributedPayoutsQuery['format'] });
    if (!canceled) showStatus(writeCount('salesStatsPage.unattributedExported', rows));
  }, () => showStatus(tr('unattributedExportError'), true));
}

/** Payments of the account: their sum, and what they are for. */
export function renderUnattributed(stats: SalesStats): void {
  // The last export's message was about an earlier drawing, maybe in another language.
  showStatus(null);
  const { unattributed } = stats;
  const total = unattributed.reduce((sum, { earnings }) => sum + earnings, 0);
  const facts = unattributed.map(({ label, sales, earnings }) => ({
    label: Object.hasOwn(PAYOUT_CATEGORIES, label) ? tr(PAYOUT_CATEGORIES[label]!) : writeLabel(label),
    value: [formatMoney(earnings)],
    note: [`${formatNumber(sales)} ${tr(sales === 1 ? 'payout' : 'payouts')} · ${formatPercent(getShare(stats, label), 1)}`],
  }));
  const sum = findElement('sales-stats-payouts-total');
  sum.textContent = formatMoney(total);
  sum.parentElement!.classList.toggle('has-many', facts.length > 3);
  showFacts('sales-stats-payouts', facts.length > 0 ? facts : [{ label: tr('noUnattributed'), value: [formatMoney(0)] }]);
}

/** The label's share of all earnings. A label without payments of its own ("Other") stands for all categories not shown. */
function getShare({ unattributed, unattributedDetails }: SalesStats, label: string): number {
  const shares = new Map(unattributedDetails.map(payout => [payout.category, payout.categoryEarningsSharePercent]));
  const others = [...shares].filter(([category]) => !unattributed.some(item => item.label === category));
  return shares.get(label) ?? others.reduce((sum, [, share]) => sum + share, 0);
}

function showStatus(text: string | null, isError = false): void {
  const line = findElement('sales-stats-export-status');
  line.hidden = text === null;
  line.textContent = text;
  line.classList.toggle('is-error', isError);
}
