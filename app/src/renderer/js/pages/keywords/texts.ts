/*
 * Looks up this page's texts under the `keywords.` prefix.
 */
import { t } from '../../shell/translations.ts';

export function tr(key: string, variables?: Record<string, string>): string {
  return t(`keywords.${key}`, variables);
}
