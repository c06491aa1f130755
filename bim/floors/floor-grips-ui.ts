/// Reshaping a picked floor by its outline: corners and edges are dragged, by a typed distance if need be, and
/// Delete takes the chosen corner away.

import { distance, type Point } from '../../base/plane';
import type { DrawExtension, DrawKit } from '../plan/draw/kit';
import { createTypedBox, type TypedBox } from '../plan/draw/typed-box';
import type { SnapResult } from '../plan/snap/snap';
import type { Operation } from '../write/operation';
import { dragGrip, gripsOf, removeCorner, type Grip } from './outline-builder';

/**
 * Reshapes the single selected element by grips on its corners and longer edges, for whatever
 * element the find callback has an outline. A press on a grip starts a drag, moves and typed
 * digits adjust it, and the release writes the result as one operation. Until then the element is
 * untouched, and the preview is worked out from its starting points. A press that hardly moves
 * chooses a corner instead, which Delete then removes.
 */
const LONG = 38; // px, of an edge that has a grip of its own
const REACH = 9; // px

/**
 * The problem check is asked before reshape is called, and a text key from it stops the commit.
 */
export interface Outlined {
  id: number;
  guid: string;
  points: Point[];
  label: string;
  reshape: (points: Point[]) => Operation;
  problem: (points: Point[]) => string | null; // text key
}

/// `find` gives the outline of a picked element, or nothing for one that has none.
export function outlineGrips(kit: () => DrawKit, find: (id: number) => Outlined | null): DrawExtension {
  // While typed is null the pointer sets the distance; a number takes its place.
  let drag: { of: Outlined; grip: Grip; to: Point; snap: SnapResult | null; typed: number | null } | null = null;
  let corner: { guid: string; index: number } | null = null; // chosen by a click
  let hot: Grip | null = null;
  let box: TypedBox | null = null;
  const typedBox = () =>
    (box ??= createTypedBox({
      view: kit().pv,
      label: kit().t('plan.typed.length'),
      angleLabel: '',
      changed() {
        if (drag && box?.typing) drag.typed = box.length;
        kit().redrawOverlay();
      },
      accept: (typed) => typed?.kind === 'len',
    }));

  const picked = (): Outlined | null => {
    const { S, selectedKeys, kb } = kit();
    const keys = S.tool === 'select' ? selectedKeys() : [];
    // Grips appear for exactly one selected element. The subtraction of kb is undone in write,
    // which adds it back to keep the element selected.
    return keys.length === 1 ? find(keys[0] - kb) : null;
  };
  // The least edge length is in pixels, so zooming in gives more edges a grip.
  const grips = (of: Outlined) => gripsOf(of.points, kit().pv.pxToMm(LONG));
  const gripAt = (of: Outlined, p: Point) => grips(of).find(({ at }) => distance(at, p) <= kit().pv.pxToMm(REACH)) ?? null;
  // Needs a running drag, so it must be called before drag is set to null.
  const outline = () => dragGrip(drag!.of.points, drag!.grip, drag!.to, drag!.typed ?? undefined);

  const write = (of: Outlined, points: Point[], verb: string, label = of.label): void => {
    const { commit, status, t, kb } = kit();
    const problem = of.problem(points);
    if (problem) status(t(problem), true);
    else commit(of.reshape(points), { label, verb: t(verb), select: [kb + of.id] });
  };

  // the plan hands keys to the tool in hand only, and here none is
  addEventListener(
    'keydown',
    (event) => {
      if ((event.key !== 'Delete' && event.key !== 'Backspace') || event.ctrlKey || event.metaKey || event.altKey || drag || !corner || !kit().S.on) return;
      // Delete keeps its usual meaning in text fields and while a dialog is open.
      if (document.querySelector('dialog[open]') || (event.target as Element).closest?.('input, textarea, select, [contenteditable]')) return;
      const of = picked();
      if (of?.guid !== corner.guid) return;
      event.preventDefault();
      // This listener runs in the capture phase, so stopping the event here keeps later handlers
      // from acting on the same key press.
      event.stopImmediatePropagation();
      const points = removeCorner(of.points, corner.index);
      // Forgotten before writing, because the index would point at a different corner once one is
      // removed.
      corner = null;
      if (points) write(of, points, 'model.verb.deleted', kit().t('floor.corner'));
      else kit().status(kit().t('model.err.fl.corners'), true);
    },
    true,
  );

  return {
    tools: [],
    down(p) {
      const of = picked();
      const grip = of && gripAt(of, p);
      // The target starts at the grip itself, so a press without movement has no distance to
      // apply.
      drag = grip ? { of: of!, grip, to: grip.at, snap: null, typed: null } : null;
      return !!drag;
    },
    move(p, event) {
      if (drag) {
        drag.snap = kit().snapFrom(p, event, drag.grip.at);
        drag.to = drag.snap.p;
        return;
      }
      const of = picked();
      const grip = of && gripAt(of, p);
      // Grips are built anew at each call, so they are compared by index and kind. Both are
      // needed, as a corner and an edge can share an index.
      if (grip?.index !== hot?.index || grip?.kind !== hot?.kind) kit().redrawOverlay();
      hot = grip;
    },
    typed(character) {
      if (!drag) return false;
      typedBox().start(character);
      return true;
    },
    up(_, __, { moved, cancel }) {
      const { of, grip, typed } = drag!;
      const points = outline();
      drag = null;
      box?.hide();
      if (cancel) return;
      // A typed distance counts even if the pointer has barely moved. Otherwise a movement of 4 or
      // less is a click, which chooses a corner or, on an edge, drops the earlier choice.
      if (moved > 4 || typed !== null) return write(of, points, 'model.verb.changed');
      corner = grip.kind === 'corner' ? { guid: of.guid, index: grip.index } : null;
    },
    overlay(overlay) {
      // During a drag the element that was pressed stays in use, whatever the selection has
      // become.
      const of = drag?.of ?? picked();
      if (!of) {
        corner = null;
        return;
      }
      if (drag) {
        const points = outline();
        overlay.walls.push(points);
        overlay.bad ||= !!of.problem(points);
        if (drag.snap && drag.typed === null) {
          overlay.snap = drag.snap;
          overlay.dashed.push(...drag.snap.guides);
        }
        typedBox().show(kit().pv.toScreen(drag.to), drag.typed ?? distance(drag.grip.at, drag.to), null);
        return;
      }
      for (const grip of grips(of)) {
        const chosen = corner?.guid === of.guid && grip.kind === 'corner' && corner.index === grip.index;
        overlay.grips.push({ p: grip.at, kind: grip.kind === 'corner' ? 'end' : 'side', hot: chosen || (hot?.index === grip.index && hot.kind === grip.kind) });
      }
    },
  };
}
