/// The context of each storey's notes and dimensions in the plan, kept until the model is read again, and how the project
/// writes them.

import { officeTextHeight } from '../../core/office/store';
import type { HalvynContext } from '../../core/state';
import type { DrawKit } from '../../plan/draw/kit';
import type { PlanScene } from '../../plan/scene/scene';
import { DIMENSION_HEIGHT, figureSize } from '../../walls/dimension-text';
import { readTagStyles, type TagStyles } from '../marks/tag-styles';
import type { AnnoLook } from './layout';
import { NOTHING, planContext, type PlanContext } from './plan-context';

const HEIGHTS = { note: 2.5, dimension: DIMENSION_HEIGHT, tag: 2 }; // mm on paper

export interface NotesHere {
  context(storey?: number | null): PlanContext; // of the plan shown when left out
  look(scene?: Pick<PlanScene, 'scale' | 'turn' | 'draftingView'>): AnnoLook;
  readonly styles: TagStyles;
}

export function notesHere(app: HalvynContext, kit: () => DrawKit): NotesHere {
  let known: { file: unknown; version: number; data: DrawKit['S']['data']; storeys: Map<number, PlanContext>; styles: TagStyles; heights: AnnoLook['heights'] } | null = null;
  const height = (kind: 'note' | 'dimension' | 'tag') => officeTextHeight(app.cur(), kind) ?? HEIGHTS[kind];
  const heights = () => ({ note: height('note'), dimension: height('dimension'), tag: height('tag') });
  const now = () => {
    const w = kit().writer();
    const { data } = kit().S;
    if (known?.file !== w.file || known.version !== w.file.version || known.data !== data) {
      known = { file: w.file, version: w.file.version, data, storeys: new Map(), styles: readTagStyles(w), heights: heights() };
    }
    return { w, known };
  };
  return {
    context(storey = kit().pv.scene.draftingView ? null : (kit().level?.id ?? null)) {
      if (storey === null || !app.cur()) return NOTHING;
      const { w, known: { storeys, data } } = now();
      let found = storeys.get(storey);
      if (!found) storeys.set(storey, (found = planContext(w, storey, data ?? undefined)));
      return found;
    },
    look(scene) {
      const { known: own } = now();
      // the office can change its heights without touching the model: a new scene asks again
      if (scene) own.heights = heights();
      const { scale, turn, draftingView } = scene ?? kit().pv.scene;
      const { dimension } = own.heights;
      return { scale, turn, figures: draftingView ? dimension * scale : figureSize(dimension, scale), heights: own.heights, styles: own.styles, units: kit().units };
    },
    get styles() {
      return now().known.styles;
    },
  };
}
