import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';
import { setTimeout as sleep } from 'node:timers/promises';
import type { AsyncEntry } from '@napi-rs/keyring';
import { warn } from './logger.ts';

const CIPHER = 'aes-256-gcm';
const KEY_BYTES = 32;
const NONCE_BYTES = 12;
const TAG_BYTES = 16;
// The system may first ask the user to unlock the key ring.
const UNLOCK_TIMEOUT_MS = 60_000;

let knownKey: Buffer | null = null;
// One after the other, so that two first uses don't each make a key.
let lastRequest: Promise<unknown> = Promise.resolve();

/** Encrypts texts with a key that the operating system's key ring keeps for this user. */
export const secretStorage = {
  /** Whether texts can be encrypted on this computer now. */
  async isAvailable(): Promise<boolean> {
    try {
      await getKey(readOrCreateKey);
      return true;
    } catch (error) {
      warn('Secret storage is not available:', (error as Error).message);
      return false;
    }
  },

  async encrypt(text: string): Promise<Buffer> {
    const nonce = randomBytes(NONCE_BYTES);
    const cipher = createCipheriv(CIPHER, await getKey(readOrCreateKey), nonce);
    const encrypted = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()]);
    return Buffer.concat([nonce, cipher.getAuthTag(), encrypted]);
  },

  /** Rejects when the bytes were changed or come from another key. */
  async decrypt(bytes: Buffer): Promise<string> {
    const textStart = NONCE_BYTES + TAG_BYTES;
    const decipher = createDecipheriv(CIPHER, await getKey(readExistingKey), bytes.subarray(0, NONCE_BYTES), { authTagLength: TAG_BYTES });
    decipher.setAuthTag(bytes.subarray(NONCE_BYTES, textStart));
    return Buffer.concat([decipher.update(bytes.subarray(textStart)), decipher.final()]).toString('utf8');
  },
};

async function getKey(load: () => Promise<Buffer>): Promise<Buffer> {
  if (knownKey) return knownKey;
  const request = lastRequest.then(async () => (knownKey ??= await load()));
  lastRequest = request.catch(() => {});
  const timeout = sleep(UNLOCK_TIMEOUT_MS, undefined, { ref: false }).then(() => {
    throw new Error('the key ring does not answer');
  });
  return Promise.race([request, timeout]);
}

async function readExistingKey(): Promise<Buffer> {
  const key = await readKey();
  if (!key) throw new Error('the key ring holds no key');
  return key;
}

async function readOrCreateKey(): Promise<Buffer> {
  // Only a certain "there is none" comes as null. A key that can't be read now must not be replaced.
  const existing = await readKey();
  if (existing) return existing;
  const created = randomBytes(KEY_BYTES);
  await (await openEntry()).setPassword(created.toString('base64'));
  // Another process may have made its key at the same moment: the one that is kept counts.
  const kept = await readKey();
  if (!kept) throw new Error('the key ring did not keep the key');
  return kept;
}

async function readKey(): Promise<Buffer | null> {
  const text = await (await openEntry()).getPassword();
  if (text === null) return null;
  const key = Buffer.from(text, 'base64');
  if (key.length !== KEY_BYTES) throw new Error('the key in the key ring is damaged');
  return key;
}

async function openEntry(): Promise<AsyncEntry> {
  // Loaded when first needed: it would delay the first window.
  const { AsyncEntry } = await import('@napi-rs/keyring');
  // Without the named store, Linux may fall back to one that a restart of the computer empties.
  return new AsyncEntry('Brindlemark', 'secret-storage', { linux: { store: 'secret-service' } });
}
