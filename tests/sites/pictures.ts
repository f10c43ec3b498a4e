import { type Random, createRandom, pick } from '../support/random.ts';

/** Colours as short hexadecimal texts: "38d". */
type Palette = Record<'top' | 'low' | 'far' | 'near' | 'walls' | 'sun', string>;

type Box = [left: number, top: number, right: number, bottom: number];

export type Light = keyof typeof LIGHTS;
export type Scene = keyof typeof SCENES;

const LIGHTS = {
  dawn: { top: '79b', low: 'fdc', far: 'a9a', near: '445', walls: '556', sun: 'fff' },
  noon: { top: '38d', low: 'cef', far: '7ab', near: '264', walls: '579', sun: 'ffe' },
  sunset: { top: '547', low: 'fa6', far: 'b67', near: '324', walls: '324', sun: 'fec' },
  night: { top: '013', low: '457', far: '346', near: '012', walls: '123', sun: 'def' },
} satisfies Record<string, Palette>;

/** Drawn on 36 × 24 units, in few words: every stored item carries its picture with it. */
const SCENES = {
  hills: drawHills,
  snow: drawSnow,
  sea: drawSea,
  beach: drawBeach,
  skyline: drawSkyline,
  forest: drawForest,
  autumn: drawAutumn,
  dunes: drawDunes,
  balloons: drawBalloons,
  flower: drawFlower,
  lights: drawLights,
  salad: drawSalad,
  soup: drawSoup,
  coffee: drawCoffee,
  citrus: drawCitrus,
  desk: drawDesk,
  leaves: drawLeaves,
} satisfies Record<string, (random: Random, palette: Palette) => string>;

/** The picture itself as an address: it shows wherever the data goes, and no server has to run. */
export function drawPicture(id: number, scene: Scene, light: Light): string {
  const drawing = SCENES[scene](createRandom(id), LIGHTS[light]);
  const size = "width='360' height='240' viewBox='0 0 36 24'";
  return `data:image/svg+xml,<svg xmlns='http://www.w3.org/2000/svg' ${size}>${drawing}</svg>`;
}

function drawHills(random: Random, palette: Palette): string {
  return ground(palette.top, palette.low) + sun(random, palette) + ridges(random, [palette.far, palette.near], 11);
}

function drawSnow(random: Random, { top, low }: Palette): string {
  return ground(top, low) + peaks(random, 'bcd', 8) + peaks(random, 'fff', 13) + ridges(random, ['def'], 19);
}

function drawSea(random: Random, { top, low, sun: shine }: Palette): string {
  const glitter = `M${whole(random, 8, 14)} 15h${whole(random, 6, 14)}M13 17h9M${whole(random, 12, 18)} 19h6M16 21h3`;
  return ground(top, low) + disc(whole(random, 10, 26), 12, whole(random, 3, 5), shine) + area(top, 'M0 13h36v11H0z')
    + line(shine, 0.4, glitter);
}

function drawBeach(random: Random): string {
  const bend = `${whole(random, 8, 20)} ${whole(random, 5, 18)}`;
  const shore = `M0 ${whole(random, 5, 10)}Q${bend} 36 ${whole(random, 14, 21)}`;
  return ground('0aa', '3cc') + area('fec', `${shore}V24H0z`) + line('fff', 1.2, shore)
    + dots(random, '286', 3, 5, [2, 14, 22, 23]);
}

function drawSkyline(random: Random, { top, low, walls }: Palette): string {
  const towers = Array.from({ length: 9 }, () => `V${whole(random, 5, 18)}h4`).join('');
  const windows = [2, 10, 18, 26, 34].map(x => `M${x} ${whole(random, 9, 17)}V23`).join('');
  return ground(top, low) + area(walls, `M0 24${towers}V24z`) + line('fd7', 1, windows, '.7 1');
}

function drawForest(random: Random, { low }: Palette): string {
  return ground(low, '597') + trunks(random, '686', 1) + trunks(random, '243', 2);
}

function drawAutumn(random: Random, { low }: Palette): string {
  return ground(low, 'c72') + trunks(random, '853', 1) + trunks(random, '421', 2)
    + dots(random, 'e83', 2, 14, [0, 0, 36, 9]) + dots(random, 'fb4', 2, 9, [0, 1, 36, 23]);
}

function drawDunes(random: Random, palette: Palette): string {
  return ground(palette.top, palette.low) + sun(random, palette) + ridges(random, ['ea6', 'c84', 'a62'], 11);
}

function drawBalloons(random: Random, { top, low, near }: Palette): string {
  const balloons = [7, 17, 28].map((left, index) => {
    const [x, y, size] = [left + whole(random, -2, 3), whole(random, 5, 12), 2 + index];
    const colour = pick(['e43', 'fa3', '36c', '94b'], random);
    return disc(x, y, size, colour) + area(colour, `M${x - size} ${y + 1}h${2 * size}l-${size} ${size + 2}z`);
  });
  return ground(top, low) + ridges(random, [near], 20) + balloons.join('');
}

function drawFlower(random: Random): string {
  const [petals, heart] = pick([['fc3', '631'], ['f9c', 'fd7'], ['fff', 'fb2'], ['b8e', '538']], random);
  const [x, y] = [whole(random, 12, 24), whole(random, 10, 14)];
  return ground('473', '8b6') + ring(x, y, 5, 7, petals!, '2.6 .54') + disc(x, y, 3, heart!)
    + dots(random, petals!, 3, 4, [0, 1, 36, 23]);
}

function drawLights(random: Random, { near, top }: Palette): string {
  const layers = ['fc5', 'f76', '6cf', 'fea'].map((colour, index) =>
    dots(random, colour, 3 + index * 1.5, 5, [0, 2, 36, 22], 0.45));
  return ground(near, top) + layers.join('');
}

function drawSalad(random: Random): string {
  const pieces = ['d43', '593', 'fb3', '8b4'].map(colour => dots(random, colour, 3, 3, [13, 7, 23, 17]));
  return plate(random) + pieces.join('');
}

function drawSoup(random: Random): string {
  return plate(random) + disc(18, 12, 7.5, 'e82') + ring(18, 12, 3.5, 1, 'fda', `${whole(random, 6, 18)} 3`)
    + dots(random, '574', 1, 4, [14, 8, 22, 16]);
}

function drawCoffee(random: Random): string {
  const x = whole(random, 13, 23);
  const table = pick<[string, string]>([['b85', '742'], ['eee', 'bbb'], ['576', '354']], random);
  return ground(...table) + disc(x, 12, 9.5, 'ddd') + disc(x, 12, 7, 'fff') + disc(x, 12, 5.8, '731')
    + ring(x, 12, 3, 1, 'eca', `${whole(random, 5, 16)} 3`);
}

function drawCitrus(random: Random): string {
  const slices = [[9, 8], [26, 10], [17, 19]].map(([x, y]) => {
    const [peel, flesh] = pick([['f80', 'fb5'], ['dd2', 'ff9'], ['7b3', 'ce8']], random);
    return disc(x!, y!, 6.5, peel!) + disc(x!, y!, 5.7, 'ffe') + ring(x!, y!, 2.7, 4.8, flesh!, '1.8 .32');
  });
  return ground('fd6', 'fb3') + slices.join('');
}

function drawDesk(random: Random): string {
  const x = whole(random, 5, 10);
  const table = pick<[string, string]>([['eef', 'cde'], ['fdc', 'eba'], ['cfe', 'acb'], ['c96', 'a74']], random);
  const screen = pick(['7bd', 'fff', '55b', '7ca'], random);
  return ground(...table) + area('234', `M${x} 4h18v12h-18z`) + area(screen, `M${x + 1} 5h16v10h-16z`)
    + area('bbc', `M${x - 2} 17h22v2h-22z`) + disc(x + 23, 8, 2.5, 'fff') + disc(x + 23, 8, 1.8, '853');
}

function drawLeaves(random: Random): string {
  const leaves = [3, 10, 17, 24, 31].map(x => {
    const tip = `${x + whole(random, -3, 3)} ${whole(random, 2, 9)}`;
    return area(pick(['375', '596', '264', '7b8'], random), `M${x} 24Q${x - 6} 12 ${tip}Q${x + 6} 14 ${x} 24`);
  });
  return ground('fff', pick(['efe', 'fee', 'eef', 'ffe'], random)) + leaves.join('');
}

/** Fills the picture from one colour to another. */
function ground(top: string, low: string): string {
  const stops = `<stop stop-color='${hex(top)}'/><stop offset='1' stop-color='${hex(low)}'/>`;
  return `<linearGradient id='a' x2='0' y2='1'>${stops}</linearGradient><path fill='url(%23a)' d='M0 0h36v24H0z'/>`;
}

function plate(random: Random): string {
  const table = pick<[string, string]>([['edd', 'dcb'], ['789', '567'], ['c96', 'a74']], random);
  return ground(...table) + disc(18, 12, 10, 'fff') + disc(18, 12, 8, 'eee');
}

function sun(random: Random, palette: Palette): string {
  return disc(whole(random, 6, 30), whole(random, 4, 8), pick([1, 1.5, 2], random), palette.sun);
}

function ridges(random: Random, colours: string[], top: number): string {
  return colours.map((colour, index) => {
    const y = top + index * 5;
    const bend = `${whole(random, 4, 8)} ${whole(random, y - 5, y)}`;
    return area(colour, `M0 ${whole(random, y, y + 4)}Q${bend} 12 ${y}T24 ${whole(random, y, y + 3)}T36 ${y}V24H0z`);
  }).join('');
}

function peaks(random: Random, colour: string, top: number): string {
  const points = [6, 12, 18, 24, 30].map((x, index) => `L${x} ${whole(random, top - 4, top) + (index % 2) * 6}`);
  return area(colour, `M0 ${top + 3}${points.join('')}L36 ${top + 2}V24H0z`);
}

function trunks(random: Random, colour: string, width: number): string {
  return line(colour, width, Array.from({ length: 6 }, () => `M${whole(random, 1, 35)} 0v24`).join(''));
}

function area(colour: string, path: string): string {
  return `<path fill='${hex(colour)}' d='${path}'/>`;
}

function line(colour: string, width: number, path: string, gaps = ''): string {
  const dashes = gaps && ` stroke-dasharray='${gaps}'`;
  return `<path fill='none' stroke='${hex(colour)}' stroke-width='${width}'${dashes} d='${path}'/>`;
}

function disc(x: number, y: number, radius: number, colour: string): string {
  return `<circle cx='${x}' cy='${y}' r='${radius}' fill='${hex(colour)}'/>`;
}

/** A thick ring with gaps makes petals and pieces of fruit. */
function ring(x: number, y: number, radius: number, width: number, colour: string, gaps: string): string {
  const stroke = `stroke='${hex(colour)}' stroke-width='${width}' stroke-dasharray='${gaps}'`;
  return `<circle cx='${x}' cy='${y}' r='${radius}' fill='none' ${stroke}/>`;
}

function dots(
  random: Random, colour: string, size: number, count: number, [left, top, right, bottom]: Box, opacity = 1,
): string {
  const places = Array.from({ length: count }, () => `M${whole(random, left, right)} ${whole(random, top, bottom)}h0`);
  const veil = opacity < 1 ? ` opacity='${opacity}'` : '';
  return `<path stroke='${hex(colour)}' stroke-width='${size}' stroke-linecap='round'${veil} d='${places.join('')}'/>`;
}

function whole(random: Random, low: number, high: number): number {
  return Math.floor(low + random() * (high - low + 1));
}

/** In an address, "#" would begin something else. */
function hex(colour: string): string {
  return `%23${colour}`;
}
