/// Packs and opens pieces of a shared model beside the page.

import { packHere, type PackAnswer, type PackRequest } from './pieces';

onmessage = async ({ data }: MessageEvent<PackRequest>) => {
  try {
    const bytes = await packHere(data);
    postMessage({ bytes } satisfies PackAnswer, { transfer: [bytes.buffer] });
  } catch (error) {
    postMessage({ error: error instanceof Error ? error.message : String(error) } satisfies PackAnswer);
  }
};
