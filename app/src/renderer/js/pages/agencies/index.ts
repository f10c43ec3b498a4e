import { onTranslation } from '../../shell/translations.ts';
import { renderAgencyTable } from './table.ts';

// The agencies change whatever page is shown, and the shell announces it.
for (const event of ['app:ready', 'app:agency-state-changed', 'app:agency-batch-state-changed'] as const) {
  window.addEventListener(event, renderAgencyTable);
}
onTranslation(renderAgencyTable);
