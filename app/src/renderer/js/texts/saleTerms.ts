/** A product or licence as its agency calls it. Some agencies name theirs by keys such as on_demand. */
export function writeSaleTerm(term: string): string {
  const isKey = /^[a-z\d]+(_[a-z\d]+)*$/.test(term);
  return isKey ? `${term[0]!.toUpperCase()}${term.slice(1).replaceAll('_', ' ')}` : term;
}
