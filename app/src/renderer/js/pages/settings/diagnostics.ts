import type { AgencyRefreshFailure, AppInfo } from '../../../../shared/application.ts';
import { copyFromButton } from '../../controls/copying.ts';
import { findElement } from '../../elements.ts';
import { t } from '../../shell/translations.ts';
import { formatDate, NO_VALUE } from '../../texts/formats.ts';

let applicationInfo: Partial<AppInfo> = {};

export async function loadApplicationInfo(): Promise<void> {
  try {
    applicationInfo = await window.api.getAppInfo();
    for (const id of ['settings-app-version', 'sidebar-app-version']) {
      findElement(id).textContent = `v${applicationInfo.version || NO_VALUE}`;
    }
  } catch (error) {
    console.warn('[settings] Could not load application information:', error);
  }
}

export function bindDiagnosticsCopy(): void {
  const button = findElement<HTMLButtonElement>('settings-copy-diagnostics');
  button.addEventListener('click', () => copyFromButton(button, 'settings.copyDiagnostics', describeApplication()));
}

export function describeApplication(): string {
  const { name, version, platform, architecture, runtime, engine } = applicationInfo;
  const root = document.documentElement;
  return joinRows([
    [label('diagnosticApp'), name || 'Brindlemark'],
    [label('version'), version || NO_VALUE],
    [label('diagnosticSystem'), `${platform || navigator.platform || NO_VALUE} (${architecture || NO_VALUE})`],
    ['Node.js', runtime || NO_VALUE],
    ['Chromium', engine || NO_VALUE],
    [label('diagnosticLanguage'), root.lang || 'en'],
    [label('diagnosticTheme'), root.getAttribute('color-theme') || 'light'],
  ]);
}

export function describeRefreshFailure(failure: AgencyRefreshFailure | null): string {
  const title = `--- ${label('recentAgencyRefreshError')} ---`;
  if (!failure) return `${title}\n${label('noRecentAgencyRefreshError')}`;

  const { kind, status, endpoint, attempts, expected, found } = failure;
  const details: [name: string, value: string | number | null][] = [
    ['diagnosticKind', kind],
    ['diagnosticStatus', status && `HTTP ${status}`],
    ['diagnosticEndpoint', endpoint],
    ['diagnosticAttempts', attempts],
    ['diagnosticExpected', expected],
    ['diagnosticFound', found],
  ];
  const rows = joinRows([
    [label('diagnosticAgency'), failure.agency || NO_VALUE],
    [label('diagnosticTime'), formatDate(failure.occurredAt, 'dateTime')],
    [label('diagnosticStage'), failure.stage || NO_VALUE],
    [label('diagnosticError'), `${failure.name || 'Error'}: ${failure.message || NO_VALUE}`],
    ...details.filter(([, value]) => value).map(([name, value]): Row => [label(name), String(value)]),
  ]);
  return `${title}\n${rows}`;
}

export function label(name: string): string {
  return t(`settings.${name}`);
}

type Row = [label: string, value: string];

function joinRows(rows: Row[]): string {
  return rows.map(([name, value]) => `${name}: ${value}`).join('\n');
}
