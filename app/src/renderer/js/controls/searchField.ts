interface SearchOptions {
  /** Searches while the user types, after a pause of so many milliseconds: for searches that answer at once. */
  typingPauseMs?: number;
}

/** Calls back when the user searches for another text: with Enter, or by leaving or emptying the field. */
export function bindSearch(field: HTMLInputElement, onSearch: () => void, { typingPauseMs }: SearchOptions = {}): void {
  let pause: number | undefined;

  function search(): void {
    clearTimeout(pause);
    const text = field.value.trim();
    if (text === getSearch(field)) return;
    field.dataset.search = text;
    onSearch();
  }

  // No 'change': after Enter it would not come for a text that was there before.
  field.addEventListener('blur', search);
  // The small cross in the field.
  field.addEventListener('search', search);
  field.addEventListener('keydown', event => {
    if (event.key !== 'Enter') return;
    event.preventDefault();
    search();
  });
  if (typingPauseMs === undefined) return;
  field.addEventListener('input', () => {
    clearTimeout(pause);
    pause = window.setTimeout(search, typingPauseMs);
  });
}

/** What is searched for, without blanks around it; the field may already hold more. */
export function getSearch(field: HTMLInputElement): string {
  return field.dataset.search ?? '';
}

/** Writes a text into the field as searched for and tells nobody. */
export function setSearch(field: HTMLInputElement, text: string): void {
  field.value = field.dataset.search = text;
}
