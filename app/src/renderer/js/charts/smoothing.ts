export interface Point {
  x: number;
  y: number;
}

/** How strongly a line of at most so many points is curved. */
const STRENGTHS = [[2, 0], [31, 0.5], [93, 0.62], [366, 0.74], [Infinity, 0.64]] as const;

/** The one rule by which all line and area charts curve their lines. */
export const chartSmoothing = Object.freeze({ lineSmoothingStrength, smoothLinePath });

function lineSmoothingStrength(pointCount: number): number {
  return STRENGTHS.find(([maximum]) => pointCount <= maximum)?.[1] ?? 0;
}

/**
 * A path through all points; the start command "L" continues a path that is already open. Between them it never swings out
 * of the plot.
 */
function smoothLinePath(
  points: Point[], strength = lineSmoothingStrength(points.length), startCommand = 'M',
  { top, bottom } = { top: -Infinity, bottom: Infinity },
): string {
  if (points.length === 0) return '';
  if (points.length === 1 || strength <= 0) return `${startCommand} ${points.map(write).join(' L ')}`;

  // Catmull-Rom tangents, written as Bézier control points.
  const scale = Math.min(strength, 1) / 6;
  const segments = points.slice(1).map((end, index) => {
    const start = points[index]!;
    const previous = points[index - 1] ?? start;
    const next = points[index + 2] ?? end;
    const hold = (y: number) => Math.min(Math.max(y, top), bottom);
    const first = { x: start.x + (end.x - previous.x) * scale, y: hold(start.y + (end.y - previous.y) * scale) };
    const second = { x: end.x - (next.x - start.x) * scale, y: hold(end.y - (next.y - start.y) * scale) };
    return ` C ${write(first)}, ${write(second)}, ${write(end)}`;
  });
  return `${startCommand} ${write(points[0]!)}${segments.join('')}`;
}

function write({ x, y }: Point): string {
  return `${x} ${y}`;
}
