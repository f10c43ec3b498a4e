/*
 * Narrows an unknown value to a theme name by exact, case-sensitive match.
 */
import type { ThemeName } from './application.ts';

const THEMES: readonly unknown[] = ['light', 'dark', 'dracula', 'monokai', 'neon', 'coffee'] satisfies ThemeName[];

export function isThemeName(value: unknown): value is ThemeName {
  return THEMES.includes(value);
}
