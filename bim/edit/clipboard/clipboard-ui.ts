/// Copying, cutting and pasting in the active model. Copied elements stay in the page's memory, with how they look, so
/// that they can be pasted after they are gone; the clip in the page's store says which they are.

import type { Point } from '../../../base/plane';
import { classLabel } from '../../core/class-names';
import type { HalvynContext } from '../../core/state';
import { ownSet } from '../../write/own-sets';
import { apply, type Matrix } from '../../ifc/geometry/math';
import type { DrawKit } from '../../plan/draw/kit';
import type { Placement } from '../../write/placer';
import type { Ghost } from '../modify/ghosts';
import type { PlanEdges } from '../modify/ghosts-3d-ui';
import { looksOf } from '../modify/looks-ui';
import { takeCopy, type Taken } from '../transform/copies';
import { byKind } from '../transform/kinds';
import { pasteMove } from '../../model/moving/motions';
import { outermost } from '../transform/transform-ops';
import { CLIP_KEY, elementClip, elementsClip, libKey, pickStorey, placementClip, readClip, writeClip, type Clip, type ElementsClip, type ItemMeta, type PlacementClip } from './clips';
import { copyText } from './copy-text-ui';
import { factsOf } from './element-facts';
import { elementCsv, elementText } from './element-text';
import { followLines } from './kept-lines';
import type { LibraryItem } from '../../write/library-item';
import { pasteItem, pasteLike, pasteTaken, type PasteAt } from './paste-op';

/// A clip with what the page still knows of it.
export interface Copied {
  /**
   * For a library item, this record alone can be enough to paste from; elements need `now` as
   * well.
   */
  clip: Clip;
  /**
   * Null for a library item, for an element copied as text, and for a clip that this page read
   * from the store but didn't copy itself.
   */
  taken: Taken | null;
  now?: () => Taken; // the same, after steps were done again
  /**
   * Goes up only when a paste of elements went through. At 0, a cut still has its first paste
   * before it.
   */
  pasted: number;
  anchor: Point; // that hangs at the pointer, in the plan that it was copied from
  ghosts: Ghost[]; // in the same plan
  edges: PlanEdges[];
}

export interface PasteSpot {
  storey: number;
  p: Point; // of its plan
  turn: number; // degrees
}

export type PasteHow = 'done' | 'inplace' | 'beside';

export interface Clipboard {
  copy(cut: boolean): void;
  copyText(table: boolean): void;
  /// What Paste would paste.
  now(): Copied | null;
  /// The selection, to be placed once more; the clipboard stays as it is.
  duplicate(): Copied | null;
  /**
   * True only when the model was changed. Otherwise false, and the clipboard is as ready for
   * another try as before.
   */
  commitPaste(copied: Copied, spot: PasteSpot | null, how: PasteHow): boolean;
  /**
   * An empty string means that nothing stands in the way; anything else is a sentence to show.
   */
  whyNotPaste(): string;
  whyNotCopy(): string;
}

/// Library items that were placed in this page, by their keys, so that they can be placed again.
export const libItems = new Map<string, { item: LibraryItem; meta: ItemMeta }>();

export function rememberItem({ item, meta }: { item?: LibraryItem | null; meta?: Partial<ItemMeta> | null }): void {
  if (!item) return;
  const { uuid, version } = item;
  const variant = meta?.variant ?? null;
  // The key is made from the same four parts as that of a placement in the model, so that `take`
  // can look up the item from the placement alone. Missing parts become '' or 0 here.
  const key = libKey({ uuid: uuid ?? '', version: version ?? 0, variant: variant?.id ?? '', sha256: meta?.sha256 ?? '' });
  const library = meta?.library || (uuid ? 'bestwyn' : 'file');
  libItems.set(key, { item, meta: { library, sha256: meta?.sha256 ?? '', sourceFile: meta?.sourceFile ?? '', ...(variant && { variant }) } });
}

/// What is drawn on views is copied like elements; it goes by these sets.
const DRAWN = ['Orvane_Drafting', 'Orvane_PlanAnnotation'];

/**
 * The clipboard lives in three variables of this closure. `kit` is a function and is called anew
 * in each step, since the writer and the view may have changed between a copy and its paste.
 */
export function createClipboard(app: HalvynContext, kit: () => DrawKit, store: Storage | null): Clipboard {
  const { t } = app;
  // The copy made last in this page. It alone holds copied elements; the store has no more than
  // their record.
  let last: Copied | null = null;
  // The clip read last with the raw text that it came from, so that the text is parsed again only
  // when it differs.
  let stored: { text: string | null; clip: Clip | null } | null = null;
  // The last answer of `clipSource`, kept with its key. A null source is an answer too and is not
  // looked up again.
  let found: { key: string; source: Placement | null } | null = null;

  // Selected keys are those of the page; less `kb` they are ids in the model's file. What has no
  // guid is dropped, because clips and pastes name things by it.
  const picked = () => {
    const { selectedKeys, writer, kb } = kit();
    const w = writer();
    return outermost(w, selectedKeys().map((key) => key - kb)).filter((id) => w.guidOf(id) !== null);
  };
  const copyable = () => {
    const w = kit().writer();
    // a site has one ground, and pads go with their walls
    const onSite = (id: number) => w.file.type(w.containerOf(id) ?? 0) === 'IFCSITE' && byKind(w, [id]).kinds.every(({ kind }) => kind.kind !== 'laid');
    // Something on no storey still passes if it stands directly on the site and is of no laid
    // kind.
    const ids = picked().filter((id) => w.storeyOfId(id) !== null || onSite(id));
    // Rooms are not counted here, so a selection of nothing but rooms gives an empty list. They
    // are added behind the elements, which keeps the first id an element; `take` gets storey and
    // anchor from that one.
    const elements = ids.filter((id) => w.read.is(id, 'IFCELEMENT') || DRAWN.some((set) => w.file.type(id) === 'IFCANNOTATION' && ownSet(w, id, set)));
    // rooms go with the walls round them
    return elements.length ? [...elements, ...ids.filter((id) => w.file.type(id) === 'IFCSPACE')] : [];
  };

  /// In whose plan the places of things on the site are told.
  const storeyShown = () => kit().S.level || (kit().S.data?.levels[0]?.id ?? null);

  // Entries 12 and 13 of the matrix are the x and y of its translation, here of the element as
  // seen from the storey. Without a placement on either side the answer is the origin.
  const placeOf = (id: number, storey: number): Point => {
    const w = kit().writer();
    const [own, ground] = [w.read.r(id, 'ObjectPlacement'), w.read.r(storey, 'ObjectPlacement')];
    return own === undefined || ground === undefined ? [0, 0] : (w.relMatrix(ground, own).slice(12, 14) as Point);
  };
  // Needs an open model. With a null storey the name is '' and the elevation undefined, which the
  // clip keeps as null.
  const context = (storey: number | null) => {
    const entry = app.cur()!;
    const level = kit().S.data?.levels.find(({ id }) => id === storey);
    return { model: entry.tag, file: entry.name, storeyName: level?.name ?? '', storeyElevation: level?.elevation };
  };
  const described = (id: number) => {
    const { writer, kb } = kit();
    return { id, name: app.nameOf(kb + id), cls: app.cur()!.ifc.className(id), guid: writer().guidOf(id) };
  };

  // Makes a copy without touching `last` or the store, so that `duplicate` can use it too. Null
  // means that nothing selected can be copied, or that no storey can be found to tell places by.
  const take = (cut: boolean): Copied | null => {
    const ids = copyable();
    if (!ids.length) return null;
    const w = kit().writer();
    // Things on the site have no storey of their own; they are told in the plan of the storey
    // shown, or of the first one.
    const storey = w.storeyOfId(ids[0]) ?? storeyShown();
    if (storey === null) return null;
    // The box is for the clip and the anchor; the rest of the looks goes into the copy as it is.
    const { box: flat, ...look } = looksOf(app, kit(), ids, storey);
    const box = flat && { ...flat, z0: 0, z1: 0 };
    const anchor = anchorOf(placeOf(ids[0], storey), box);
    // This has to happen while the elements still stand, as a cut deletes them after `take`
    // returns.
    const taken = takeCopy(w, ids);
    // a library item that goes on alone keeps what the library says of it
    const placed = !cut && ids.length === 1 ? w.placements().find(({ id }) => id === ids[0]) : undefined;
    // A placed item is described by its placement and keeps no taken elements. If `libItems`
    // doesn't know it, the clip has no item, and it can be pasted only while its source stands. A
    // cut never comes this way, for its source is about to go.
    if (placed) {
      const kept = libItems.get(libKey(placed));
      return { clip: placementClip(placed, { ...context(storey), box, ...kept }), taken: null, pasted: 0, anchor, ...look };
    }
    const [x, y] = anchor;
    return { clip: elementsClip(ids.map(described), { ...context(storey), storey, x, y, box, cut }), taken, now: followLines(taken, { now: (id) => app.cur()!.editor.now(id) }), pasted: 0, anchor, ...look };
  };

  /// What a copied library item was copied from, as long as it stands there.
  const clipSource = ({ clip }: Copied): Placement | null => {
    const entry = app.cur();
    if (!entry || clip.kind !== 'placement' || clip.model !== entry.tag) return null;
    const w = kit().writer();
    // The search through the placements is reused until there is another clip or the file has
    // another version.
    const key = `${clip.copiedAt} ${w.file.version}`;
    if (found?.key !== key) {
      const id = entry.editor.now(clip.id);
      // another item may stand there meanwhile
      found = { key, source: w.placements().find((each) => each.id === id && libKey(each) === clip.key) ?? null };
    }
    return found.source;
  };
  // The first reason that applies, or '' when pasting can go on. The order matters: an element
  // copied as text is told so before its model is compared, and the model is compared before the
  // copy is called gone.
  const why = (copied: Copied | null): string => {
    const entry = app.cur();
    if (!entry) return t('app.why.nomodel');
    if (!copied) return t('edit.why.noclip');
    const { clip, taken } = copied;
    if (clip.kind === 'element') return t('edit.why.onlytext');
    // a view of drawings only takes nothing of the model
    if (kit().viewRange.drafting && (clip.kind !== 'elements' || clip.cls !== 'IfcAnnotation')) return t('plan.why.drafting');
    // With its item in the clip, a library item can go into any model. Without it, the placement
    // that it was copied from must still be there.
    if (clip.kind === 'placement') return clip.item || clipSource(copied) ? '' : t('edit.why.gone');
    // Elements go back only into the model with the tag that they were copied from.
    if (clip.model !== entry.tag) return t('edit.why.othermodel', { file: clip.file });
    return taken ? '' : t('edit.why.gone');
  };
  const now = (): Copied | null => {
    // The store is asked each time, so a clip that something else wrote there since is noticed.
    const text = store?.getItem(CLIP_KEY) ?? null;
    if (stored?.text !== text || !stored) stored = { text, clip: readClip(store) };
    // Without a store, or when the clip could not be written, the copy in memory still counts.
    const clip = stored.clip ?? last?.clip ?? null;
    if (!clip) return null;
    // The time of copying tells whether the stored clip is the one in memory. If so, the copy is
    // given whole, even if its item didn't fit into the store. If not, there is only the record: a
    // library item may still be pasted from it, elements can't.
    return last?.clip.copiedAt === clip.copiedAt ? last : { clip, taken: null, pasted: 0, anchor: [0, 0], ghosts: [], edges: [] };
  };

  // An open plan decides by its own storey. Elsewhere the clip's storey is matched with those of
  // the model, and ids count only if the model is the same.
  const storeyFor = (clip: ElementsClip | PlacementClip): number | null => {
    const { S } = kit();
    if (S.on && S.level) return S.level;
    const storeys = (S.data?.levels ?? []).map(({ id, name, elevation }) => ({ id, name, elevation }));
    return pickStorey(clip, storeys, clip.model === app.cur()!.tag)?.id ?? null;
  };
  const reselect = (ids: readonly number[]) => {
    const { S, kb } = kit();
    S.reselect = () => ids.map((id) => kb + id);
  };

  const pasteElementsAt = (copied: Copied, clip: ElementsClip, spot: PasteSpot | null, how: PasteHow): boolean => {
    const { commit, writer } = kit();
    const storey = spot?.storey ?? storeyFor(clip);
    const guid = storey === null ? null : writer().guidOf(storey);
    if (!copied.now || !guid) return (app.status(t('edit.why.gone'), true), false);
    // The move leads from the clip's anchor to the spot. Without a spot there is none, and only
    // the storey is given.
    const motion = spot ? pasteMove([clip.x, clip.y], spot.p, spot.turn) : undefined;
    const label = clip.count > 1 ? t('edit.many', { n: clip.count }) : `${classLabel(clip.cls)} ${clip.name}`.trim();
    // A cut keeps its numbers in the first paste only. After that the numbers are in use again,
    // and further copies must not repeat them.
    const result = commit(pasteTaken(copied.now!, { storey: guid, motion, keepNumbers: clip.cut && !copied.pasted, view: kit().S.on ? kit().annoKey : undefined }), { label, verb: t('edit.verb.pasted') });
    if (!result) return false;
    // Counted after the commit, so that a paste that failed doesn't use up the kept numbers of a
    // cut.
    copied.pasted += 1;
    reselect(result.ids);
    app.status(t(`edit.paste.${how}`, { n: result.ids.length }), false, true);
    return true;
  };
  const pastePlacement = (copied: Copied, clip: PlacementClip, spot: PasteSpot | null): boolean => {
    const { commit, storeyMatrix, writer } = kit();
    const storey = spot?.storey ?? storeyFor(clip);
    const matrix = storey === null ? null : storeyMatrix(storey);
    const guid = storey === null ? null : writer().guidOf(storey);
    if (!guid || !matrix) return (app.status(t('edit.why.gone'), true), false);
    // A spot is told in the plan and has to be brought into the model's coordinates; the clip's
    // own x, y and rot are used as they are.
    const at: PasteAt = { storey: guid, ...(spot ? inModel(matrix, spot, clip.rot) : { x: clip.x, y: clip.y, rot: clip.rot }) };
    const from = clipSource(copied);
    // A source that still stands goes before the item in the clip.
    const operation = from ? pasteLike(from, at, clip) : clip.item ? pasteItem(clip.item, at, clip) : null;
    if (!operation) return (app.status(why(copied), true), false);
    const result = commit(operation, { label: clip.name, verb: t('edit.verb.pasted') });
    if (!result) return false;
    // The item came from the clip, so this page may not know it yet. Remembered, the new placement
    // can itself be copied with its item.
    if (!from) rememberItem(clip);
    reselect(result.ids);
    app.status(t('edit.pasted.item', { name: clip.name, no: result.itemNumber }), false, true);
    return true;
  };

  const facts = () => {
    const entry = app.cur();
    return entry ? picked().map((id) => factsOf(entry, id)) : [];
  };

  return {
    now,
    whyNotPaste: () => why(now()),
    whyNotCopy: () => (!app.cur() ? t('app.why.nomodel') : kit().selectedKeys().length ? '' : t('app.why.noselection')),
    duplicate: () => take(false),
    copy(cut) {
      // text that is marked in the page goes before elements
      const marked = cut ? '' : (getSelection()?.toString() ?? '');
      if (marked) return void copyText(marked).then((done) => done && app.status(t('clip.text.done'), false, true));
      const copied = take(cut);
      if (!copied) {
        // Nothing here can be pasted as an element. A plain copy still keeps the first one as
        // text; a cut, or an empty selection, ends with the reason.
        const [id] = picked();
        if (cut || id === undefined) return app.status(t('edit.why.nocopy'), true);
        // This replaces an earlier copy, so that Paste says that only text was copied instead of
        // pasting something older.
        last = { clip: elementClip(described(id), context(null)), taken: null, pasted: 0, anchor: [0, 0], ghosts: [], edges: [] };
        writeClip(store, last.clip);
        return void copyText(elementText(factsOf(app.cur()!, id))).then((done) => done && app.status(t('clip.text.done'), false, true));
      }
      // The clip is kept only after the elements are gone. If the deletion didn't go through, the
      // clipboard still holds what it held before.
      if (cut && !removed(copied)) return;
      last = copied;
      writeClip(store, copied.clip);
      // A library item has no taken elements and counts as one.
      const n = copied.taken?.ids.length ?? 1;
      app.status(t(cut ? 'edit.cut.done' : 'edit.copy.done', { n }), false, true);
    },
    copyText(table) {
      const text = facts().map(table ? elementCsv : elementText).join('\n');
      void copyText(text).then((done) => done && app.status(t('clip.text.done'), false, true));
    },
    commitPaste(copied, spot, how) {
      const { clip } = copied;
      // Asked again at the moment of pasting, as the model or the view may have changed since the
      // copy was picked up.
      const reason = why(copied);
      if (reason || clip.kind === 'element') return (app.status(reason, true), false);
      return clip.kind === 'elements' ? pasteElementsAt(copied, clip, spot, how) : pastePlacement(copied, clip, spot);
    },
  };

  // Deletes through the editor's own command, which works on the selection, and then looks for the
  // first element by its guid. `taken` is there because a cut never makes a placement clip.
  function removed({ taken }: Copied): boolean {
    const w = kit().writer();
    const [first] = taken!.ids;
    const guid = w.guidOf(first) ?? '';
    app.select(taken!.ids.map((id) => kit().kb + id));
    app.ST.modelUi!.edit('delete');
    return kit().writer().productByGuid(guid) === null;
  }
}

/// The point by which copies hang at the pointer: where the first element is placed, unless its origin lies elsewhere,
/// as in files that place everything at the site's.
function anchorOf([x, y]: Point, box: { x0: number; y0: number; x1: number; y1: number } | null): Point {
  // One unit of slack on each side keeps an origin on the edge. With a box from 4000, 2000 to
  // 5000, 2600, an origin at 4000, 2000 stays, while one at 0, 0 gives the middle, 4500, 2300.
  if (!box || (x >= box.x0 - 1 && x <= box.x1 + 1 && y >= box.y0 - 1 && y <= box.y1 + 1)) return [x, y];
  return [(box.x0 + box.x1) / 2, (box.y0 + box.y1) / 2];
}

function inModel(matrix: Matrix, { p, turn }: PasteSpot, rot: number): { x: number; y: number; rot: number } {
  // The point is taken at height 0 of the storey. The turn adds to the item's own: 90 and a turn
  // of 90 give 180.
  const [x, y] = apply(matrix, p[0], p[1], 0);
  return { x, y, rot: rot + turn };
}
