import { type Random, createRandom, pick } from '../support/random.ts';

/** Colours as short hexadecimal texts: "38d". */
type Colours = Record<'top' | 'low' | 'far' | 'near' | 'walls' | 'sun', string>;

export type Light = keyof typeof LIGHTS;
export type Scene = keyof typeof SCENES;

const LIGHTS = {
  dawn: { top: '79b', low: 'fdc', far: 'a9a', near: '445', walls: '556', sun: 'fff' },
  noon: { top: '38d', low: 'cef', far: '7ab', near: '264', walls: '579', sun: 'ffe' },
  sunset: { top: '547', low: 'fa6', far: 'b67', near: '324', walls: '324', sun: 'fec' },
  night: { top: '013', low: '457', far: '346', near: '012', walls: '123', sun: 'def' },
} satisfies Record<string, Colours>;

/** Drawn on 36 × 24 units. */
const SCENES = {
  hills: (random: Random, light: Colours) => sky(light) + sun(random, light) + ridges(random, [light.far, light.near], 11),
  snow: (random: Random, light: Colours) => sky(light) + peaks(random, 'bcd', 8) + peaks(random, 'fff', 13) + ridges(random, ['def'], 19),
  sea: (random: Random, light: Colours) =>
    sky(light) + disc(between(random, 10, 26), 12, between(random, 3, 5), light.sun) + `<path fill='${hex(light.top)}' d='M0 13h36v11H0z'/>`
    + strokes(light.sun, 0.4, `M${whole(random, 8, 14)} 15h${whole(random, 6, 14)}M13 17h9M${whole(random, 12, 18)} 19h6M16 21h3`),
  beach: (random: Random) => {
    const shore = `M0 ${whole(random, 5, 10)}Q${whole(random, 8, 20)} ${whole(random, 5, 18)} 36 ${whole(random, 14, 21)}`;
    return ground('0aa', '3cc') + `<path fill='${hex('fec')}' d='${shore}V24H0z'/>` + strokes('fff', 1.2, shore)
      + dots('286', 3, scatter(random, 5, 2, 22, 14, 23));
  },
  skyline: (random: Random, light: Colours) => {
    const towers = Array.from({ length: 9 }, () => `V${whole(random, 5, 18)}h4`).join('');
    const windows = [2, 10, 18, 26, 34].map(x => `M${x} ${whole(random, 9, 17)}V23`).join('');
    return sky(light) + `<path fill='${hex(light.walls)}' d='M0 24${towers}V24z'/>`
      + `<path stroke='${hex('fd7')}' stroke-dasharray='.7 1' d='${windows}'/>`;
  },
  forest: (random: Random, light: Colours) => ground(light.low, '597') + trunks(random, '686', 1) + trunks(random, '243', 2),
  autumn: (random: Random, light: Colours) =>
    ground(light.low, 'c72') + trunks(random, '853', 1) + trunks(random, '421', 2) + dots('e83', 2, scatter(random, 14, 0, 36, 0, 9))
    + dots('fb4', 2, scatter(random, 9, 0, 36, 1, 23)),
  dunes: (random: Random, light: Colours) => sky(light) + sun(random, light) + ridges(random, ['ea6', 'c84', 'a62'], 11),
  balloons: (random: Random, light: Colours) =>
    sky(light) + ridges(random, [light.near], 20)
    + [whole(random, 5, 10), whole(random, 15, 20), whole(random, 26, 31)].map((x, index) => {
      const [y, size, colour] = [whole(random, 5, 12), 2 + index, pick(['e43', 'fa3', '36c', '94b'], random)];
      return disc(x, y, size, colour) + `<path fill='${hex(colour)}' d='M${x - size} ${y + 1}h${2 * size}l-${size} ${size + 2}z'/>`;
    }).join(''),
  flower: (random: Random) => {
    const [petals, heart] = pick([['fc3', '631'], ['f9c', 'fd7'], ['fff', 'fb2'], ['b8e', '538']], random);
    const [x, y] = [whole(random, 12, 24), whole(random, 10, 14)];
    return ground('473', '8b6') + ring(x, y, 5, 7, petals!, '2.6 .54') + disc(x, y, 3, heart!) + dots(petals!, 3, scatter(random, 4, 0, 36, 1, 23));
  },
  lights: (random: Random, light: Colours) =>
    ground(light.near, light.top) + ['fc5', 'f76', '6cf', 'fea'].map((colour, index) =>
      dots(colour, 3 + index * 1.5, scatter(random, 5, 0, 36, 2, 22), 0.45)).join(''),
  food: (random: Random) =>
    ground('edd', 'dcb') + disc(18, 12, 10, 'fff') + disc(18, 12, 8, 'eee')
    + ['d43', '593', 'fb3', '8b4'].map(colour => dots(colour, 3, scatter(random, 3, 13, 23, 7, 17))).join(''),
  coffee: (random: Random) => {
    const x = whole(random, 13, 23);
    return ground('b85', '742') + disc(x, 12, 9.5, 'eee') + disc(x, 12, 7, 'fff') + disc(x, 12, 5.8, '731') + ring(x, 12, 3, 1, 'eca', `${whole(random, 5, 16)} 3`);
  },
  citrus: (random: Random) =>
    ground('fd6', 'fb3') + [[9, 8], [26, 10], [17, 19]].map(([x, y]) => {
      const [peel, flesh] = pick([['f80', 'fb5'], ['dd2', 'ff9'], ['7b3', 'ce8']], random);
      return disc(x!, y!, 6.5, peel!) + disc(x!, y!, 5.7, 'ffe') + ring(x!, y!, 2.7, 4.8, flesh!, '1.8 .32');
    }).join(''),
  desk: (random: Random) => {
    const x = whole(random, 5, 10);
    const [top, low] = pick([['eef', 'cde'], ['fdc', 'eba'], ['cfe', 'acb'], ['c96', 'a74']], random);
    return ground(top!, low!)
      + `<path fill='${hex('234')}' d='M${x} 4h18v12h-18z'/><path fill='${hex(pick(['7bd', 'fff', '55b', '7ca'], random))}' d='M${x + 1} 5h16v10h-16z'/>`
      + `<path fill='${hex('bbc')}' d='M${x - 2} 17h22v2h-22z'/>` + disc(x + 23, 8, 2.5, 'fff') + disc(x + 23, 8, 1.8, '853');
  },
  leaves: (random: Random) =>
    ground('fff', pick(['efe', 'fee', 'eef', 'ffe'], random)) + [3, 10, 17, 24, 31].map(x => {
      const [top, lean] = [whole(random, 2, 9), whole(random, -3, 3)];
      return `<path fill='${hex(pick(['375', '596', '264', '7b8'], random))}' d='M${x} 24Q${x - 6} 12 ${x + lean} ${top}Q${x + 6} 14 ${x} 24'/>`;
    }).join(''),
};

/** The picture itself as an address, so that it shows wherever the data goes. */
export function drawPicture(id: number, scene: Scene, light: Light): string {
  const random = createRandom(id);
  const drawing = SCENES[scene](random, LIGHTS[light]);
  return `data:image/svg+xml,<svg xmlns='http://www.w3.org/2000/svg' width='360' height='240' viewBox='0 0 36 24'>${drawing}</svg>`;
}

function sky({ top, low }: Colours): string {
  return ground(top, low);
}

function ground(top: string, low: string): string {
  return `<linearGradient id='a' x2='0' y2='1'><stop stop-color='${hex(top)}'/><stop offset='1' stop-color='${hex(low)}'/>`
    + `</linearGradient><path fill='url(%23a)' d='M0 0h36v24H0z'/>`;
}

function sun(random: Random, light: Colours): string {
  return disc(whole(random, 6, 30), whole(random, 4, 8), between(random, 1, 2), light.sun);
}

function ridges(random: Random, colours: string[], top: number): string {
  return colours.map((colour, index) => {
    const y = top + index * 5;
    return `<path fill='${hex(colour)}' d='M0 ${whole(random, y, y + 4)}Q${whole(random, 4, 8)} ${whole(random, y - 5, y)} 12 ${y}T24 ${whole(random, y, y + 3)}T36 ${y}V24H0z'/>`;
  }).join('');
}

function peaks(random: Random, colour: string, top: number): string {
  const line = [6, 12, 18, 24, 30].map((x, index) => `L${x} ${index % 2 ? whole(random, top + 3, top + 6) : whole(random, top - 4, top)}`).join('');
  return `<path fill='${hex(colour)}' d='M0 ${top + 3}${line}L36 ${top + 2}V24H0z'/>`;
}

function trunks(random: Random, colour: string, width: number): string {
  return strokes(colour, width, Array.from({ length: 6 }, () => `M${whole(random, 1, 35)} 0v24`).join(''));
}

function strokes(colour: string, width: number, path: string): string {
  return `<path fill='none' stroke='${hex(colour)}' stroke-width='${width}' d='${path}'/>`;
}

function disc(x: number, y: number, radius: number, colour: string): string {
  return `<circle cx='${x}' cy='${y}' r='${radius}' fill='${hex(colour)}'/>`;
}

/** Petals, pieces of fruit: a thick ring with gaps. */
function ring(x: number, y: number, radius: number, width: number, colour: string, gaps: string): string {
  return `<circle cx='${x}' cy='${y}' r='${radius}' fill='none' stroke='${hex(colour)}' stroke-width='${width}' stroke-dasharray='${gaps}'/>`;
}

function dots(colour: string, size: number, path: string, opacity = 1): string {
  return `<path stroke='${hex(colour)}' stroke-width='${size}' stroke-linecap='round' opacity='${opacity}' d='${path}'/>`;
}

function scatter(random: Random, count: number, left: number, right: number, top: number, bottom: number): string {
  return Array.from({ length: count }, () => `M${whole(random, left, right)} ${whole(random, top, bottom)}h0`).join('');
}

function whole(random: Random, low: number, high: number): number {
  return Math.floor(low + random() * (high - low + 1));
}

function between(random: Random, low: number, high: number): number {
  return Math.round((low + random() * (high - low)) * 10) / 10;
}

function hex(colour: string): string {
  return `%23${colour}`;
}
