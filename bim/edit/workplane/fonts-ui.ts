/// The font of solid texts, that of the sheets. It is fetched when the first text is placed.

import type { Font } from 'opentype.js';

let fonts: Promise<Font[]> | null = null;

export function loadFonts(): Promise<Font[]> {
  fonts ??= read().catch((error: unknown) => {
    fonts = null; // the next text tries again
    throw error;
  });
  return fonts;
}

async function read(): Promise<Font[]> {
  const [{ parse }, ...addresses] = await Promise.all([
    import('opentype.js'),
    import('@fontsource/inter/files/inter-latin-400-normal.woff?url'),
    import('@fontsource/inter/files/inter-latin-ext-400-normal.woff?url'),
  ]);
  return Promise.all(
    addresses.map(async ({ default: address }) => {
      const answer = await fetch(address);
      if (!answer.ok) throw new Error(`${address}: ${answer.status}`);
      return parse(await answer.arrayBuffer());
    }),
  );
}
