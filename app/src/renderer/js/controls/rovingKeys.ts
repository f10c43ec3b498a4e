/** Where the keys lead from the entry at an index: a row goes round. */
const STEPS: Record<string, (index: number, count: number) => number> = {
  ArrowRight: (index, count) => (index + 1) % count,
  ArrowDown: (index, count) => (index + 1) % count,
  ArrowLeft: (index, count) => (index - 1 + count) % count,
  ArrowUp: (index, count) => (index - 1 + count) % count,
  Home: () => 0,
  End: (_index, count) => count - 1,
};

/** Moves the focus among entries that are one stop for the Tab key; answers the one that has it now. */
export function moveFocus<Entry extends HTMLElement>(event: KeyboardEvent, entries: Iterable<Entry>): Entry | null {
  const step = STEPS[event.key];
  const reachable = [...entries].filter(entry => !entry.matches(':disabled') && entry.checkVisibility());
  if (!step || reachable.length === 0 || event.ctrlKey || event.altKey || event.metaKey) return null;
  event.preventDefault();
  const entry = reachable[step(reachable.indexOf(document.activeElement as Entry), reachable.length)]!;
  entry.focus();
  return entry;
}
