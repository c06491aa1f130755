/// The place where other rooms put what they offer into the Library panel.

import type { HalvynContext } from '../core/state';
import type { DrawKit } from '../plan/draw/kit';

/// Things to place that another room offers, under a heading of their own.
export interface OtherCards {
  id: string;
  title: string; // words
  cards: { name: string; element: HTMLElement }[];
}
export const otherCards: ((app: HalvynContext, kit: () => DrawKit) => OtherCards[] | Promise<OtherCards[]>)[] = [];
