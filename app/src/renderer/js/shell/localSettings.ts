/**
 * Keeps localStorage errors from the callers: a missing key or failed read gives the fallback, a
 * failed write only a warning.
 */
export function readLocalSetting(key: string, fallback: string): string {
  try {
    return localStorage.getItem(key) ?? fallback;
  } catch (error) {
    console.warn(`[settings] Could not read ${key}:`, error);
    return fallback;
  }
}

export function saveLocalSetting(key: string, value: string): void {
  try {
    localStorage.setItem(key, value);
  } catch (error) {
    console.warn(`[settings] Could not save ${key}:`, error);
  }
}
