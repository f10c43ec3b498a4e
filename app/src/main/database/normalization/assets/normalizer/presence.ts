/*
 * Tells whether an item is online and where its thumbnail and public page are. Addresses come from
 * key tables by agency, while the status needs a rule for each, as agencies tell it by a flag, a
 * word or both.
 */
import { addresses } from '../../../../addresses.ts';
import { readFirst, toTextValue, toWord, type KeysByAgency, type RawRecord } from './generalHelpers.ts';

const THUMBNAIL_KEYS: KeysByAgency = {
  getty: ['thumbUrl', 'thumbnailUrl', 'thumbnail_url', 'previewImageUrl'],
  adobe: ['thumbnailUrl', 'thumbnail_url'],
  depositphotos: ['thumbnail'],
  pond5: ['thumbnailUrl', 'formatsData.iurl'],
  shutterstock: ['previewImageUrl', 'thumbImageUrl', 'normalizedProps.preview.url'],
  dreamstime: ['thumbnail'],
};

/**
 * Agencies without an entry here have no key for a public page.
 */
const PUBLIC_PAGE_KEYS: KeysByAgency = {
  getty: ['landingUrl'],
  depositphotos: ['itemUrl'],
  pond5: ['itemUrl'],
  dreamstime: ['itemUrl'],
};

/** `online`, `offline`, or the agency's own word for another state. */
export function getStatus(agencyId: string, raw: RawRecord): string | null {
  switch (agencyId) {
    case 'getty':
      return getGettyStatus(raw.isOffline);
    case 'adobe':
      // "state_online" becomes "online"; any other word, such as "state_pending", stays whole.
      // `state_label` counts only where `status` is null or undefined, not where it is empty.
      return toWord(raw.status ?? raw.state_label).replace(/^state_(online|offline)$/, '$1') || null;
    case 'depositphotos':
    case 'pond5':
      return toWord(raw.status) || null;
    case 'shutterstock':
      if (raw.published === 1 || raw.published === true) return 'online';
      // Not being published does not by itself mean offline: without a status the answer is null.
      return raw.status ? toWord(raw.status) || null : null;
    case 'dreamstime':
      // Only its list of online files is read.
      return 'online';
    default:
      return null;
  }
}

export function getThumbnailUrl(agencyId: string, raw: RawRecord): string | null {
  return toTextValue(readFirst(raw, THUMBNAIL_KEYS[agencyId]));
}

/** The item's page for buyers, never a preview or a download. */
export function getPublicUrl(agencyId: string, raw: RawRecord): string | null {
  const address = toTextValue(readFirst(raw, PUBLIC_PAGE_KEYS[agencyId]));
  // Getty can give a mere path, which gets the site's address in front; a full address stays as it
  // is.
  const isPath = agencyId === 'getty' && address !== null && !/^https?:\/\//i.test(address);
  return isPath ? addresses.agencies.getty.public + address : address;
}

function getGettyStatus(isOffline: unknown): string | null {
  // Without this, a missing flag would count as online.
  if (typeof isOffline !== 'boolean') return null;
  return isOffline ? 'offline' : 'online';
}
