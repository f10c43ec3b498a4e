// The script of the thread that looks for the portfolio's themes. Each calculation has one of its own.
import { fileURLToPath } from 'node:url';
import { isMainThread, parentPort, workerData } from 'node:worker_threads';

import type { ThemeDiversificationResult } from '../../shared/keywordThemes.ts';
import type { Marks } from '../common/undisturbed.ts';
import type { ThemeAsset } from '../figures/keywordThemes/assets.ts';
import { diversify } from './diversification.ts';
import { loadEmbedder } from './embedder.ts';

/** What the thread is started with. */
export interface ThemeWorkerData {
  marks: Marks;
}

export interface ThemeWorkerRequest {
  /** The list of `ThemeAsset` as JSON: bytes change threads without being copied. */
  assets: Uint8Array;
}

export type ThemeWorkerReply = { ok: true; result: ThemeDiversificationResult } | { ok: false; error: string };

const modelsFolder = fileURLToPath(new URL('models', import.meta.url));

export function calculateThemeDiversification(
  input: { assets?: ThemeAsset[] }, marks?: Marks,
): Promise<ThemeDiversificationResult> {
  return diversify(Array.isArray(input.assets) ? input.assets : [], () => loadEmbedder(modelsFolder, marks));
}

if (!isMainThread) {
  parentPort!.on('message', async ({ assets }: ThemeWorkerRequest) => {
    parentPort!.postMessage(await answer(assets));
  });
}

async function answer(assets: Uint8Array): Promise<ThemeWorkerReply> {
  try {
    const { marks } = workerData as ThemeWorkerData;
    const result = await calculateThemeDiversification({ assets: JSON.parse(new TextDecoder().decode(assets)) }, marks);
    return { ok: true, result };
  } catch (error) {
    return { ok: false, error: error instanceof Error && error.stack ? error.stack : String(error) };
  }
}
