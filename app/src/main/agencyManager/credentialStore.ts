import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';

import { replaceFile } from '../../platform/files.ts';
import { secretStorage } from '../../platform/secretStorage.ts';
import { getUserDataFolder } from '../../platform/userData.ts';
import type { AgencyId, CredentialStatus } from '../../shared/agencies.ts';

export interface Credentials {
  username: string;
  password: string;
}

interface StoredEntry extends Partial<Credentials> {
  vainLogins?: number;
  /** Stands instead of `vainLogins` when the agency has refused the details: JSON has no Infinity. */
  refused?: boolean;
}

type StoredEntries = Record<string, StoredEntry | null | undefined>;

const OWNER_ONLY = 0o600;

export function isEncryptionAvailable(): Promise<boolean> {
  return secretStorage.isAvailable();
}

export async function saveCredentials(agencyId: AgencyId, username: string, password: string): Promise<void> {
  if (!(await isEncryptionAvailable())) throw new Error('Secure storage is not available on this computer.');
  if (!username.trim() || !password) throw new Error('Username and password are required.');
  const encrypted = await secretStorage.encrypt(password);
  // Read after the last wait, so that two saves at once keep each other's entries.
  const entries = readEntriesToChange();
  entries[agencyId] = { username: username.trim(), password: encrypted.toString('base64') };
  writeEntries(entries);
}

/** For the main process only. Null: nothing is saved, or it cannot be decrypted. */
export async function getCredentials(agencyId: AgencyId): Promise<Credentials | null> {
  const { username, password } = readEntries()[agencyId] ?? {};
  if (!username || !password) return null;
  try {
    const decrypted = await secretStorage.decrypt(Buffer.from(password, 'base64'));
    // Deleted while the system was asking the user to unlock the key ring, they must not be used any more.
    return readEntries()[agencyId]?.password === password ? { username, password: decrypted } : null;
  } catch {
    return null;
  }
}

export function getCredentialSummary(agencyId: AgencyId): Omit<CredentialStatus, 'supported'> {
  const { username, password } = readEntries()[agencyId] ?? {};
  return { hasCredentials: Boolean(username && password), username: username ?? '' };
}

/** How often in a row the saved details have not been enough for a login. Infinity: the agency has refused them. */
export function getVainLogins(agencyId: AgencyId): number {
  const { vainLogins, refused = false } = readEntries()[agencyId] ?? {};
  return vainLogins ?? (refused ? Infinity : 0);
}

export function setVainLogins(agencyId: AgencyId, vainLogins: number): void {
  if (getVainLogins(agencyId) === vainLogins) return;
  const entries = readEntriesToChange();
  const entry = entries[agencyId];
  if (!entry) return;
  entry.refused = vainLogins === Infinity;
  entry.vainLogins = entry.refused ? undefined : vainLogins;
  writeEntries(entries);
}

export function deleteCredentials(agencyId: AgencyId): void {
  const entries = readEntriesToChange();
  if (!Object.hasOwn(entries, agencyId)) return;
  delete entries[agencyId];
  writeEntries(entries);
}

function getFilePath(): string {
  return join(getUserDataFolder(), 'agency-credentials.json');
}

/** Empty also when the file can't be read. */
function readEntries(): StoredEntries {
  try {
    return readEntriesToChange();
  } catch {
    return {};
  }
}

/**
 * Fails when the file is there and can't be read now, as while another program holds it: a save would lose the other
 * agencies' details, and a delete would leave a password behind.
 */
function readEntriesToChange(): StoredEntries {
  return existsSync(getFilePath()) ? parseEntries(readFileSync(getFilePath(), 'utf8')) : {};
}

function parseEntries(text: string): StoredEntries {
  try {
    const entries: unknown = JSON.parse(text);
    return typeof entries === 'object' && entries !== null && !Array.isArray(entries) ? (entries as StoredEntries) : {};
  } catch {
    return {};
  }
}

function writeEntries(entries: StoredEntries): void {
  replaceFile(getFilePath(), JSON.stringify(entries), OWNER_ONLY);
}
