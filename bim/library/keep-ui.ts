/// Keeping elements of a model as pieces of the library.

import type { HalvynContext } from '../core/state';
import type { DrawKit } from '../plan/draw/kit';
import { isLoose, itemOfElement } from './from-model';
import { keepItems } from './own-items';

/// Says how it went. Elements that look alike are one piece.
export async function keepSelected(app: HalvynContext, { writer, kb }: DrawKit): Promise<void> {
  const { ST, t } = app;
  const w = writer();
  const items = [...ST.viewer.selection].map((key) => key - kb).filter((id) => isLoose(w, id)).map((id) => itemOfElement(w, id));
  if (!items.length) return app.status(t('library.keep.why'), true);
  await keepItems(items);
  const names = new Set(items.map(({ item }) => item.name));
  app.status(t('library.kept', { n: names.size, name: items[0].item.name }), false, true);
}
