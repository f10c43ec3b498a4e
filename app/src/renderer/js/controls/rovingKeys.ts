/** Where the keys lead from the entry at an index: a row goes round. */
const STEPS: Record<string, (index: number, count: number) => number> = {
  ArrowRight: (index, count) => (index + 1) % count,
  ArrowDown: (index, count) => (index + 1) % count,
  ArrowLeft: (index, count) => (index - 1 + count) % count,
  ArrowUp: (index, count) => (index - 1 + count) % count,
  Home: () => 0,
  End: (_index, count) => count - 1,
};

/** Moves the focus among buttons that are one stop for the Tab key; answers the one that has it now. */
export function moveFocus(event: KeyboardEvent, buttons: Iterable<HTMLButtonElement>): HTMLButtonElement | null {
  const step = STEPS[event.key];
  const reachable = [...buttons].filter(button => !button.disabled && button.checkVisibility());
  if (!step || reachable.length === 0 || event.ctrlKey || event.altKey || event.metaKey) return null;
  event.preventDefault();
  const button = reachable[step(reachable.indexOf(document.activeElement as HTMLButtonElement), reachable.length)]!;
  button.focus();
  return button;
}
