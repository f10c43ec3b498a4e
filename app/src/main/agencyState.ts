import { existsSync, mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';

import { getUserDataFolder } from '../platform/userData.ts';
import type { AgencyId, AgencyState, RuntimeState } from '../shared/agencies.ts';
import { getAgencies } from './agencies.ts';
import { error as logError } from './logger.ts';

/** The one live copy: who holds it sees every change at once. */
const runtimeState = createInitialRuntimeState();

export function getRuntimeState(): RuntimeState {
  return runtimeState;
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
    return {};
  }
}

/** Writes beside the file and moves the result over it, so that the file is whole at every moment. */
export function saveState(state: RuntimeState): void {
  const path = getStateFilePath();
  const temporaryPath = `${path}.tmp-${process.pid}`;
  try {
    mkdirSync(dirname(path), { recursive: true });
    writeFileSync(temporaryPath, JSON.stringify(state, null, 2));
    renameSync(temporaryPath, path);
  } catch (error) {
    removeTemporaryFile(temporaryPath);
    logError('Failed to save agency state:', error);
  }
}

/** The application ended in the middle of a session check, which will not go on. */
function endCheck(state: AgencyState): AgencyState {
  return state.status === 'checking' ? { ...state, status: state.enabled ? 'loggedIn' : 'loggedOut' } : state;
}

function removeTemporaryFile(path: string): void {
  try {
    rmSync(path, { force: true });
  } catch (error) {
    logError('Failed to remove temporary agency state file:', error);
  }
}

function asObject(value: unknown): Record<string, unknown> {
  return typeof value === 'object' && value !== null && !Array.isArray(value) ? (value as Record<string, unknown>) : {};
}
