export function tr(key: string, variables?: Record<string, string>): string {
  return window.t(`keywords.${key}`, variables);
}
