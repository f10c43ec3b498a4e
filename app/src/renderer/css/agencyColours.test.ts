/*
 * Looks for three pieces of rule text in the style sheet for each agency id. They are compared
 * literally, so even different spacing there fails.
 */
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { test } from 'node:test';

import { AGENCY_ORDER } from '../../shared/agencies.ts';

const styles = readFileSync(new URL('agencyColours.css', import.meta.url), 'utf8');

for (const id of AGENCY_ORDER) {
  test(`${id} has a colour, and what belongs to it gets that colour`, () => {
    for (const rule of [`--agency-${id}: #`, `--agency-${id}-soft: `, `.agency-${id}, [data-agency="${id}"]`]) {
      assert.ok(styles.includes(rule), rule);
    }
  });
}
