import assert from 'node:assert/strict';
import { test } from 'node:test';

import type { AgencyProgress } from '../../shared/agencies.ts';
import { createProgressReporter, getGettyStages } from './progress.ts';

function createReporter(options: Parameters<typeof createProgressReporter>[1]) {
  const sent: (AgencyProgress | null)[] = [];
  return { report: createProgressReporter('adobe', options, (_agencyId, progress) => sent.push(progress)), sent };
}

function roundShares(stages: (readonly [string, number])[]) {
  return Object.fromEntries(stages.map(([name, share]) => [name, Number(share.toFixed(4))]));
}

test('the percentage follows the counts and never goes down', () => {
  const { report, sent } = createReporter({ assets: true, statuses: true });
  report('assets', 31, 62);
  report('assets', 31, null);
  report('assets', Number.NaN, 62);
  report('summary', -5, 10);
  report('unknown', 1, 1);
  report('botCheck');
  report.goOn();
  report('earnings', 9, 3);
  assert.deepEqual(sent, [
    { stage: 'assets', current: 31, total: 62, percent: 41 },
    { stage: 'assets', current: 31, total: null, percent: 41 },
    { stage: 'assets', current: null, total: null, percent: 41 },
    { stage: 'summary', current: -5, total: 10, percent: 41 },
    { stage: 'botCheck', current: null, total: null, percent: 41 },
    { stage: 'summary', current: -5, total: 10, percent: 41 },
    { stage: 'earnings', current: 9, total: 3, percent: 95 },
  ]);
});

test('the stages that a run has fill the bar', () => {
  const { report } = createReporter({ assets: true });
  assert.deepEqual(roundShares(report.stages()), {
    session: 3.2609, summary: 3.2609, portfolio: 4.3478, assets: 67.3913, earnings: 16.3043, finishing: 5.4348,
  });
  const monthly = createReporter({ assets: false, comparison: true });
  monthly.report('finishing', 1, 2);
  assert.equal(monthly.sent[0]?.percent, 67, 'most of it is the comparison');
  const getty = createReporter({ stages: getGettyStages({ earnings: false, statusOnly: true }) });
  getty.report('batches', 10, 40);
  assert.equal(getty.sent[0]?.percent, 26);
  const full = getGettyStages({ earnings: true }).map(([name]) => name);
  assert.equal(full.join(), 'summary,portfolio,assets,session,batches,processing,earnings,reconcile,finishing');
});

test('a dropped stage leaves its share to those after it, unless the run has reached it', () => {
  const { report } = createReporter({ assets: true, statuses: true });
  report('portfolio');
  report.drop('portfolio');
  report.drop('unknown');
  report.drop('assets');
  assert.deepEqual(roundShares(report.stages()), {
    session: 3, summary: 3, portfolio: 4, statuses: 25.7143, earnings: 48.2143, finishing: 16.0714,
  });
});
