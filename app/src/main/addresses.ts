import { readFileSync } from 'node:fs';

import { isPackaged } from '../platform/runMode.ts';
import type { AgencyId } from '../shared/agencies.ts';

/** Every address outside this computer that the application uses; an empty one has not been set up yet. */
const publicAddresses = {
  agencies: {
    adobe: { contributor: 'https://contributor.stock.adobe.com', public: 'https://stock.adobe.com' },
    pond5: { main: 'https://www.pond5.com' },
    depositphotos: { main: 'https://depositphotos.com' },
    shutterstock: {
      account: 'https://contributor-accounts.shutterstock.com',
      contributor: 'https://submit.shutterstock.com',
      public: 'https://www.shutterstock.com',
    },
    dreamstime: { main: 'https://www.dreamstime.com' },
    getty: {
      contributor: 'https://esp.gettyimages.com',
      accountManagement: 'https://accountmanagement.gettyimages.com',
      public: 'https://www.istockphoto.com',
    },
  } satisfies Record<AgencyId, Record<string, string>>,
  exchangeRates: 'https://api.frankfurter.dev',
  updates: '',
  support: '',
  website: '',
  licenses: {
    runtime: 'https://github.com/nodejs/node/blob/main/LICENSE',
    engine: 'https://chromium.googlesource.com/chromium/src/+/main/LICENSE',
    transformers: 'https://github.com/huggingface/tokenizers.js/blob/main/LICENSE',
    onnx: 'https://github.com/microsoft/onnxruntime/blob/main/LICENSE',
    sharp: 'https://github.com/lovell/sharp/blob/main/LICENSE',
    model: 'https://huggingface.co/sentence-transformers/all-MiniLM-L6-v2',
  },
};

type Addresses = typeof publicAddresses;

export const addresses: Addresses = chooseAddresses(process.env.BRINDLEMARK_ADDRESSES, isPackaged);

/** A development run can replace any of the addresses, so that it never reaches the real sites. */
export function chooseAddresses(replacementFile: string | undefined, packaged: boolean): Addresses {
  if (packaged || !replacementFile) return publicAddresses;
  return replace(publicAddresses, JSON.parse(readFileSync(replacementFile, 'utf8')));
}

function replace<T extends object>(original: T, replacements: Record<string, unknown>): T {
  const entries = Object.entries(original).map(([name, value]) => {
    const replacement = replacements[name];
    if (replacement === undefined) return [name, value];
    return [name, typeof value === 'string' ? replacement : replace(value, replacement as Record<string, unknown>)];
  });
  return Object.fromEntries(entries) as T;
}
