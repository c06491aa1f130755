/// Fonts for what the usual one of PDF files lacks: Greek, Cyrillic, Hebrew, Arabic, Thai, Chinese, Japanese, Korean.
/// Each is only fetched when a text needs it.

import type { DrawList } from '../../formats/pdf/draw-list';
import { fontKinds } from '../../formats/pdf/fonts/embedded';
import { TrueType } from '../../formats/pdf/fonts/truetype';

const loaded = new Map<string, Promise<TrueType>>();

export async function fontsFor(lists: readonly DrawList[]): Promise<TrueType[]> {
  const needed = new Set<string>();
  for (const { items } of lists) for (const item of items) if (item.t === 'text') for (const kind of fontKinds(item.s)) needed.add(kind === 'latin' || kind === 'rtl' ? (item.bold ? 'bold' : 'plain') : kind);
  const files = await Promise.all((Object.keys(FILES) as (keyof typeof FILES)[]).flatMap((kind) => (needed.has(kind) ? FILES[kind].map((file) => file()) : [])));
  return Promise.all(files.map(({ default: url }) => font(url)));
}

/// Scripts with thousands of signs have one weight.
const FILES = {
  plain: [() => import('dejavu-fonts-ttf/ttf/DejaVuSans.ttf?url')],
  bold: [() => import('dejavu-fonts-ttf/ttf/DejaVuSans-Bold.ttf?url')],
  thai: [() => import('@fontsource/noto-sans-thai/files/noto-sans-thai-thai-400-normal.woff?url')],
  cjk: [
    () => import('@fontsource/noto-sans-sc/files/noto-sans-sc-chinese-simplified-400-normal.woff?url'), // with the Japanese kana
    () => import('@fontsource/noto-sans-kr/files/noto-sans-kr-korean-400-normal.woff?url'),
  ],
};

function font(url: string): Promise<TrueType> {
  let ready = loaded.get(url);
  if (!ready) {
    ready = fetch(url).then(async (answer) => {
      if (!answer.ok) throw new Error(`A font could not be read (${answer.status})`);
      return new TrueType(new Uint8Array(await answer.arrayBuffer()));
    });
    ready.catch(() => loaded.delete(url)); // the next print tries again
    loaded.set(url, ready);
  }
  return ready;
}
