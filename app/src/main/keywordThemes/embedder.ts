import { readFile } from 'node:fs/promises';
import { createRequire } from 'node:module';
import { availableParallelism } from 'node:os';
import { join } from 'node:path';

import { createMarks, workUndisturbed } from '../common/undisturbed.ts';
import { blend, type Vector } from './vectors.ts';

export const MODEL_NAME = 'all-MiniLM-L6-v2';

/** Turns texts into vectors of length 1, which are the closer the more alike the texts' meanings are. */
export interface Embedder {
  embed(texts: readonly string[]): Promise<Vector[]>;
  dispose(): Promise<void>;
}

/** What is used of the two packages that run the model. */
interface Runtime {
  InferenceSession: { create(file: string, options: object): Promise<Session> };
  Tensor: new (type: 'int64', values: BigInt64Array, shape: number[]) => object;
  Tokenizer: new (tokenizer: object, configuration: object) => Tokenizer;
}

interface Session {
  run(inputs: Record<string, object>): Promise<{ last_hidden_state: { data: Float32Array; dims: number[] } }>;
  release(): Promise<void>;
}

interface Tokenizer {
  encode(text: string): { ids: number[] };
}

/** The model was made for texts up to this length. */
const MOST_TOKENS = 256;

/** Loads the model from the application's own folder, never from anywhere else. */
export async function loadEmbedder(modelsFolder: string, marks = createMarks()): Promise<Embedder> {
  // Loaded only here: a portfolio without subjects doesn't need these two packages.
  const load = createRequire(import.meta.url);
  const { InferenceSession, Tensor, Tokenizer }: Runtime = {
    ...load('onnxruntime-node'), ...load('@huggingface/tokenizers'),
  };
  const folder = join(modelsFolder, MODEL_NAME);
  const readJson = async (name: string): Promise<object> => JSON.parse(await readFile(join(folder, name), 'utf8'));
  const tokenizer = new Tokenizer(await readJson('tokenizer.json'), await readJson('tokenizer_config.json'));
  const session = await workUndisturbed(marks, () => InferenceSession.create(join(folder, 'onnx', 'model_quantized.onnx'), {
    executionProviders: ['cpu'],
    // Half of the processor stays free for the program and its pages, and threads without work sleep instead of spinning.
    intraOpNumThreads: Math.ceil(availableParallelism() / 2),
    extra: { session: { intra_op: { allow_spinning: '0' } } },
  }));

  async function embed(texts: readonly string[]): Promise<Vector[]> {
    const rows = texts.map(text => getTokens(tokenizer, text));
    const width = Math.max(...rows.map(({ length }) => length));
    const shape = [rows.length, width];
    const tokens = new BigInt64Array(rows.length * width);
    const mask = new BigInt64Array(tokens.length);
    rows.forEach((row, place) => {
      tokens.set(row.map(BigInt), place * width);
      mask.fill(1n, place * width, place * width + row.length);
    });
    const { last_hidden_state: state } = await workUndisturbed(marks, () => session.run({
      input_ids: new Tensor('int64', tokens, shape),
      attention_mask: new Tensor('int64', mask, shape),
      token_type_ids: new Tensor('int64', new BigInt64Array(tokens.length), shape),
    }));
    const size = state.dims[2]!;
    return rows.map((row, place) => blend(row.map((_, token) => {
      const from = (place * width + token) * size;
      return state.data.subarray(from, from + size);
    })));
  }

  return { embed, dispose: () => workUndisturbed(marks, () => session.release()) };
}

function getTokens(tokenizer: Tokenizer, text: string): number[] {
  const { ids } = tokenizer.encode(text);
  return ids.length <= MOST_TOKENS ? ids : [...ids.slice(0, MOST_TOKENS - 1), ids.at(-1)!];
}
