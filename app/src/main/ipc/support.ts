import { release } from 'node:os';

import { application } from '../../platform/index.ts';
import type { SupportReply } from '../../shared/application.ts';
import { productName, version } from '../common/appInfo.ts';
import { handleRequest } from '../common/channel.ts';
import { getLanguage } from '../common/translations.ts';
import type { Services } from '../services/index.ts';
import { buildReport, ReportError, type ReportContext } from '../support/reports.ts';
import { sendReport } from '../support/sending.ts';
import { requireMainWindowSender } from '../windows/senderRules.ts';

export function registerSupportHandlers({ supportDiagnostics }: Services): void {
  handleRequest('support:send', async (event, input): Promise<SupportReply> => {
    requireMainWindowSender(event, 'send a support report');
    try {
      await sendReport(buildReport(input, describeApplication()));
      return { success: true };
    } catch (error) {
      return { success: false, error: error instanceof ReportError ? error.kind : 'reportUnavailable' };
    }
  });

  handleRequest('support:get-recent-agency-refresh-error', event => {
    requireMainWindowSender(event, 'read support diagnostics');
    return supportDiagnostics.getRecentAgencyRefreshFailure();
  });

  function describeApplication(): ReportContext {
    const { platform, arch: architecture } = process;
    const language = getLanguage();
    return {
      appVersion: version,
      platform,
      osVersion: release(),
      language,
      diagnostics: {
        application: productName,
        version,
        platform,
        architecture,
        ...application.getVersions(),
        language,
        recentAgencyRefreshError: supportDiagnostics.getRecentAgencyRefreshFailure(),
      },
    };
  }
}
