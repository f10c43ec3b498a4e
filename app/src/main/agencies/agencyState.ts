import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';

import { replaceFile } from '../../platform/files.ts';
import { application } from '../../platform/index.ts';
import { error as logError } from '../../platform/logger.ts';
import { getUserDataFolder } from '../../platform/userData.ts';
import type { AgencyId, AgencyState, RuntimeState } from '../../shared/agencies.ts';
import { getAgencies } from './agencies.ts';

let isSavedStateLost = false;

/** The one live copy: who holds it sees every change at once. */
const runtimeState = createInitialRuntimeState();

export function getRuntimeState(): RuntimeState {
  return runtimeState;
}

/** Whether all agencies are logged out because the file with their saved state could not be read. */
export function hasLostState(): boolean {
  return isSavedStateLost;
}

export function getAgencyState(agencyId: string): AgencyState {
  if (!Object.hasOwn(runtimeState, agencyId)) throw new Error(`Unknown agency state: ${agencyId}`);
  return runtimeState[agencyId as AgencyId];
}

export function updateAgencyState(agencyId: string, changes: Partial<AgencyState>): AgencyState {
  const state = Object.assign(getAgencyState(agencyId), changes);
  saveState(runtimeState);
  return state;
}

export function createDefaultAgencyState(): AgencyState {
  return { enabled: false, status: 'loggedOut', records: 0, lastUpdate: null, lastSync: 'never' };
}

export function createInitialRuntimeState(): RuntimeState {
  const saved = loadSavedState();
  const entries = Object.keys(getAgencies())
    .map(id => [id, endCheck({ ...createDefaultAgencyState(), ...asObject(saved[id]) })]);
  return Object.fromEntries(entries) as RuntimeState;
}

export function getStateFilePath(): string {
  return join(getUserDataFolder(), 'agency-state.json');
}

export function loadSavedState(): Record<string, unknown> {
  const path = getStateFilePath();
  if (!existsSync(path)) return {};
  try {
    return asObject(JSON.parse(readFileSync(path, 'utf8')));
  } catch (error) {
    logError('Failed to load agency state:', error);
    isSavedStateLost = true;
    return {};
  }
}

export function saveState(state: RuntimeState): void {
  if (application.isQuitting()) return;
  try {
    replaceFile(getStateFilePath(), JSON.stringify(state, null, 2));
  } catch (error) {
    logError('Failed to save agency state:', error);
  }
}

/** A saved state says "checking" when the application ended in the middle of a session check: that check will not go on. */
function endCheck(state: AgencyState): AgencyState {
  return state.status === 'checking' ? { ...state, status: state.enabled ? 'loggedIn' : 'loggedOut' } : state;
}

function asObject(value: unknown): Record<string, unknown> {
  return typeof value === 'object' && value !== null && !Array.isArray(value) ? (value as Record<string, unknown>) : {};
}
