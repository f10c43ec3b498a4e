/** No line begins with a dot. */
export function joinParts(parts: readonly string[]): string {
  return parts.join('\u00a0· ');
}

/** No line ends within the text, neither at a blank nor at a hyphen. */
export function keepTogether(text: string): string {
  return text.replaceAll(' ', '\u00a0').replaceAll('-', '-\u2060');
}
