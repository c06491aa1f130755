/// The place where other rooms say what they do with library items that are no things to place: types, families,
/// templates.

import type { HalvynContext } from '../core/state';
import type { DrawKit } from '../plan/draw/kit';
import type { LibraryItem } from '../write/library-item';

export interface ItemKind {
  fits(item: LibraryItem): boolean;
  label: string; // text key of its button
  take(app: HalvynContext, kit: () => DrawKit, item: LibraryItem): Promise<void> | void;
}
export const itemKinds: ItemKind[] = [];

/// Kinds that nobody could put anywhere.
export const isPlaceable = ({ kind }: Pick<LibraryItem, 'kind'>): boolean => !['type', 'kit', 'family', 'data', 'template', 'fence-type'].includes(kind);
