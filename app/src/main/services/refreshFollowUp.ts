import { type AgencyId, needsLogin, type ScrapeResult, type ScrapeSuccess } from '../../shared/agencies.ts';
import { scrapeAgency } from '../agencyManager/index.ts';
import { t } from '../common/translations.ts';
import { noteFailure } from '../common/trouble.ts';
import { isDamage } from '../database/assetDb/damage.ts';
import type { UpdateProblem } from '../notifications/index.ts';
import type { Services } from './index.ts';

/** Refreshes the agency and tells everything that depends on its data. Nobody sees how an unattended refresh ends. */
export async function refreshAgency(
  agencyId: AgencyId, services: Services, { isUnattended = false } = {}, scrape = scrapeAgency,
): Promise<ScrapeResult> {
  const { supportDiagnostics, readingThread, desktopWidget } = services;
  let result: ScrapeResult;
  try {
    result = await scrape(agencyId, isUnattended);
  } catch (error) {
    const { name, message } = error instanceof Error ? error : new Error(String(error));
    supportDiagnostics.recordAgencyRefreshFailure(agencyId, { error: { name, message } });
    desktopWidget.notifyDataChanged();
    if (isUnattended && !isDamage(error)) noteOutcome(agencyId, services, { message: t('message.operationFailed') });
    throw error;
  }

  if (!result.success || result.partial) supportDiagnostics.recordAgencyRefreshFailure(agencyId, result);
  // It also stored what the read models would not notice by themselves, such as the agency's own counts.
  if (result.success) readingThread.forgetAnswers();
  desktopWidget.notifyDataChanged();
  if (result.success) await notify(result, services);
  // Who has logged out meanwhile knows it.
  else if (isUnattended && result.state.enabled) {
    noteOutcome(agencyId, services, { message: result.message, needsLogin: needsLogin(result.state) });
  }
  return result;
}

/** The data is saved: a notification that fails is no reason to report the refresh as failed. */
async function notify(
  { agencyId, notificationBaselineOnly, partial, message, error: problem }: ScrapeSuccess, services: Services,
): Promise<void> {
  const { notifications } = services;
  noteOutcome(agencyId, services);
  try {
    await notifications.evaluateAfterScrape(agencyId, { baselineOnly: notificationBaselineOnly });
  } catch (error) {
    noteFailure(`[notifications] Evaluation failed after ${agencyId} scrape:`, error);
  }
  if (!partial) return;
  try {
    notifications.reportAgencyProblem(agencyId, problem?.stage, message);
  } catch (error) {
    noteFailure(`[notifications] Could not record the ${agencyId} problem:`, error);
  }
}

function noteOutcome(agencyId: AgencyId, { notifications }: Services, problem?: UpdateProblem): void {
  try {
    notifications.noteUpdate(agencyId, problem);
  } catch (error) {
    noteFailure(`[notifications] Could not note how the ${agencyId} update ended:`, error);
  }
}
