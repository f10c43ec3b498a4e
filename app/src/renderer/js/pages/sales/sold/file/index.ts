/*
 * Runs the dialog that shows one sold file in four tabs. openDetail fills the head from the
 * clicked item at once, then has the part load the details, which renderDetail draws with the head
 * and the chosen tab. The object in opened is both the query and the token of the current opening:
 * getDetails gives out an answer only while its query is that same object. So opened has to be set
 * before the refresh.
 */
import type { SoldAssetDetails, SoldAssetDetailsQuery, SoldAssetItem } from '../../../../../../shared/soldAssets.ts';
import { getAgencyName } from '../../../../agencyNames.ts';
import { bindChoice, getChoice, setChoice } from '../../../../controls/choice.ts';
import { createElement, findElement } from '../../../../elements.ts';
import { definePart } from '../../../definePage.ts';
import { mediaIcon } from '../formatting.ts';
import { breakdownDetail } from './breakdown.ts';
import { bindHistoryChart, resetHistoryChart } from './chart.ts';
import { bindHistory, historyDetail } from './history.ts';
import { metadataDetail } from './metadata.ts';
import { overviewDetail } from './overview.ts';
import { showAllTime } from './period.ts';
import { getFileName } from './texts.ts';

const TABS = {
  overview: overviewDetail, history: historyDetail, breakdown: breakdownDetail, metadata: metadataDetail,
};
type Tab = keyof typeof TABS;

interface Answer {
  query: SoldAssetDetailsQuery;
  details: SoldAssetDetails;
}

/**
 * The listeners are added at the first opening and must not be added again, or a click would be
 * handled twice.
 */
let isBound = false;
/** What the dialog is about. */
let opened: SoldAssetDetailsQuery | null = null;

const part = definePart<Answer, SoldAssetDetailsQuery>({
  name: 'sales',
  redrawOn: ['lang'],
  area: 'asset-dialog',
  readQuery: () => opened,
  async load(query) {
    const details = await window.api.getSales2AssetDetails(query);
    // An empty reply is turned into a failure, so that no Answer exists without details.
    if (!details) throw new Error(`No sale of ${query.filenameKey} is stored.`);
    return { query, details };
  },
  draw: renderDetail,
  showFailure: () => showStatus(window.t('salesDetail.loadError')),
});

/** Opens the dialog with everything that is known of the file, and points out the sale that was clicked. */
export function openDetail(item: SoldAssetItem): void {
  if (!isBound) bindDialog();
  opened = { filenameKey: item.filenameKey, saleId: item.saleId };
  setChoice(findElement('asset-tabs'), 'overview');
  resetHistoryChart();
  showAllTime('history');
  // The links need the agencies from the details, so the head has none until renderDetail writes
  // it again.
  showHead({ ...item, agencies: [] });
  showStatus(window.t('salesDetail.loading'));
  findElement<HTMLDialogElement>('asset-dialog').showModal();
  void part.refresh();
}

function bindDialog(): void {
  isBound = true;
  bindHistoryChart(getDetails);
  bindHistory(getDetails);
  bindChoice(findElement('asset-tabs'), () => {
    // Before the details arrive there is nothing to draw; the choice stays set, and renderDetail
    // reads it then.
    const details = getDetails();
    if (details) renderTab(details);
    findElement('asset-body').scrollTop = 0;
  });
  findElement('asset-dialog').addEventListener('close', () => {
    opened = null;
    // A video in a closed dialog would play on.
    for (const film of document.querySelectorAll<HTMLVideoElement>('#asset-body video')) film.pause();
  });
}

function getDetails(): SoldAssetDetails | null {
  const answer = part.getData();
  // Compared by identity, not by filenameKey: opening the same file twice makes two queries, and
  // the answer to the first doesn't count for the second.
  return answer && answer.query === opened ? answer.details : null;
}

/** Of a file that the user has left meanwhile, nothing is shown. */
function renderDetail(): void {
  const details = getDetails();
  if (!details) return;
  showHead(details);
  showStatus('');
  renderTab(details);
}

function renderTab(details: SoldAssetDetails): void {
  const tab = getChoice<Tab>(findElement('asset-tabs'));
  // A tab's name in TABS is also the end of its element's id, so a new tab needs such an element.
  for (const name of Object.keys(TABS)) findElement(`asset-${name}`).hidden = name !== tab;
  TABS[tab](details);
}

function showHead(file: Pick<SoldAssetDetails, 'title' | 'originalFilename' | 'mediaType' | 'agencies'>): void {
  const name = getFileName(file);
  findElement('asset-title').textContent = file.title || name || window.t('sales.asset');
  findElement('asset-filename').textContent = name === file.title ? '' : name;
  findElement('asset-icon').className = `icon icon-${mediaIcon(file.mediaType)}`;
  findElement('asset-links').replaceChildren(...file.agencies.flatMap(({ agencyId, assetId, publicUrl }) => (
    assetId && publicUrl ? [createLink(agencyId, assetId, publicUrl)] : [])));
}

/** Leads to the file's page at an agency, in the user's own browser. */
function createLink(agencyId: string, assetId: string, address: string): HTMLElement {
  const link = createElement('button', { type: 'button' },
    createElement('span', { className: `swatch agency-${agencyId}`, ariaHidden: 'true' }),
    `${getAgencyName(agencyId)} · ${assetId} ↗`);
  link.addEventListener('click', () => {
    window.api.openAgencyAsset(address).catch(error => console.warn('[sales2] Could not open the page:', error));
  });
  return link;
}

/** A text in place of the file; without one the file shows. */
function showStatus(text: string): void {
  findElement('asset-status').textContent = text;
  findElement('asset-body').hidden = text !== '';
}
