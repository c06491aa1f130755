/// All that draws on views, loaded when somebody first draws or opens a model with something drawn in it.

import { dispose, type Dispose } from '../../base/dispose';
import type { HalvynContext } from '../core/state';
import { PASTED } from '../edit/clipboard/paste-op';
import { SPEC_MOVERS, type MovedKind } from '../edit/transform/kinds';
import { lineKinds } from '../edit/lines/line-elements';
import { ofStorey } from '../model/following';
import type { DrawKit } from '../plan/draw/kit';
import { drawnSection } from '../plan/tools/section-ui';
import { wallHolders } from '../walls/dimensions';
import { DIMENSION_KINDS, type DimensionKind } from '../walls/tools/dimension-units';
import { addViewContent } from '../views/records/content';
import { drawnHere } from './drafting/here-ui';
import { addDraftingIn, DRAFT_PSET, orderDrafting, readDrafting, removeDraftingInViews, specOf } from './drafting/items';
import { draftedLines } from './drafting/line-kind';
import { explodePiece } from './drafting/pieces';
import { drawnPicture } from './drafting/picture-ui';
import { draftingSettings, draftingTools } from './drafting/tools-ui';
import { guideTool } from './guides/guide-tool-ui';
import { moveDrawnIn, showInView } from './move-drawn';
import { markSection } from './marks/mark-rows-ui';
import { markTools } from './marks/mark-tools-ui';
import { ANNO_SECTIONS, editNote } from './notes/anno-rows-ui';
import { notesHere } from './notes/context-ui';
import './notes/lost-elements';
import { noteTools } from './notes/note-tools-ui';
import { wallNoteTools } from './notes/wall-tools-ui';
import { ANNO_PSET, readPlanAnnos, removePlanAnnosInViews, retieAnnos, rewriteIn, saveInto } from './notes/plan-annos';
import { annotationsOnly } from './only/anno-only-ui';
import { drawnSection as draftingSection } from './properties-ui';
import { syncPlanSymbols } from './symbols/plan-symbols';
import { symbolMover, symbolTools } from './symbols/symbol-tool-ui';
import { draftingDialogs, type DraftingDialogs } from './views/views-ui';

/**
 * The drawing tools are created here around one shared lookup of drawn things and one of notes,
 * and are handed to the model's UI as extensions. The same function enters movers, followers and
 * holders into lists that other modules own, so that edits made elsewhere also reach what is
 * drawn. What it returns acts on the current selection through the kit's commits and the dialogs.
 * Disposing finds the entries in those lists by identity, so each must be the very object that was
 * added.
 */
export interface AnnotationRoom {
  dialogs: DraftingDialogs;
  only(): void; // switches the view shown to annotations only, and back
  order(to: 'front' | 'back'): void;
  explode(): void;
  copyTo(): void; // what is picked, into a drafting view
  dispose: Dispose;
}

/**
 * Annotations with an issue are neither reported nor rewritten. `follow` clears the units that a
 * dimension carries itself and leaves the rest of it as it was.
 */
const annoDimensions: DimensionKind = {
  read: (w) => readPlanAnnos(w).flatMap((anno) => (anno.issue || !['dim', 'chain', 'spot'].includes(anno.kind) ? [] : [anno])),
  follow(w) {
    for (const anno of readPlanAnnos(w)) if (!anno.issue && anno.units) rewriteIn(w, anno, { ...anno, units: undefined });
  },
};

/// `asked` names the view whose scene is being built.
export function annotationRoom(app: HalvynContext, kit: () => DrawKit, asked: () => string, open: (id: string) => boolean): AnnotationRoom {
  const here = drawnHere(kit);
  // The model's UI must exist before the room is made; nothing here waits for it.
  const { extend } = app.ST.modelUi!;
  const notes = notesHere(app, kit);
  extend(drawnPicture(app, kit, here, notes, asked));
  extend(draftingTools(app, kit, here, draftingSettings()));
  extend(noteTools(app, kit, notes, { leader: false, axis: 'aligned' }));
  // Both options start switched on. The tool's option fields and its chain builder use this one
  // object, so the settings last as long as the room.
  extend(wallNoteTools(app, kit, notes, { openings: true, overall: true }));
  const marks = markTools(app, kit, here, notes);
  extend(marks);
  ANNO_SECTIONS.mark = markSection(marks);
  const symbols = symbolTools(app, kit, asked);
  symbols.extensions.forEach(extend);
  extend(guideTool(app, kit));
  const only = annotationsOnly(app, kit, asked);
  extend(only.extension); // last, so that it sees all of the scene

  // `on` gives the transform for a storey, and drawn things without a storey take that of 0. Its
  // short names are mapped to those that `moveDrawnIn` expects.
  const move: MovedKind['move'] = (w, ids, { on }) =>
    void moveDrawnIn(w, ({ id }) => ids.has(id), (storey) => {
      const { pt, ang: angle, k: size, flip } = on(storey ?? 0);
      return { pt, angle, size, flip };
    });
  // Drafting items and notes differ here only in their property set, so both use the same move.
  const movers = [DRAFT_PSET, ANNO_PSET].map((pset): MovedKind => ({ kind: 'drafting', className: 'IFCANNOTATION', pset, move }));
  // Added to the same array, so that disposing takes it out along with the others.
  movers.push(symbolMover);
  SPEC_MOVERS.push(...movers);
  ofStorey.push(syncPlanSymbols);
  wallHolders.push(retieAnnos);
  PASTED.push(showInView);
  // Kept in a constant because removal needs the same object; the view's key is read later,
  // through the function.
  const lines = draftedLines(() => kit().annoKey);
  lineKinds.push(lines);

  DIMENSION_KINDS.push(annoDimensions);

  const dialogs = draftingDialogs(app, kit, here, open);
  // Both drafting items and notes count for copying into a view; other selected keys fall out.
  const drawn = () => kit().selectedKeys().flatMap((key) => here.item(key)?.guid ?? here.anno(key)?.guid ?? []);
  // Only the select tool opens the editor, and only for annotations of kind 'text'. The handler
  // has a name because `removeEventListener` needs the same function again.
  const onNote = (event: MouseEvent) => {
    const { S, pv } = kit();
    const key = S.tool === 'select' ? pv.hit(event.clientX, event.clientY) : null;
    const anno = typeof key === 'number' ? here.anno(key) : undefined;
    if (anno?.kind === 'text') editNote(kit(), anno);
  };
  kit().pv.element.addEventListener('dblclick', onNote);
  // Unlike `drawn`, this leaves notes out: ordering and exploding are for drafting items alone.
  const guids = () => kit().selectedKeys().flatMap((key) => here.item(key)?.guid ?? []);
  // The selected keys are read before the commit runs, so the same things can be selected again
  // after it.
  const change = (operation: Parameters<DrawKit['commit']>[0]) => kit().commit(operation, { label: app.t('model.dr.item'), verb: app.t('model.verb.changed'), select: kit().selectedKeys() });
  return {
    dialogs,
    only: only.toggle,
    order: (to) => void change(orderDrafting(guids(), to)),
    explode: () => void change(explodePiece(guids())),
    copyTo: () => dialogs.copy(drawn()),
    dispose: dispose(
      () => kit().pv.element.removeEventListener('dblclick', onNote),
      () => void DIMENSION_KINDS.splice(DIMENSION_KINDS.indexOf(annoDimensions), 1),
      () => movers.forEach((mover) => SPEC_MOVERS.splice(SPEC_MOVERS.indexOf(mover), 1)),
      () => void ofStorey.splice(ofStorey.indexOf(syncPlanSymbols), 1),
      () => void wallHolders.splice(wallHolders.indexOf(retieAnnos), 1),
      symbols.dispose,
      drawnSection(app, kit, 'plan-symbols', symbols.section),
      () => void PASTED.splice(PASTED.indexOf(showInView), 1),
      () => void lineKinds.splice(lineKinds.indexOf(lines), 1),
      app.properties.section({ id: 'drafting', order: 10, content: (picked) => draftingSection(app, kit(), here, notes, picked) }),
      addViewContent({
        // Both lists are complete before the first write, so fresh copies are not picked up and
        // copied again.
        copy(w, from, to) {
          const items = readDrafting(w).filter(({ view }) => view === from);
          const annos = readPlanAnnos(w).flatMap((anno) => (anno.issue || anno.view !== from ? [] : [anno]));
          // An item without a storey gets an empty level.
          for (const item of items) addDraftingIn(w, { ...specOf(item), view: to, level: (item.storey === null ? null : w.guidOf(item.storey)) ?? '' });
          // The guid is taken off, so the copy does not go in under that of its original.
          for (const { guid: _, ...anno } of annos) saveInto(w, { ...anno, view: to });
          return items.length + annos.length;
        },
        // Both removals run, and their results are added up.
        remove: (w, keys) => removeDraftingInViews(w, keys) + removePlanAnnosInViews(w, keys),
      }),
    ),
  };
}
