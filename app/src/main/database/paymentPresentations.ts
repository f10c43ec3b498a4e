/** How revenue that belongs to no portfolio item is shown among the sales. */
export interface SyntheticSalePresentation {
  readonly key: string;
  readonly title: string;
  readonly thumbnailUrl: string;
  readonly mediaType: string;
}

export const PRESENTATIONS = {
  aiTraining: {
    key: '__synthetic_ai_training_payout__',
    title: 'AI training payout',
    thumbnailUrl: './Media/sales/ai-training-payout.svg',
    mediaType: 'synthetic-ai',
  },
  unlimited: {
    key: '__synthetic_unlimited_payout__',
    title: 'Unlimited subscription payout',
    thumbnailUrl: './Media/sales/unlimited-payout.svg',
    mediaType: 'synthetic-unlimited',
  },
  freeCollection: {
    key: '__synthetic_free_collection_payout__',
    title: 'Free collection payout',
    thumbnailUrl: './Media/sales/free-collection-payout.svg',
    mediaType: 'synthetic-free-collection',
  },
  gettyConnectPhoto: {
    key: '__getty_connect_photo__',
    title: 'Getty Connect — Photo',
    thumbnailUrl: './Media/sales/getty-connect-photo.svg',
    mediaType: 'synthetic-connect-photo',
  },
  gettyConnectVideo: {
    key: '__getty_connect_video__',
    title: 'Getty Connect — Video',
    thumbnailUrl: './Media/sales/getty-connect-video.svg',
    mediaType: 'synthetic-connect-video',
  },
  adobeContentLicensing: {
    key: '__adobe_content_licensing_payment__',
    title: 'Content Licensing Payment',
    thumbnailUrl: './Media/sales/content-licensing-payout.svg',
    mediaType: 'synthetic-content-licensing',
  },
  pond5Oneoff: {
    key: '__pond5_oneoff_payout__',
    title: 'oneoff',
    thumbnailUrl: './Media/sales/pond5-oneoff-payout.svg',
    mediaType: 'synthetic-ai-licensing',
  },
} as const satisfies Record<string, SyntheticSalePresentation>;

export type PaymentName = keyof typeof PRESENTATIONS;
