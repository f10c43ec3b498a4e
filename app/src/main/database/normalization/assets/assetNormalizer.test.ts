import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  getAdobeReleaseFlags,
  getAssetTypeFromFilename,
  getPond5ReleaseFlags,
  normalizeAsset,
} from './assetNormalizer.ts';
import { normalizeDateOnly, normalizeTimestamp } from './normalizer/dates.ts';
import { toNullableBoolean } from './normalizer/generalHelpers.ts';
import { normalizedFilename, stripAgencyToken, stripDepositphotosPrefix } from './originalFilename.ts';

const NOTHING_TOLD = {
  asset_id: '42',
  original_filename: null,
  asset_type: null,
  title: null,
  keywords: null,
  thumbnail_url: null,
  public_url: null,
  upload_date: null,
  upload_timestamp: null,
  width_px: null,
  height_px: null,
  duration_seconds: null,
  fps: null,
  file_size_bytes: null,
  views: null,
  status: null,
  is_exclusive: null,
  is_editorial: null,
  has_model_release: null,
  has_people: null,
  has_property_release: null,
  is_gen_tech: null,
  is_gen_tech_property_release: null,
  content_tier: null,
  content_tiers: null,
  price_amount: null,
  price_currency: null,
  price_text: null,
  file_key: null,
  media_words: null,
  normalization_version: 4,
};

function normalize(agencyId: string, raw: object) {
  return normalizeAsset({ id: 1, agency_id: agencyId, source_id: '42', raw_json: JSON.stringify(raw) });
}

const ITEMS = {
  getty: {
    raw: {
      originalFilename: 'A1Z_Dunes.mov',
      assetType: 'photo',
      title: 'Dunes at dawn',
      keywords: ['dune', 'dawn'],
      thumbUrl: ' ',
      thumbnailUrl: 'https://pictures.test/not-looked-at.jpg',
      landingUrl: '/video/dunes-gm42-7',
      uploadDate: '2024-03-05T23:30:00-05:00',
      clipLength: 12.5,
      maxDimensions: { width: 640 },
      isOffline: false,
      isExclusiveContent: true,
      editorialOnly: 'no',
      people: '3',
    },
    columns: {
      original_filename: 'Dunes.mov',
      asset_type: 'video',
      title: 'Dunes at dawn',
      keywords: '["dune","dawn"]',
      public_url: 'https://www.istockphoto.com/video/dunes-gm42-7',
      upload_date: '2024-03-05',
      upload_timestamp: '2024-03-06T04:30:00.000Z',
      duration_seconds: 12.5,
      status: 'online',
      is_exclusive: true,
      is_editorial: false,
      has_people: true,
      media_words: 'video photo',
    },
  },
  adobe: {
    raw: {
      original_name: 'lake',
      media_type_id: 4,
      title: 2499,
      keywords: 'lake, boat',
      thumbnail_url: 'https://pictures.test/lake.jpg',
      creationDate: 1700000000000,
      originalVideoWidth: '3840',
      width: 640,
      height: 360,
      videoDurationInMs: 15015,
      nbViews: 7,
      status: ' STATE_ONLINE ',
      releases: ['Model Release', 'unknown'],
      isGenTech: 1,
      isGenTechPropertyRelease: false,
    },
    columns: {
      original_filename: 'lake',
      asset_type: 'video',
      title: '2499',
      thumbnail_url: 'https://pictures.test/lake.jpg',
      upload_date: '2023-11-14',
      upload_timestamp: '2023-11-14T22:13:20.000Z',
      width_px: 3840,
      height_px: 360,
      duration_seconds: 15.015,
      views: 7,
      status: 'online',
      has_model_release: true,
      has_property_release: false,
      is_gen_tech: true,
      is_gen_tech_property_release: false,
      media_words: 'video generated',
    },
  },
  depositphotos: {
    raw: {
      filename_orig: 'Depositphotos_123_Fern leaf',
      type: 'vector',
      description: 'Fern',
      keywords: [],
      thumbnail: 'https://pictures.test/fern.jpg',
      itemUrl: 'https://items.test/42',
      onlineDate: '2022-01-31',
      width: 4000,
      height: 3000,
      views: 12,
      status: 'Approved',
      isEditorial: false,
    },
    columns: {
      original_filename: 'Fern leaf',
      asset_type: 'image',
      title: 'Fern',
      keywords: '[]',
      thumbnail_url: 'https://pictures.test/fern.jpg',
      public_url: 'https://items.test/42',
      upload_date: '2022-01-31',
      width_px: 4000,
      height_px: 3000,
      views: 12,
      status: 'approved',
      is_editorial: false,
      media_words: 'photo',
    },
  },
  pond5: {
    raw: {
      originalName: 'rain.wav',
      title: 'Rain',
      formatsData: { iurl: 'https://pictures.test/rain.jpg', gtmCategory: 'footage' },
      itemUrl: 'https://items.test/rain',
      dateUploaded: 'Mar 5, 2024',
      width: 16,
      height: 9,
      durationSeconds: 61.2,
      fps: '29.97',
      fileSizeBytes: 1048576,
      views: 3,
      status: 'Approved',
      isExclusive: 'Yes',
      release: '',
      price: 79,
      priceText: '€79 (about $85)',
    },
    columns: {
      original_filename: 'rain.wav',
      asset_type: 'audio',
      title: 'Rain',
      thumbnail_url: 'https://pictures.test/rain.jpg',
      public_url: 'https://items.test/rain',
      upload_date: '2024-03-05',
      duration_seconds: 61.2,
      fps: 29.97,
      file_size_bytes: 1048576,
      views: 3,
      status: 'approved',
      is_exclusive: true,
      has_model_release: false,
      has_property_release: false,
      price_amount: 79,
      price_currency: 'USD',
      price_text: '€79 (about $85)',
      media_words: 'video',
    },
  },
  shutterstock: {
    raw: {
      filename: 'shutterstock_42.jpg',
      normalizedProps: {
        mediaType: 'photo',
        preview: { alt: 'Old harbour', url: 'https://pictures.test/harbour.jpg' },
      },
      uploadedDate: '2021-07-01T10:00:00.000Z',
      masterWidth: 6000,
      masterHeight: 4000,
      sizes: { small: { fileSize: 1000 }, originals: [{ tiff: { fileSize: '52428800.7' } }] },
      published: 0,
      status: 'Pending',
      hasModelRelease: 'yes',
      hasPropertyRelease: 'unknown',
      hasPeople: false,
      isExclusivelyLicensed: 0,
      isEditorial: true,
      contentTier: 2,
      contentTiers: [1, 2],
    },
    columns: {
      asset_type: 'image',
      title: 'Old harbour',
      thumbnail_url: 'https://pictures.test/harbour.jpg',
      upload_date: '2021-07-01',
      width_px: 6000,
      height_px: 4000,
      file_size_bytes: 52428800,
      status: 'pending',
      is_exclusive: false,
      is_editorial: true,
      has_model_release: true,
      has_people: false,
      content_tier: 2,
      content_tiers: '[1,2]',
      media_words: 'photo',
    },
  },
  dreamstime: {
    raw: {
      filename_orig: '1Z_',
      title: 'Tram',
      itemUrl: 'https://items.test/tram-video123',
      thumbnail: '//pictures.test/tram.jpg',
      publicUploadDate: '2020-02-29',
      onlineDate: '2020-03-04',
      width: 1920,
      height: 1080,
      fileSizeBytes: 9000,
      isEditorial: true,
    },
    columns: {
      original_filename: '',
      asset_type: 'video',
      title: 'Tram',
      thumbnail_url: 'https://pictures.test/tram.jpg',
      public_url: 'https://items.test/tram-video123',
      upload_date: '2020-02-29',
      width_px: 1920,
      height_px: 1080,
      file_size_bytes: 9000,
      status: 'online',
      is_editorial: true,
      media_words: 'video',
    },
  },
  elsewhere: {
    raw: { title: 'Ignored', keywords: ['kept'], status: 'online' },
    columns: { keywords: '["kept"]' },
  },
};

for (const [agencyId, { raw, columns }] of Object.entries(ITEMS)) {
  test(`an item of ${agencyId} gets the columns that its record tells`, () => {
    assert.deepEqual(normalize(agencyId, raw), { ...NOTHING_TOLD, ...columns });
  });
}

test('the time of an upload at Adobe Stock can be a text', () => {
  assert.equal(normalize('adobe', { creationDate: '1700000000000' }).upload_timestamp, '2023-11-14T22:13:20.000Z');
});

test('a blank value ends the search for a better one', () => {
  const dateSubmitted = '2024-01-02';
  const item = normalize('getty', { originalFilename: '', originalName: 'a.jpg', uploadDate: '', dateSubmitted });
  assert.equal(item.original_filename, null);
  assert.equal(item.upload_date, null);
  const submitted = normalize('getty', { originalName: 2499, assetType: 'film', dateSubmitted });
  assert.deepEqual(
    [submitted.original_filename, submitted.asset_type, submitted.upload_date, submitted.upload_timestamp],
    ['2499', 'video', dateSubmitted, null],
  );
});

test('only a missing row, a missing agency and a broken record are errors', () => {
  assert.throws(() => normalizeAsset(null), { message: 'normalizeAsset requires an asset database row.' });
  const noAgency = { agency_id: '', raw_json: '{}' };
  assert.throws(() => normalizeAsset(noAgency), { message: 'Asset row unknown has no agency_id.' });
  const broken = { agency_id: 'adobe', raw_json: '{' };
  assert.throws(() => normalizeAsset(broken), /^Error: Could not parse asset raw_json: ./);
  for (const raw_json of [null, 'null', '7', '[]']) {
    assert.deepEqual(normalizeAsset({ agency_id: 'adobe', source_id: '42', raw_json }), NOTHING_TOLD);
  }
});

test('an agency token is removed once, from the start of a file name', () => {
  for (const [stored, own] of [
    ['17Z_beach.jpg', 'beach.jpg'],
    ['12Z_34Z_beach.jpg', '34Z_beach.jpg'],
    ['aB3Z_beach.jpg', 'beach.jpg'],
    ['Z_beach.jpg', 'Z_beach.jpg'],
    ['AB_beach.jpg', 'AB_beach.jpg'],
    ['4z_beach.jpg', '4z_beach.jpg'],
    ['ABZ_4Z_beach.jpg', 'ABZ_4Z_beach.jpg'],
    ['my 4Z_beach.jpg', 'my 4Z_beach.jpg'],
    [2499, '2499'],
    [null, null],
  ] as const) {
    assert.equal(stripAgencyToken(stored), own);
  }
  assert.equal(stripDepositphotosPrefix('depositphotos beach.jpg'), 'depositphotos beach.jpg');
  assert.equal(stripDepositphotosPrefix('Depositphotos_77_beach.jpg'), 'beach.jpg');
  assert.equal(stripDepositphotosPrefix(undefined), undefined);
});

test('a file is recognised by its bare name', () => {
  const names = ['7Z_Sunset.JPG', 'a\\b/K2M0Z_SUNSET.jpg', 'shoots/ﬁn.jpg/', '7z_a.jpg', 'ABZ_a.jpg', ' ', null];
  assert.deepEqual(names.map(normalizedFilename), ['sunset.jpg', 'sunset.jpg', 'fin.jpg', '7z_a.jpg', 'abz_a.jpg', '', '']);
});

test('the extension of the last path segment tells the media type', () => {
  for (const [name, type] of [
    ['photo.JPG', 'image'],
    ['shoot.v2/clip.final.mov', 'video'],
    ['vector.eps', 'image'],
    ['.jpg', null],
    ['folder.jpg/file', null],
    ['notes.txt', null],
    [2499, null],
  ] as const) {
    assert.equal(getAssetTypeFromFilename(name), type, String(name));
  }
});

test('release flags are false only where the agency says so', () => {
  const flags = (model: boolean | null, property: boolean | null) => ({
    has_model_release: model,
    has_property_release: property,
  });
  for (const [releases, expected] of [
    [undefined, flags(null, null)],
    [[], flags(false, false)],
    [[{ type: 'property' }], flags(false, true)],
    [['model_release'], flags(null, null)],
    [['Model and property'], flags(true, true)],
  ] as const) {
    assert.deepEqual(getAdobeReleaseFlags({ releases }), expected);
  }
  for (const [raw, expected] of [
    [{}, flags(null, null)],
    [{ release: null }, flags(null, null)],
    [{ release: ' ' }, flags(false, false)],
    [{ release: 'Property release' }, flags(false, true)],
    [{ release: 'on file' }, flags(null, null)],
  ] as const) {
    assert.deepEqual(getPond5ReleaseFlags(raw), expected);
  }
});

test('yes and no are read in their many forms', () => {
  for (const [answer, forms] of [
    [true, [true, 1, '1', ' TRUE ', 'Yes', 'y']],
    [false, [false, 0, '0', 'no ', 'N', 'False']],
    [null, [null, undefined, '', ' 1 ', 2, 'unknown', [], {}]],
  ] as const) {
    for (const form of forms) assert.equal(toNullableBoolean(form), answer, JSON.stringify(form));
  }
});

test('a date text names the same day in every time zone', () => {
  const ownZone = process.env.TZ;
  try {
    for (const zone of ['Pacific/Kiritimati', 'Europe/Berlin', 'UTC', 'America/Los_Angeles']) {
      process.env.TZ = zone;
      for (const [value, day] of [
        ['Mar 5, 2024', '2024-03-05'],
        ['5 March 2024 23:30', '2024-03-05'],
        ['03/05/2024 00:10 AM', '2024-03-05'],
        ['5.3.2024 00:10', '2024-03-05'],
        ['5. 3. 2024', '2024-03-05'],
        ['03.25.2024', '2024-03-25'],
        ['Tue, 05 Mar 2024 23:30:00 GMT', '2024-03-05'],
        ['Mar 5, 2024 23:30 -0500', '2024-03-06'],
        ['2024-03-05T23:30:00-05:00', '2024-03-05'],
        ['2024-13-45', '2024-13-45'],
        [1700000000000, '2023-11-14'],
        ['Pending 3', null],
        ['soon', null],
        [true, null],
        [8.64e15, null],
      ] as const) {
        assert.equal(normalizeDateOnly(value), day, `${value} in ${zone}`);
      }
    }
    process.env.TZ = 'America/New_York';
    assert.equal(normalizeTimestamp('2024-03-05 10:00'), '2024-03-05T15:00:00.000Z');
    assert.equal(normalizeTimestamp('2024-03-05'), '2024-03-05T00:00:00.000Z');
    assert.equal(normalizeTimestamp('2024-13-45'), null);
  } finally {
    if (ownZone === undefined) delete process.env.TZ;
    else process.env.TZ = ownZone;
  }
});
