const MEGABYTE = 2 ** 20;

/** A ratio with larger terms says nothing to anybody; the nearest common one stands for it if it is near enough. */
const LARGEST_TERM = 30;
const NEAR_ENOUGH = 0.025;
const COMMON_RATIOS = ['16:9', '17:9', '3:2', '2:3', '4:3', '3:4', '5:4', '4:5', '1:1', '9:16'].map(label => {
  const [width, height] = label.split(':').map(Number);
  return { label, quotient: width! / height! };
});

// Null is for what isn't known. Unknown numbers are NaN, with which every comparison fails.

export function dimensions(width: number, height: number): string | null {
  return width > 0 && height > 0 ? `${width} × ${height}` : null;
}

export function aspectRatio(width: number, height: number): string | null {
  if (!(width > 0 && height > 0)) return null;
  const divisor = gcd(width, height);
  const terms = [width / divisor, height / divisor].map(Math.round);
  if (Math.max(...terms) <= LARGEST_TERM) return terms.join(':');
  const distances = COMMON_RATIOS.map(({ quotient }) => Math.abs(width / height - quotient));
  const smallest = Math.min(...distances);
  return smallest <= NEAR_ENOUGH ? COMMON_RATIOS[distances.indexOf(smallest)]!.label : 'Other';
}

export function portfolioFileSizeBand(bytes: number): string | null {
  if (!(bytes > 0)) return null;
  if (bytes < 5 * MEGABYTE) return '< 5 MB';
  if (bytes < 20 * MEGABYTE) return '5–20 MB';
  if (bytes < 100 * MEGABYTE) return '20–100 MB';
  return bytes < 500 * MEGABYTE ? '100–500 MB' : '500+ MB';
}

/** Upright videos count by their long side, too. */
export function resolutionBand(width: number, height: number): string | null {
  if (!(width > 0 && height > 0)) return null;
  const [short, long] = [Math.min(width, height), Math.max(width, height)];
  if (long >= 7680 || short >= 4320) return '8K+';
  if (long >= 4096) return 'True 4K · 4096 wide';
  if (long >= 3840 || short >= 2160) return '4K UHD · 3840 × 2160';
  return long >= 1920 || short >= 1080 ? 'HD · 1920 × 1080' : 'Below HD / other';
}

export function frameRateBand(fps: number): string | null {
  if (!(fps > 0)) return null;
  if (fps < 24.5) return '23.98 / 24 fps';
  if (fps < 27) return '25 fps';
  return fps < 31 ? '29.97 / 30 fps' : '50 / 60+ fps';
}

export function portfolioDurationBand(seconds: number): string | null {
  if (!(seconds > 0)) return null;
  if (seconds <= 10) return '≤ 10 seconds';
  if (seconds <= 30) return '11–30 seconds';
  return seconds <= 60 ? '31–60 seconds' : 'Over 60 seconds';
}

/** Agencies take 50 keywords; whoever has more is in the last band, too. */
export function keywordBand(count: number): string | null {
  if (!(count >= 0)) return null;
  return ['< 10', '10–20', '20–30', '30–40'][Math.floor(count / 10)] ?? '40–50';
}

function gcd(one: number, other: number): number {
  return other === 0 ? one : gcd(other, one % other);
}
