import { application } from '../../platform/index.ts';
import { AGENCY_ORDER, type AgencyId, needsLogin, type ScrapeResult, type ScrapeSuccess } from '../../shared/agencies.ts';
import { getAgencyState } from '../agencies/agencyState.ts';
import { scrapeAgency } from '../agencyManager/index.ts';
import { isDamage } from '../common/damage.ts';
import { t } from '../common/translations.ts';
import { noteFailure } from '../common/trouble.ts';
import type { UpdateProblem } from '../notifications/index.ts';
import type { Services } from './index.ts';
import { finishStartingAnew } from './startAnew.ts';

interface RefreshOptions {
  /** The application itself has started the refresh: nobody has clicked for it, or sees how it ends. */
  isUnattended?: boolean;
  /** Another agency follows in the same update. */
  hasNext?: boolean;
}

/** Refreshes the agency and tells everything that depends on its data. */
export async function refreshAgency(
  agencyId: AgencyId, services: Services, options: RefreshOptions = {}, scrape = scrapeAgency,
): Promise<ScrapeResult> {
  const { supportDiagnostics, readingThread, desktopWidget } = services;
  let result: ScrapeResult;
  try {
    result = await scrape(agencyId, options.isUnattended === true, () => finishStartingAnew(agencyId, services));
  } catch (error) {
    const { name, message } = error instanceof Error ? error : new Error(String(error));
    supportDiagnostics.recordAgencyRefreshFailure(agencyId, { error: { name, message } });
    desktopWidget.notifyDataChanged();
    if (!isDamage(error)) await followFailure(agencyId, services, options, { message: t('message.operationFailed') });
    throw error;
  }

  if (!result.success || result.partial) supportDiagnostics.recordAgencyRefreshFailure(agencyId, result);
  // The refresh has also stored values whose change the read models don't notice, such as the agency's own counts.
  if (result.success) readingThread.forgetAnswers();
  desktopWidget.notifyDataChanged();
  if (result.success) {
    await followSuccess(result, services, options);
  } else {
    // A user who has logged out during the refresh knows why it failed.
    const problem = result.state.enabled && { message: result.message, needsLogin: needsLogin(result.state) };
    await followFailure(agencyId, services, options, problem || undefined);
  }
  return result;
}

async function followSuccess(
  { agencyId, notificationBaselineOnly, areRatesMissing, partial, message, error: problem }: ScrapeSuccess,
  { notifications }: Services, { hasNext }: RefreshOptions,
): Promise<void> {
  const left = AGENCY_ORDER.filter(id => !getAgencyState(id).enabled);
  await attempt(agencyId, () => notifications.noteUpdate(agencyId));
  await attempt(agencyId, () => (
    notifications.evaluateAfterScrape(agencyId, { baselineOnly: notificationBaselineOnly, areRatesMissing, hasNext, left })));
  if (partial) await attempt(agencyId, () => notifications.reportAgencyProblem(agencyId, problem?.stage, message));
}

async function followFailure(
  agencyId: AgencyId, { notifications }: Services, { isUnattended, hasNext }: RefreshOptions, problem?: UpdateProblem,
): Promise<void> {
  if (isUnattended && problem && !application.isQuitting()) await attempt(agencyId, () => notifications.noteUpdate(agencyId, problem));
  // Only the last agency of an update looks for the best seller, also when its refresh has failed.
  if (!hasNext) await attempt(agencyId, () => notifications.evaluateBestSeller());
}

/** The data is saved: a notification that fails is no reason to report the refresh as failed. */
async function attempt(agencyId: AgencyId, work: () => unknown): Promise<void> {
  try {
    await work();
  } catch (error) {
    noteFailure(`[notifications] Evaluation failed after ${agencyId} scrape:`, error);
  }
}
