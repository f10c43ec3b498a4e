import {
  SEARCHED_AGENCY_NAMES, type RankTrackingAsset, type SearchedAgencyId, type TrackerType,
} from '../../../../shared/rankTracking.ts';
import { bindChoice, getChoice, setChoice } from '../../controls/choice.ts';
import { createElement, createSwatch, findElement, setDisabled } from '../../elements.ts';
import { bindForm, showError } from './dialogForm.ts';
import { createPreview, describeAsset, tr } from './texts.ts';

const AGENCIES = Object.entries(SEARCHED_AGENCY_NAMES) as [SearchedAgencyId, string][];

/** Calls back with the tracker that was created. */
export function bindCreateDialog(onCreated: (id: string) => void): void {
  findElement('rank-agency-options').replaceChildren(...AGENCIES.map(([id, name]) => {
    const box = createElement('input', { type: 'checkbox', className: 'checkbox', name: 'agency', value: id });
    const option = createElement('label', { className: 'choice' },
      box, createSwatch(), name);
    option.dataset.agency = id;
    return option;
  }));
  bindChoice(findElement('rank-type'), setCreateType);
  findElement('rank-resolve-asset').addEventListener('click', () => void resolveAsset());
  findElement('rank-asset-query').addEventListener('input', () => renderAssetMatch(null));
  bindForm('rank-create', async form => {
    const data = new FormData(form);
    const type = getChoice<TrackerType>(findElement('rank-type'));
    const tracker = await window.api.createRankTracker({
      type,
      assetQuery: type === 'asset' ? readQuery() : null,
      searchPhrase: String(data.get('phrase')).trim(),
      agencies: selectedAgencies(),
      mediaType: String(data.get('media')),
      pageDepth: Number(data.get('pages')),
    });
    return () => onCreated(tracker.id);
  });
}

export function openCreate(): void {
  findElement<HTMLFormElement>('rank-create-form').reset();
  setChoice(findElement('rank-type'), 'keyword');
  setCreateType('keyword');
  renderAssetMatch(null);
  showError('rank-create', '');
  findElement<HTMLDialogElement>('rank-create-modal').showModal();
}

function setCreateType(type: TrackerType): void {
  findElement('rank-asset-lookup').hidden = type === 'keyword';
}

/** Shows which item the typed name or number means. */
async function resolveAsset(): Promise<void> {
  const button = findElement<HTMLButtonElement>('rank-resolve-asset');
  const value = readQuery();
  if (value === '') return;
  setDisabled(button, true);
  showError('rank-create', '');
  const { asset, failure } = await findAsset(value);
  setDisabled(button, false);
  // Something else may have been typed meanwhile.
  if (readQuery() !== value) return;
  renderAssetMatch(asset);
  showError('rank-create', failure);
}

async function findAsset(value: string): Promise<{ asset: RankTrackingAsset | null; failure: string }> {
  try {
    const asset = await window.api.resolveRankTrackingAsset({ value, agencies: selectedAgencies() });
    return { asset, failure: asset ? '' : tr('assetNotFound') };
  } catch (error) {
    return { asset: null, failure: (error as Error).message };
  }
}

function renderAssetMatch(asset: RankTrackingAsset | null): void {
  findElement('rank-asset-match').replaceChildren(...(asset ? [
    createPreview(asset.thumbnailUrl, asset.title),
    createElement('div', {},
      createElement('strong', {}, asset.title),
      createElement('p', { className: 'field-help' }, describeAsset(asset))),
  ] : []));
  if (asset && asset.mediaType !== 'all') findElement<HTMLSelectElement>('rank-media-type').value = asset.mediaType;
}

function readQuery(): string {
  return findElement<HTMLInputElement>('rank-asset-query').value.trim();
}

function selectedAgencies(): SearchedAgencyId[] {
  return new FormData(findElement<HTMLFormElement>('rank-create-form')).getAll('agency') as SearchedAgencyId[];
}
