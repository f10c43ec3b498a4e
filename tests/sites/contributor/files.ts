import { DAY_MS } from '../../../app/src/shared/calendar.ts';
import { type Random, createRandom, pick } from '../../support/random.ts';
import type { Light } from '../pictures.ts';
import { COMMON_KEYWORDS, SUBJECTS, type Subject, getDemand } from './subjects.ts';

export type FileKind = 'photo' | 'video' | 'vector' | 'illustration';

/** One file on the contributor's disk. */
export interface StockFile {
  id: number;
  name: string;
  title: string;
  keywords: string[];
  subject: Subject;
  light: Light;
  kind: FileKind;
  /** Made by a model. Only Adobe Stock takes such files. */
  isGenerated: boolean;
  width: number;
  height: number;
  bytes: number;
  durationMs: number | null;
  fps: number | null;
  finishedAt: number;
  /** Since when it has its title and keywords, if they were others before. */
  editedAt?: number;
  /** How well it sells, 1 on average: a few sell very well and most hardly ever. */
  appeal: number;
  /** The week in which everybody suddenly wants it. */
  boomWeek: number | null;
}

export const WEEK_MS = 7 * DAY_MS;

const GENERATED_SINCE = Date.UTC(2023, 1, 1);
const GENERATED_SHARE = 0.16;
const BOOM_SHARE = 0.05;
/** Files are finished ahead of the weeks in which buyers look for them. */
const WEEKS_AHEAD = 9;

type Size = readonly [width: number, height: number];

const PICTURE_SIZES: Size[] = [[6000, 4000], [6000, 4000], [5472, 3648], [4000, 6000], [8256, 5504]];
const VIDEO_SIZES: Size[] = [[3840, 2160], [3840, 2160], [3840, 2160], [1920, 1080], [4096, 2160]];
const FRAME_RATES = [25, 25, 29.97, 23.976, 50, 59.94];
const EXTENSIONS: Record<FileKind, string> = { photo: 'jpg', video: 'mov', vector: 'eps', illustration: 'png' };
const CAMERA: Record<FileKind, string> = { photo: 'DSC', video: 'C', vector: 'v', illustration: 'art' };
/** What people call files in a hurry. */
const HASTY_NAMES = ['1', 'final', 'untitled', 'export', 'new'];

interface FilesOptions {
  seed: number;
  start: number;
  now: number;
  filesPerWeek: number;
  /** The share of files that are edited later. */
  changed: number;
}

/** A day's files depend only on the seed and the day: with a later `now`, the earlier ones stay the same. */
export function createFiles({ seed, start, now, filesPerWeek, changed }: FilesOptions): StockFile[] {
  const files: StockFile[] = [];
  for (let day = start; day <= now; day += DAY_MS) {
    const random = createRandom(seed * 100_003 + day / DAY_MS);
    for (let left = countFiles(day, filesPerWeek, random); left > 0;) {
      const shoot = planShoot(day, random);
      const count = Math.min(left, 1 + Math.floor(random() * 9));
      for (let index = 0; index < count; index += 1) files.push(createFile(files.length + 1, day, shoot, random));
      left -= count;
    }
  }
  return files.filter(file => file.finishedAt <= now).map(file => editFile(file, now, changed));
}

/** Half of the edited files get other keywords only. */
function editFile(file: StockFile, now: number, changed: number): StockFile {
  const random = createRandom(file.id * 7919 + 11);
  const isEdited = random() < changed;
  const editedAt = file.finishedAt + (15 + random() * 150) * DAY_MS;
  if (!isEdited || editedAt > now) return file;
  return {
    ...file, editedAt, keywords: [...file.keywords, 'revised'], title: random() < 0.5 ? file.title : `${file.title}, revised`,
  };
}

/** On most days nothing is finished, and some months are for travelling. */
function countFiles(day: number, filesPerWeek: number, random: Random): number {
  const month = new Date(day).toISOString().slice(0, 7).replace('-', '');
  const diligence = 0.4 + 1.2 * createRandom(Number(month))();
  if (random() > 0.45) return 0;
  return Math.floor((filesPerWeek / 7 / 0.45) * diligence * 2 * random() + random());
}

interface Shoot {
  subject: Subject;
  kind: FileKind;
  isGenerated: boolean;
}

function planShoot(day: number, random: Random): Shoot {
  const week = getWeekOfYear(day + WEEKS_AHEAD * WEEK_MS);
  const candidates = Array.from({ length: 3 }, () => pick(SUBJECTS, random));
  const subject = candidates.reduce((best, each) => (getDemand(each, week) > getDemand(best, week) ? each : best));
  const isGenerated = day >= GENERATED_SINCE && random() < GENERATED_SHARE;
  const kinds: FileKind[] = ['photo', 'photo', 'photo', 'photo', 'video'];
  if (subject.isDrawn) kinds.push('vector', 'illustration');
  return { subject, kind: pick(kinds, random), isGenerated };
}

function createFile(id: number, day: number, { subject, kind, isGenerated }: Shoot, random: Random): StockFile {
  const isVideo = kind === 'video';
  const [setting, light] = pick(Object.entries(subject.settings), random);
  const title = `${pick(subject.motifs, random)} ${setting}, ${pick(subject.details, random)}`;
  const [width, height] = pick(isVideo ? VIDEO_SIZES : PICTURE_SIZES, random);
  const durationMs = isVideo ? Math.round(5000 + random() ** 1.6 * 45_000) : null;
  const bytesPerPixel = 0.2 + random() * 0.4;
  const finishedAt = day + Math.floor(random() * 86_400) * 1000;
  return {
    id,
    name: createName(id, subject, kind, isGenerated, random),
    title,
    keywords: listKeywords(title, [...subject.keywords, ...COMMON_KEYWORDS.filter(() => random() < 0.5)]),
    subject,
    light,
    kind,
    isGenerated,
    width,
    height,
    // A second of video takes about as much as a picture of its size.
    bytes: Math.round(width * height * bytesPerPixel * (isVideo ? durationMs! / 400 : 1)),
    durationMs,
    fps: isVideo ? pick(FRAME_RATES, random) : null,
    finishedAt,
    appeal: Math.exp(1.55 * drawNormal(random) - 1.2),
    boomWeek: random() < BOOM_SHARE ? Math.floor(finishedAt / WEEK_MS) + 3 + Math.floor(random() ** 2 * 90) : null,
  };
}

/** The title's words first, as most people do it. */
function listKeywords(title: string, others: string[]): string[] {
  return [...new Set([...(title.toLowerCase().match(/[a-z-]{4,}/g) ?? []), ...others])];
}

function createName(id: number, { name }: Subject, kind: FileKind, isGenerated: boolean, random: Random): string {
  const extension = EXTENSIONS[kind];
  if (random() < 0.012) return `${pick(HASTY_NAMES, random)}.${extension}`;
  const maker = isGenerated ? 'ai' : CAMERA[kind];
  return `${name}_${maker}${String(id).padStart(4, '0')}.${extension}`;
}

export function getWeekOfYear(time: number): number {
  return (time - Date.UTC(new Date(time).getUTCFullYear(), 0)) / WEEK_MS;
}

/** Around 0, two thirds of them between -1 and 1. */
export function drawNormal(random: Random): number {
  return Math.sqrt(-2 * Math.log(1 - random())) * Math.cos(2 * Math.PI * random());
}
