import { addresses } from '../addresses.ts';

interface UpdateConfig {
  channel: string;
  /** Empty: no check runs. */
  manifestUrl: string;
  /** The Ed25519 key, as PEM text, that the manifest must be signed with. */
  publicKey: string;
  /** Accepts a plain http server on this computer. */
  allowLocalhost: boolean;
  /** The version that a development run pretends to be. */
  currentVersionOverride: string;
}

interface ConfigOptions {
  env: NodeJS.ProcessEnv;
  isPackaged?: boolean;
  channel?: string;
  /** The update server's address. */
  server?: string;
}

/**
 * The public half of the key pair that signs the published manifests, in PEM form. Without it, and the update server's
 * address, the application doesn't look for updates.
 */
const UPDATE_PUBLIC_KEY_PEM = '';

export function updateConfig(
  { env, isPackaged = false, channel: wantedChannel = 'live', server = addresses.updates }: ConfigOptions,
): UpdateConfig {
  const channel = /^[a-z0-9-]+$/.test(wantedChannel) ? wantedChannel : 'live';
  const config = {
    channel, manifestUrl: '', publicKey: UPDATE_PUBLIC_KEY_PEM, allowLocalhost: false, currentVersionOverride: '',
  };
  if (isPackaged) {
    // A packaged program ignores the environment's variables, which could name another server and key.
    const folder = channel === 'live' ? '' : `${channel}/`;
    return { ...config, manifestUrl: server && `${server}/updates/brindlemark/${folder}latest.json` };
  }
  if (!env.BRINDLEMARK_UPDATE_URL) return config;
  return {
    channel,
    manifestUrl: env.BRINDLEMARK_UPDATE_URL,
    publicKey: env.BRINDLEMARK_UPDATE_PUBLIC_KEY || UPDATE_PUBLIC_KEY_PEM,
    allowLocalhost: true,
    currentVersionOverride: env.BRINDLEMARK_UPDATE_CURRENT_VERSION ?? '',
  };
}
