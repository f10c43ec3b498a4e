export type Vector = Float32Array | Float64Array;

export function multiply(one: Vector, other: Vector): number {
  let product = 0;
  for (let place = 0; place < one.length; place += 1) product += one[place]! * other[place]!;
  return product;
}

/** Adds the vectors up by their weights, 1 when none are given, and brings the sum to length 1, unless it has none. */
export function blend(vectors: readonly Vector[], weights: readonly number[] = []): Float64Array {
  const sum = new Float64Array(vectors[0]!.length);
  vectors.forEach((vector, row) => {
    const weight = weights[row] ?? 1;
    for (let place = 0; place < sum.length; place += 1) sum[place]! += weight * vector[place]!;
  });
  const length = Math.sqrt(multiply(sum, sum)) || 1;
  return sum.map(value => value / length);
}
