/// Annotations only: a view whose model is faded or hidden, so that work on its annotations never touches a wall.
/// The switch is kept for each view while the page is open; nothing of it is saved.

import type { PlanScene } from './scene';

/// The one light grey in which the model is drawn when it is faded, as a style token.
export const FADE_GREY = '--faint';

export const ANNO_MODES = ['off', 'fade', 'hide'] as const;
export type AnnoMode = (typeof ANNO_MODES)[number];

/// Which annotations stay, each with the families that it keeps.
export const ANNO_KINDS = { all: ['marks', 'text', 'dims'], notes: ['marks', 'text'], dims: ['dims'] } as const;
export type AnnoKind = keyof typeof ANNO_KINDS;

export interface AnnoState {
  mode: AnnoMode;
  kind: AnnoKind;
  leftOut: boolean; // those that the view's own settings leave out show too, for this check
}

export const OFF: AnnoState = { mode: 'off', kind: 'all', leftOut: false };

const states = new Map<string, AnnoState>();

export const annoState = (key: string | null | undefined): AnnoState => (key && !whole && states.get(key)) || OFF;

let whole = false; // while something is drawn as if the switch were off

/// Makes what goes onto paper: all of the view, whatever is faded or hidden on the screen.
export function inWhole<T>(make: () => T): T {
  const before = whole;
  whole = true;
  try {
    return make();
  } finally {
    whole = before;
  }
}

export function setAnnoState(key: string | null | undefined, { mode, kind, leftOut }: { mode?: string; kind?: string; leftOut?: unknown }): AnnoState {
  if (!key) return OFF;
  const next = { ...annoState(key) };
  if (typeof leftOut === 'boolean') next.leftOut = leftOut;
  next.mode = ANNO_MODES.find((each) => each === mode) ?? next.mode;
  if (kind !== undefined && Object.hasOwn(ANNO_KINDS, kind)) next.kind = kind as AnnoKind;
  if (next.mode === 'off') {
    states.delete(key);
    return OFF;
  }
  states.set(key, next);
  return next;
}

/// Whether a view shows a family of annotations.
export const keeps = ({ mode, kind }: AnnoState, family: 'marks' | 'text' | 'dims'): boolean => mode === 'off' || (ANNO_KINDS[kind] as readonly string[]).includes(family);

/// What of a scene can be picked: all of it, or its annotations.
export function pickScene(scene: PlanScene): PlanScene {
  if (!scene.annoOnly) return scene;
  return {
    ...scene,
    walls: [], wallEdges: [], through: [], cut: [], below: [], above: [], drafting: [],
    symbols: scene.symbols.filter(({ mark, callout }) => mark || callout),
    dims: scene.dims.filter(({ anno }) => anno),
    rooms: scene.rooms.filter(({ key, poly, tag }) => key !== undefined && (tag || !poly.length)),
  };
}
