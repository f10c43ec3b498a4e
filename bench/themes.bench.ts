import { createRequire } from 'node:module';
import { parseArgs } from 'node:util';

import type { ThemeAsset } from '../app/src/main/figures/keywordThemes/assets.ts';
import { calculateThemeDiversification } from '../app/src/main/keywordThemes/worker.ts';
import { createRandom, pick } from '../tests/support/random.ts';
import { checkRatio, printTable, time } from './measuring.ts';
import { WORDS } from './portfolio.ts';

const FILES = 20_000;
const SUBJECTS = 60;
const KEYWORDS = 30;
const TARGET = 1.5;

/** Files of many subjects: two thirds of a file's keywords are those of its subject. */
function createAssets(count: number): ThemeAsset[] {
  const random = createRandom(1);
  const createWords = (length: number) => Array.from({ length }, () => `${pick(WORDS, random)} ${pick(WORDS, random)}`);
  const common = createWords(400);
  const subjects = Array.from({ length: SUBJECTS }, () => createWords(40));
  return Array.from({ length: count }, (_, file) => {
    const subject = pick(subjects, random);
    const keywords = Array.from({ length: KEYWORDS }, (_, place) => pick(place % 3 === 0 ? common : subject, random));
    return { title: `${keywords[0]} ${keywords[1]} ${file}`, keywords, agencies: ['adobe'], example: null, earnings: 1 };
  });
}

/** Adds up the time that the model itself works, whoever asks it. */
function watchModel(): { getMs(): number } {
  const { InferenceSession } = createRequire(import.meta.url)('onnxruntime-node');
  let workedMs = 0;
  const create = InferenceSession.create.bind(InferenceSession);
  InferenceSession.create = async (...args: unknown[]) => {
    const session = await create(...args);
    const run = session.run.bind(session);
    session.run = async (inputs: unknown) => {
      let answer: unknown;
      workedMs += await time(async () => { answer = await run(inputs); });
      return answer;
    };
    return session;
  };
  return { getMs: () => workedMs };
}

const { values: options } = parseArgs({ options: { scale: { type: 'string', default: '1' } } });
const assets = createAssets(Math.round(FILES * Number(options.scale)));
const model = watchModel();
const totalMs = await time(() => calculateThemeDiversification({ assets }));
checkRatio('Themes', totalMs / model.getMs(), TARGET);
const format = (ms: number) => `${(ms / 1000).toFixed(1)} s`;
printTable([
  ['', 'files', 'calculation', 'model alone', 'ratio', 'at most'],
  ['themes', String(assets.length), format(totalMs), format(model.getMs()), (totalMs / model.getMs()).toFixed(2), String(TARGET)],
]);
