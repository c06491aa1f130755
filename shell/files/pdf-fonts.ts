/// Fonts for what the usual one of PDF files lacks: Greek, Cyrillic, Hebrew, Arabic. They are only fetched when a text
/// needs them.

import type { DrawList } from '../../formats/pdf/draw-list';
import { fontKinds } from '../../formats/pdf/fonts/embedded';
import { TrueType } from '../../formats/pdf/fonts/truetype';

const loaded = new Map<string, Promise<TrueType>>();

export async function fontsFor(lists: readonly DrawList[]): Promise<TrueType[]> {
  const needed = (bold: boolean) => lists.some(({ items }) => items.some((item) => item.t === 'text' && !!item.bold === bold && fontKinds(item.s).length > 0));
  const [plain, bold] = [needed(false), needed(true)];
  if (!plain && !bold) return [];
  const [{ default: regular }, { default: heavy }] = await Promise.all([import('dejavu-fonts-ttf/ttf/DejaVuSans.ttf?url'), import('dejavu-fonts-ttf/ttf/DejaVuSans-Bold.ttf?url')]);
  return Promise.all([...(plain ? [font(regular)] : []), ...(bold ? [font(heavy)] : [])]);
}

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
