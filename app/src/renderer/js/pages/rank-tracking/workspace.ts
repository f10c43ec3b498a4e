/*
 * Fills the workspace with one tracker: `renderDetails` shows it, draws the toolbar and the list
 * of settings, and hands the same details on to the chart, the insights and the results. Each part
 * replaces its own content, so drawing again, for the same tracker or another, leaves nothing of
 * the previous one behind. The tracker's stored errors are split into lines and worded by
 * `describeFailure`.
 */
import type { RankTracker, RankTrackerDetails } from '../../../../shared/rankTracking.ts';
import { createTextFact } from '../../controls/facts.ts';
import { createElement, findElement } from '../../elements.ts';
import { getAgencyName } from '../../texts/agencyNames.ts';
import { formatNumber } from '../../texts/formats.ts';
import { renderChart } from './charts.ts';
import { renderInsights } from './insights.ts';
import { renderResults } from './results.ts';
import { createPreview, dateTime, describeAsset, frequencyLabel, statusLabel, tr } from './texts.ts';

const PAGE_DEPTHS = [1, 3, 5, 10, 20, 50, 100];

export function showWorkspace(isShown: boolean): void {
  // The two areas are shown and hidden together, since both belong to the chosen tracker.
  for (const id of ['rank-workspace', 'rank-found']) findElement(id).hidden = !isShown;
}

/** The chosen tracker with all that its runs have found. */
export function renderDetails(details: RankTrackerDetails): void {
  const { tracker } = details;
  showWorkspace(true);
  drawToolbar(tracker);
  findElement('rank-meta').replaceChildren(
    createTextFact(tr('searchPhrase'), tracker.searchPhrase),
    createTextFact(tr('agencies'), tracker.agencies.map(getAgencyName).join(', ')),
    createTextFact(tr('mediaType'), tr(`media.${tracker.mediaType}`)),
    createTextFact(tr('pageDepth'), formatNumber(tracker.pageDepth)),
    createTextFact(tr('sort'), tr('relevance')));
  renderChart(details);
  renderInsights(details);
  renderResults(details);
}

function drawToolbar(tracker: RankTracker): void {
  const { type, name, asset, lastRunAt, lastStatus, lastError } = tracker;
  const isAsset = type === 'asset';
  // Only an item tracker has a picture. A keyword passes null and so relies on the short text "KW"
  // in its place.
  findElement('rank-thumbnail').replaceChildren(createPreview(
    isAsset ? asset?.thumbnailUrl ?? null : null, name, isAsset ? tr('noThumbnail') : 'KW'));
  findElement('rank-title').textContent = findElement('rank-title').title = name;
  findElement('rank-subtitle').textContent = isAsset ? describeAsset(asset) : tr('ownedPortfolioAssets');

  const look = lastStatus === 'complete' ? 'is-up' : lastStatus === 'failed' ? 'is-down' : '';
  const status = createElement('b', { className: look }, statusLabel(lastStatus));
  findElement('rank-run-status').replaceChildren(...(lastRunAt ? [`${dateTime(lastRunAt)} · `] : []), status);

  // The error text holds one failure per line. A null or empty text splits into one empty string,
  // which the filter removes, so the area is hidden.
  const failures = (lastError ?? '').split('\n').filter(Boolean);
  findElement('rank-failures').hidden = failures.length === 0;
  findElement('rank-failures').replaceChildren(...failures.map(line => createElement('p', {}, describeFailure(line))));

  const depth = findElement<HTMLSelectElement>('rank-current-depth');
  // The stored depth joins the choices even if it is not among the usual ones: 7 gives 1, 3, 5, 7,
  // 10 and so on. The set keeps a usual depth from appearing twice.
  const depths = [...new Set([...PAGE_DEPTHS, tracker.pageDepth])].sort((a, b) => a - b);
  depth.replaceChildren(...depths.map(pages => createElement('option', { value: String(pages) }, formatNumber(pages))));
  // Only after the options are in place, because a select can't take a value for which it has no
  // option. This also undoes a choice that could not be saved.
  depth.value = String(tracker.pageDepth);
  findElement('rank-schedule-open').lastElementChild!.textContent = frequencyLabel(tracker.scheduleFrequency);
}

/** A line begins with the agency's id. Some messages name the agency themselves. */
function describeFailure(line: string): string {
  // "abc: Timed out" splits into the id "abc" and the message "Timed out". A line of another form
  // matches nothing and is shown as it stands.
  const [, id, message] = /^(\w+): (.*)$/.exec(line) ?? [];
  if (!id || !message) return line;
  const name = getAgencyName(id);
  // Spaces are ignored in the comparison, so a message starting with "TwoWords" counts as naming
  // the agency "Two Words" and gets no second name before it. Upper and lower case must agree.
  return message.replaceAll(' ', '').startsWith(name.replaceAll(' ', '')) ? message : `${name}: ${message}`;
}
