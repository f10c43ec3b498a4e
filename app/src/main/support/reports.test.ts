/*
 * Checks how a support message is built from loose input and how its delivery is judged. The
 * building tests start from one valid input and one context and change a few fields per case, so a
 * failure points at the rule behind them. The sending test hands a built report to `sendReport`,
 * against a local HTTP server whose status it changes between calls. Refusals are told apart by
 * the error's `kind`.
 */
import assert from 'node:assert/strict';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { test } from 'node:test';

import { buildReport, type ReportContext, type SupportDiagnostics } from './reports.ts';
import { sendReport } from './sending.ts';

const reportId = '0123456789abcdef'.repeat(2);
const bug = { type: 'bug', subject: ' Chart ', message: ' It is empty. ', includeDiagnostics: true, reportId };
/**
 * The cast lets one field stand for the whole record, so the serialised logs are short enough to
 * be compared literally.
 */
const diagnostics = { application: 'Brindlemark' } as SupportDiagnostics;
const context: ReportContext = {
  appVersion: '1.2.3-beta.1', platform: 'darwin', osVersion: '23.1.0', language: 'de', diagnostics,
};

test('a bug report carries the diagnostics, a feature request never', () => {
  const common = {
    message: 'It is empty.', app_version: '1.2.3-beta.1', platform: 'darwin', os_version: '23.1.0', language: 'de',
  };
  assert.deepEqual(buildReport(bug, context), {
    route: 'bug-report',
    body: { report_id: reportId, ...common, subject: 'Chart', logs: '{"application":"Brindlemark"}' },
  });
  // The strict comparison tells a missing key from an undefined one: the blank subject and the
  // logs must be absent from the body altogether.
  assert.deepEqual(buildReport({ ...bug, type: 'feature', subject: '  ' }, context), {
    route: 'feature-request',
    body: { request_id: reportId, ...common },
  });
});

test('diagnostics stay out unless they are wanted and fit', () => {
  // The JSON around the value adds 18 characters, so the text has 190,018 and just exceeds the
  // limit of 190,000.
  const large = { application: 'x'.repeat(190_000) } as SupportDiagnostics;
  assert.equal(buildReport({ ...bug, includeDiagnostics: 'yes' }, context).body.logs, undefined);
  assert.equal(buildReport(bug, { ...context, diagnostics: large }).body.logs, undefined);
});

test('what the service does not know is sent as its default', () => {
  const unknown = { appVersion: '1.0', platform: 'freebsd', osVersion: 'r'.repeat(60), language: 'fr' };
  const { app_version, platform, os_version, language } = buildReport(bug, unknown).body;
  assert.deepEqual([app_version, platform, os_version, language], ['0.0.0', 'linux', 'r'.repeat(40), 'en']);
});

test('input beyond the limits is refused', () => {
  // Lengths count after trimming and the limits are inclusive: 10,002 characters with the outer
  // spaces are still a message of 10,000.
  assert.ok(buildReport({ ...bug, message: ` ${'m'.repeat(10_000)} `, subject: 's'.repeat(120) }, context));
  // A plain lookup by type would find 'constructor' on any object literal, by inheritance; it has
  // to be refused like any unknown word.
  for (const input of [
    null, 'text', [], { ...bug, type: 'constructor' }, { ...bug, reportId: reportId.toUpperCase() },
    { ...bug, message: ' ' }, { ...bug, message: 7 }, { ...bug, message: 'm'.repeat(10_001) }, { ...bug, subject: 's'.repeat(121) },
  ]) {
    assert.throws(() => buildReport(input, context), { kind: 'reportInvalid', message: 'reportInvalid' });
  }
});

test('a report has arrived only when the service says so', async t => {
  t.mock.method(console, 'warn', () => {});
  // Zero means that the server reads the request but leaves it unanswered.
  let status = 201;
  const received: unknown[] = [];
  const server = createServer(async (request, response) => {
    const chunks = await request.toArray();
    received.push([request.method, request.url, JSON.parse(chunks.join('') || 'null')]);
    if (status) response.writeHead(status, { location: '/' }).end('{}');
  });
  await new Promise<void>(ready => server.listen(0, '127.0.0.1', ready));
  t.after(() => {
    server.closeAllConnections();
    server.close();
  });
  const serviceAddress = `http://127.0.0.1:${(server.address() as AddressInfo).port}/api`;
  const report = buildReport(bug, context);

  await sendReport(report, { serviceAddress });
  assert.deepEqual(received, [['POST', '/api/desktop/brindlemark/bug-report', report.body]]);

  // The 302 must fail although its target would answer, and the 0 ends only through the time limit
  // of 500 ms.
  for (const [answer, kind] of [
    [400, 'reportInvalid'], [422, 'reportInvalid'], [429, 'reportLimit'], [500, 'reportUnavailable'],
    [302, 'reportUnavailable'], [0, 'reportUnavailable'],
  ] as const) {
    status = answer;
    await assert.rejects(sendReport(report, { serviceAddress, timeoutMs: 500 }), { kind }, String(answer));
  }
});

test('without the address of a service nothing can be sent', () =>
  assert.rejects(sendReport(buildReport(bug, context), { serviceAddress: '' }), { kind: 'reportUnavailable' }));
