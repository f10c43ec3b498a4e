/** True, false where the agency says so, null where it does not tell. */
export type Flag = boolean | null;

export interface ReleaseFlags {
  has_model_release: Flag;
  has_property_release: Flag;
}

export const NOT_TOLD: ReleaseFlags = { has_model_release: null, has_property_release: null };
export const NO_RELEASES: ReleaseFlags = { has_model_release: false, has_property_release: false };

export function releaseToSearchText(release: unknown): string {
  if (release === null || release === undefined) return '';
  return (typeof release === 'string' ? release.trim() : toJsonOrPlainText(release)).toLowerCase();
}

/** Releases of an unknown kind tell nothing about either kind. */
export function findReleaseKinds(texts: string[]): ReleaseFlags {
  const hasModel = texts.some(text => /\bmodel\b/.test(text));
  const hasProperty = texts.some(text => /\bproperty\b/.test(text));
  return hasModel || hasProperty ? { has_model_release: hasModel, has_property_release: hasProperty } : NOT_TOLD;
}

function toJsonOrPlainText(value: unknown): string {
  try {
    return JSON.stringify(value) ?? String(value);
  } catch {
    return String(value);
  }
}
