import { crc32, deflateSync } from 'node:zlib';

import { createRandom } from '../support/random.ts';
import type { Light, StockFile } from './contributor.ts';
import type { Site, SiteAnswer } from './site.ts';

type Colour = [red: number, green: number, blue: number];

const WIDTH = 360;
const HEIGHT = 240;
const RIDGES = 5;

const PALETTES: Record<Light, { zenith: Colour; horizon: Colour; land: Colour; sun: Colour }> = {
  dawn: { zenith: [108, 140, 190], horizon: [250, 214, 196], land: [58, 66, 94], sun: [255, 240, 214] },
  noon: { zenith: [48, 124, 206], horizon: [196, 226, 240], land: [38, 84, 66], sun: [255, 255, 244] },
  sunset: { zenith: [74, 56, 116], horizon: [255, 162, 92], land: [52, 28, 54], sun: [255, 226, 150] },
  night: { zenith: [10, 16, 42], horizon: [52, 74, 120], land: [8, 12, 26], sun: [232, 236, 250] },
};

/** The pictures lie under a plain address: the main process can't resolve names under .localhost everywhere. */
export function getPictureAddress(site: Site, { id, light }: StockFile): string {
  return `http://127.0.0.1:${new URL(site.getOrigin('pictures')).port}/pictures/${id}-${light}.png`;
}

export function answerPicture(path: string): Required<Omit<SiteAnswer, 'status'>> | null {
  const [, id, light] = /^\/pictures\/(\d+)-(dawn|noon|sunset|night)\.png$/.exec(path) ?? [];
  if (!light) return null;
  return { headers: { 'content-type': 'image/png' }, body: drawPicture({ id: Number(id), light: light as Light }) };
}

/** A small landscape for the file, the same every time: ridges behind ridges in its light. */
function drawPicture({ id, light }: Pick<StockFile, 'id' | 'light'>): Buffer {
  const random = createRandom(id);
  const { zenith, horizon, land, sun } = PALETTES[light];
  const sunAt = { x: (0.2 + random() * 0.6) * WIDTH, y: (0.15 + random() * 0.3) * HEIGHT, radius: 9 + random() * 12 };
  const ridges = Array.from({ length: RIDGES }, (_, index) => {
    const base = HEIGHT * (0.5 + (index / RIDGES) * 0.45);
    const waves = [1, 2.3, 5.1, 11].map(pace => {
      const [shift, height] = [random() * 9, (8 + random() * 31) / pace];
      return (x: number) => height * Math.sin((x / 60) * pace + shift);
    });
    return (x: number) => waves.reduce((top, getHeight) => top - getHeight(x), base);
  });

  const rows = Buffer.alloc((WIDTH * 3 + 1) * HEIGHT);
  for (let x = 0; x < WIDTH; x += 1) {
    const tops = ridges.map(getTop => getTop(x));
    for (let y = 0; y < HEIGHT; y += 1) {
      const ridge = tops.findLastIndex(top => y > top);
      const isSun = Math.hypot(x - sunAt.x, y - sunAt.y) < sunAt.radius;
      const sky = isSun ? sun : mix(zenith, horizon, y / (HEIGHT * 0.6));
      const colour = ridge < 0 ? sky : mix(horizon, land, (ridge + 1.5) / (RIDGES + 0.5));
      rows.set(colour, y * (WIDTH * 3 + 1) + 1 + x * 3);
    }
  }
  return encodePng(rows);
}

function mix(from: Colour, to: Colour, share: number): Colour {
  const part = Math.min(share, 1);
  return from.map((value, index) => Math.round(value + (to[index]! - value) * part)) as Colour;
}

/** Each row begins with a byte for its filter, 0. */
function encodePng(rows: Buffer): Buffer {
  const header = Buffer.alloc(13);
  header.writeUInt32BE(WIDTH, 0);
  header.writeUInt32BE(HEIGHT, 4);
  header.set([8, 2], 8);
  const signature = Buffer.from('\x89PNG\r\n\x1a\n', 'latin1');
  const chunks = [encodeChunk('IHDR', header), encodeChunk('IDAT', deflateSync(rows)), encodeChunk('IEND')];
  return Buffer.concat([signature, ...chunks]);
}

function encodeChunk(type: string, data = Buffer.alloc(0)): Buffer {
  const body = Buffer.concat([Buffer.from(type, 'latin1'), data]);
  const chunk = Buffer.alloc(body.length + 8);
  chunk.writeUInt32BE(data.length, 0);
  chunk.set(body, 4);
  chunk.writeUInt32BE(crc32(body), body.length + 4);
  return chunk;
}
