/*
 * Fetches the description of the newest release and lets it through only after a chain of checks.
 * The answer is read up to a size limit, its envelope is parsed, the signature is verified over
 * the manifest's raw text, and then that text is parsed and held against the rules. The order
 * matters: nothing inside the manifest is interpreted before its signature has been confirmed.
 * Failures surface as `UpdateError`, whose code tells callers what kind of trouble it was.
 */
import { createPublicKey, verify } from 'node:crypto';

import { isAllowedUrl, requestSafely, toUpdateError } from './request.ts';
import { UpdateError } from './updateError.ts';
import { compareVersions, parseVersion } from './versions.ts';

/**
 * What the download is held against: the received bytes must match both `size` and `sha256`.
 */
export interface UpdateArtifact {
  kind: 'dmg' | 'nsis' | 'appimage';
  url: string;
  sha256: string;
  size: number;
}

export interface UpdateManifest {
  schema: 1;
  product: string;
  channel: string;
  version: string;
  /** A running version below it must update before it may start. */
  minimumVersion: string;
  notes?: string;
  /**
   * Keyed by platform and processor, such as 'darwin-arm64'. It may be empty or lack the key of
   * this computer.
   */
  artifacts: Record<string, UpdateArtifact>;
}

interface ManifestRules {
  /** Accepts a plain http server on this computer. */
  allowLocalhost?: boolean;
  channel?: string;
}

const PRODUCT = 'brindlemark';
/**
 * Typed as unknown so that `includes` accepts unchecked values, while `satisfies` still ties the
 * entries to the declared kinds.
 */
const KINDS: readonly unknown[] = ['dmg', 'nsis', 'appimage'] satisfies UpdateArtifact['kind'][];
const PLATFORM_KEY = /^(darwin|win32|linux)-(arm64|x64)$/;
/**
 * Lower case only, because the download compares it as text with a hex digest, which Node writes
 * in lower case.
 */
const SHA256 = /^[0-9a-f]{64}$/;
const MAX_MANIFEST_BYTES = 256 * 1024;
const MAX_INSTALLER_BYTES = 3 * 1024 ** 3;
const MAX_NOTES_LENGTH = 4000;
const TIMEOUT_MS = 8000;

const requestTexts = {
  insecure: 'The update URL must use HTTPS.',
  redirected: 'The update URL redirected to a non-HTTPS address.',
  failed: 'The update server could not be reached',
  server: 'The update server',
};

/** Resolves to a manifest that the maker has signed and that keeps every rule; else throws an `UpdateError`. */
export async function fetchSignedManifest(
  { url, publicKey, timeoutMs = TIMEOUT_MS, allowLocalhost = false, channel = 'live' }:
  ManifestRules & { url: string; publicKey: string; timeoutMs?: number },
): Promise<UpdateManifest> {
  if (!url) throw new UpdateError('not-configured', 'No update URL is configured.');
  const response = await requestSafely(url, requestTexts, {
    allowLocalhost,
    cache: 'no-store',
    headers: { accept: 'application/json' },
    // This time limit holds for the body too.
    signal: AbortSignal.timeout(timeoutMs),
  });
  // `requestSafely` translates errors up to the headers. A connection that breaks during the body
  // fails here and needs the same translation.
  const envelope = await readText(response).catch(error => { throw toUpdateError(error, requestTexts); });
  return validateManifest(verifySignedManifest(envelope, publicKey), { allowLocalhost, channel });
}

/** The signature covers the manifest's text as it is, which is therefore read only after it. */
export function verifySignedManifest(envelopeText: string, publicKey: string): unknown {
  if (!publicKey) throw new UpdateError('not-configured', 'No update public key is configured.');
  const envelope = parseJson(envelopeText, 'The update manifest is not valid JSON.');
  // Anything but an object counts as an empty envelope and fails the next check instead of
  // throwing a `TypeError`.
  const { algorithm, manifest, signature } = isRecord(envelope) ? envelope : {};
  if (algorithm !== 'ed25519' || typeof manifest !== 'string' || typeof signature !== 'string') {
    throw new UpdateError('invalid-manifest', 'The update manifest envelope is malformed.');
  }
  if (!isSignedBy(publicKey, manifest, signature)) {
    throw new UpdateError('bad-signature', 'The update manifest signature is invalid.');
  }
  return parseJson(manifest, 'The signed manifest is not valid JSON.');
}

/**
 * Returns the object it was given, unchanged, once every check has passed. The first broken rule
 * throws.
 */
export function validateManifest(
  manifest: unknown, { allowLocalhost = false, channel = 'live' }: ManifestRules = {},
): UpdateManifest {
  check(isRecord(manifest), 'The manifest is not an object.');
  const { version, minimumVersion, notes, artifacts } = manifest;
  check(manifest.schema === 1, 'Unsupported manifest schema.');
  check(manifest.product === PRODUCT, 'The manifest is for a different product.');
  check(manifest.channel === channel, 'The manifest is for a different release channel.');
  parseVersion(version);
  parseVersion(minimumVersion);
  // Otherwise even the new release would be below the minimum and have to update again: with
  // version 1.1.0 and minimum 1.1.1 the comparison is above 0.
  check(compareVersions(minimumVersion, version) <= 0, 'The minimum version is newer than the release version.');
  // Notes may be left out, but null is not the same as leaving them out and is refused.
  check(
    notes === undefined || (typeof notes === 'string' && notes.length <= MAX_NOTES_LENGTH),
    'The release notes are invalid.',
  );
  check(isRecord(artifacts), 'No artifacts listed.');
  // One bad entry refuses the whole manifest, even if it is for another platform.
  for (const [key, artifact] of Object.entries(artifacts)) validateArtifact(key, artifact, allowLocalhost);
  return manifest as unknown as UpdateManifest;
}

function validateArtifact(key: string, artifact: unknown, allowLocalhost: boolean): void {
  check(PLATFORM_KEY.test(key), `Unknown platform key: ${key}`);
  const { kind, url, sha256, size } = isRecord(artifact) ? artifact : {};
  check(KINDS.includes(kind), `Unknown installer kind for ${key}.`);
  check(typeof url === 'string' && isAllowedUrl(url, { allowLocalhost }), `The download URL for ${key} must use HTTPS.`);
  check(typeof sha256 === 'string' && SHA256.test(sha256), `Invalid checksum for ${key}.`);
  // `isInteger` converts nothing, so the text '100' fails already there. `Number` merely satisfies
  // the type checker.
  check(Number.isInteger(size) && Number(size) > 0 && Number(size) <= MAX_INSTALLER_BYTES, `Invalid size for ${key}.`);
}

/**
 * The assertion in the return type lets the code after a call use the checked value with its
 * narrowed type.
 */
function check(isKept: boolean, message: string): asserts isKept {
  if (!isKept) throw new UpdateError('invalid-manifest', message);
}

/**
 * A key or signature that can't be processed counts as not signed, so callers have one failure to
 * handle. Ed25519 takes no separate digest, hence the null.
 */
function isSignedBy(publicKey: string, text: string, signature: string): boolean {
  try {
    const key = createPublicKey(publicKey);
    // A key of another kind would be checked by another method.
    return key.asymmetricKeyType === 'ed25519' && verify(null, Buffer.from(text), key, Buffer.from(signature, 'base64'));
  } catch {
    return false;
  }
}

async function readText({ body }: Response): Promise<string> {
  const chunks: Uint8Array[] = [];
  let length = 0;
  // An answer without a body gives an empty text, which then fails as invalid JSON.
  for await (const chunk of body ?? []) {
    length += chunk.length;
    // Leaving the loop ends the connection.
    if (length > MAX_MANIFEST_BYTES) throw new UpdateError('invalid-manifest', 'The update manifest is too large.');
    chunks.push(chunk);
  }
  // Decoded in one go, since a character of several bytes may be split between two chunks.
  return Buffer.concat(chunks).toString();
}

function parseJson(text: string, failure: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    throw new UpdateError('invalid-manifest', failure);
  }
}

/**
 * Null needs its own test because its `typeof` is 'object' too.
 */
function isRecord(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null;
}
