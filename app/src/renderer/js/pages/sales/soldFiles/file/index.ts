/*
 * Runs the dialog of one sold file: its head, its four tabs and the links to the agencies. Opening
 * it resets the controls, shows what the list already knows and asks for the details; once they
 * arrive, the head is drawn again and the chosen tab is filled. Later tab changes draw from the
 * details that the dialog holds.
 */
import type { SoldFileDetails, SoldFileDetailsQuery, SoldFileItem } from '../../../../../../shared/soldFiles.ts';
import { bindChoice, getChoice, setChoice } from '../../../../controls/choice.ts';
import { createElement, createSwatch, findElement } from '../../../../elements.ts';
import { t } from '../../../../shell/translations.ts';
import { getAgencyName } from '../../../../texts/agencyNames.ts';
import { defineDialog } from '../../../defineDialog.ts';
import { mediaIcon } from '../formatting.ts';
import { breakdownDetail } from './breakdown.ts';
import { bindHistoryChart, resetHistoryChart } from './chart.ts';
import { bindHistory, historyDetail } from './history.ts';
import { metadataDetail } from './metadata.ts';
import { overviewDetail } from './overview.ts';
import { showAllTime } from './period.ts';
import { getFileName } from './texts.ts';

/**
 * Each key is both the value of a tab's button and the end of its panel's id, such as
 * asset-history.
 */
const TABS = {
  overview: overviewDetail, history: historyDetail, breakdown: breakdownDetail, metadata: metadataDetail,
};
type Tab = keyof typeof TABS;

/**
 * The controls outlive each opening, so a second binding would run every handler twice.
 */
let isBound = false;

const dialog = defineDialog<SoldFileDetails, SoldFileDetailsQuery>({
  page: 'sales',
  dialog: 'asset-dialog',
  status: 'asset-status',
  body: 'asset-body',
  loading: 'salesDetail.loading',
  failure: 'salesDetail.loadError',
  load: query => window.api.getSales2AssetDetails(query),
  draw(details) {
    showHead(details);
    renderTab(details);
  },
});

/** Opens the dialog with everything that is known of the file, and points out the sale that was clicked. */
export function openDetail(item: SoldFileItem): void {
  if (!isBound) bindDialog();
  // These resets come before the request, so that a file doesn't start with the tab or period left
  // by the one before.
  setChoice(findElement('asset-tabs'), 'overview');
  resetHistoryChart();
  showAllTime('history');
  // The item has no addresses, so the links of the former file are cleared until the details bring
  // new ones.
  showHead({ ...item, agencies: [] });
  dialog.open({ filenameKey: item.filenameKey, saleId: item.saleId });
}

function bindDialog(): void {
  isBound = true;
  bindHistoryChart(dialog.getDetails);
  bindHistory(dialog.getDetails);
  bindChoice(findElement('asset-tabs'), () => {
    const details = dialog.getDetails();
    // While the details are loading there is nothing to draw; the choice is kept, and draw reads
    // it when they arrive.
    if (details) renderTab(details);
    findElement('asset-body').scrollTop = 0;
  });
  findElement('asset-dialog').addEventListener('close', () => {
    // A film would play on unseen, as closing a dialog doesn't stop it.
    for (const film of document.querySelectorAll<HTMLVideoElement>('#asset-body video')) film.pause();
  });
}

function renderTab(details: SoldFileDetails): void {
  const tab = getChoice<Tab>(findElement('asset-tabs'));
  for (const name of Object.keys(TABS)) findElement(`asset-${name}`).hidden = name !== tab;
  // Only the visible panel is drawn. The others may still hold an earlier file, which is harmless
  // as long as each is redrawn when chosen.
  TABS[tab](details);
}

function showHead(file: Pick<SoldFileDetails, 'title' | 'originalFilename' | 'mediaType' | 'agencies'>): void {
  const name = getFileName(file);
  const heading = findElement('asset-title');
  heading.textContent = heading.title = file.title || name || t('sales.asset');
  // Left blank where it would repeat the title, as with payments, whose name is their title.
  findElement('asset-filename').textContent = name === file.title ? '' : name;
  findElement('asset-icon').className = `icon icon-${mediaIcon(file.mediaType)}`;
  findElement('asset-links').replaceChildren(...file.agencies.flatMap(({ agencyId, assetId, publicUrl }) => (
    assetId && publicUrl ? [createLink(agencyId, assetId, publicUrl)] : [])));
}

/** Leads to the file's page at an agency, in the user's own browser. */
function createLink(agencyId: string, assetId: string, address: string): HTMLElement {
  const link = createElement('button', { type: 'button' },
    createSwatch(`agency-${agencyId}`),
    `${getAgencyName(agencyId)} · ${assetId} ↗`);
  link.addEventListener('click', () => {
    window.api.openAgencyAsset(address).catch(error => console.warn('[sales2] Could not open the page:', error));
  });
  return link;
}
