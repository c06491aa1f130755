/// Converts one file to another schema off the page's thread.

import { convertIfc } from './convert';

addEventListener('message', ({ data }: MessageEvent<{ bytes: Uint8Array; target: string }>) => {
  try {
    const conversion = convertIfc(data.bytes, data.target);
    const { buffer } = conversion.bytes;
    postMessage(conversion, { transfer: buffer instanceof ArrayBuffer ? [buffer] : [] });
  } catch (error) {
    postMessage({ failed: error instanceof Error ? error.message : String(error) });
  }
});
