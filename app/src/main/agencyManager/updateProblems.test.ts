import assert from 'node:assert/strict';
import { test } from 'node:test';

import { setUserDataFolder } from '../../platform/userData.ts';
import { getTranslations, setLanguage, supportedLanguages, t } from '../common/translations.ts';
import { createTestFolder } from '../database/assetDb/testDatabase.ts';

setUserDataFolder(createTestFolder());
// The saved state is read from the data folder as soon as the module loads.
const { getAgencyState, updateAgencyState } = await import('../agencies/agencyState.ts');
const { translateUpdateProblems } = await import('./updateProblems.ts');

test('why an update has failed is told in the language that the user has changed to', () => {
  const values = { agency: 'Adobe Stock', status: '', new: 'Ada (1)', old: 'Bo & Co. (2)', step: 'batches' };
  const keys = [...Object.keys(getTranslations().scraper!).map(name => `scraper.${name}`), 'session.checkFailed', 'message.diskFull'];
  for (const key of keys) {
    updateAgencyState('adobe', { updateProblem: t(key, values) });
    for (const language of [...supportedLanguages.slice(1), 'en'] as const) {
      const before = getTranslations();
      setLanguage(language);
      translateUpdateProblems(before);
      assert.equal(getAgencyState('adobe').updateProblem, t(key, values), language);
    }
  }
  updateAgencyState('adobe', { updateProblem: 'EACCES: permission denied' });
  translateUpdateProblems(getTranslations());
  assert.equal(getAgencyState('adobe').updateProblem, 'EACCES: permission denied');
});
