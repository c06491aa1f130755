/// Grips on one picked beam, separator, boundary or grid line: its ends go where they are dragged, its middle moves
/// it square to itself. A length can be typed while dragging.

import { along, distance, dot, left, mix, sub, unit, type Point } from '../../../base/plane';
import type { DrawExtension, DrawKit } from '../../plan/draw/kit';
import { createTypedBox, type TypedBox } from '../../plan/draw/typed-box';
import { lenMark } from '../../core/units';
import type { SnapResult } from '../../plan/snap/snap';
import { shapeOf } from '../../structure/beams';
import { neighbourDims } from '../../structure/grid-tool-ui';
import { sectionSize } from '../../structure/sections';
import { ownGridOf } from '../../structure/structure-here-ui';
import { setLines, type LineElement } from './line-elements';

/**
 * Puts grips on the one picked line and turns a drag of a grip into new ends for it. A press
 * starts the drag, moves update its snapped target, and a typed length overrides the distance.
 * Releasing the pointer or accepting the typed length leads to finish, which commits through
 * setLines. Both the overlay and finish take the ends from moved, so what is drawn is what gets
 * written.
 */
type Grip = 'a' | 'b' | 'middle';
type Ends = [Point, Point];

/**
 * The line stays as it was at the press, and each new position is worked out from it, so rounding
 * does not add up over many moves.
 */
interface Drag {
  line: PickedLine;
  grip: Grip;
  start: Point;
  to: Point; // where the pointer is, after snapping
  snap: SnapResult | null;
  typed: number | null; // mm
}

interface PickedLine extends LineElement {
  label: string;
}

const REACH = 9; // px
const ROUND = 10; // mm, that a free move takes

export function lineGrips(kit: () => DrawKit): DrawExtension {
  let drag: Drag | null = null;
  let hot: Grip | null = null;
  let box: TypedBox | null = null;
  // Made on first use, because the kit is not asked for while the extension is being set up, and
  // then used again for later drags.
  const typedBox = () =>
    (box ??= createTypedBox({
      view: kit().pv,
      label: kit().t('plan.typed.length'),
      angleLabel: '',
      changed() {
        if (drag && box?.typing) drag.typed = box.length;
        kit().redrawOverlay();
      },
      accept(typed) {
        if (typed?.kind !== 'len') return false;
        finish();
        return true;
      },
    }));

  const picked = (): PickedLine | null => {
    const { S, selectedKeys, kb, t, writer } = kit();
    const keys = S.tool === 'select' ? selectedKeys() : [];
    if (keys.length !== 1) return null;
    // Selection keys are element ids shifted by kb; finish adds it again to keep the line
    // selected.
    const id = keys[0] - kb;
    const base = { id, level: S.level, parts: [], t: 0 };
    const bound = kit().spacesHere().bounds.find((each) => each.id === id);
    if (bound) return { ...base, guid: bound.guid, kind: 'separator', pts: [bound.a, bound.b], label: t(bound.kind === 'room' ? 'spaces.separator' : 'spaces.areabound') };
    const beam = kit().structureHere().beams.find((each) => each.id === id);
    // A bulge of 0 becomes undefined, so a straight beam carries none.
    if (beam) return { ...base, guid: beam.guid, kind: 'beam', pts: [beam.a, beam.b], t: sectionSize(writer(), beam).width, bulge: beam.bulge || undefined, label: t('model.beam') };
    const grid = ownGridOf(kit().structureHere());
    const axis = grid?.axes.find((each) => each.id === id);
    return axis ? { ...base, guid: '', kind: 'grid', tag: axis.tag, pts: [axis.a, axis.b], label: t('grid.line', { tag: axis.tag }) } : null;
  };
  const endsOf = ({ pts: [a, b] }: PickedLine): Ends => [[a[0], a[1]], [b[0], b[1]]];
  // A curved line gets no middle grip, so it can only be changed by its ends.
  const gripsOf = (line: PickedLine, [a, b] = endsOf(line)): [Grip, Point][] => [['a', a], ['b', b], ...(line.bulge ? [] : [['middle', mix(a, b, 0.5)] as [Grip, Point]])];

  /// The line as the drag would leave it, and the length that the readout shows.
  const moved = ({ line, grip, start, to, snap, typed }: Drag): { ends: Ends; mm: number } => {
    const [a, b] = endsOf(line);
    if (grip === 'middle') {
      const n = left(unit(sub(b, a)) ?? [1, 0]);
      // Only the part of the drag square to the line counts; sliding along it moves nothing.
      const raw = dot(sub(to, start), n);
      const free = !snap || snap.kind === 'free' || snap.kind === 'angle';
      // A free drag of 1234 becomes 1230, but one snapped to something keeps its exact distance so
      // that it really meets it. A typed length takes its side from the drag: 500 typed at -430
      // gives -500, and a drag of exactly 0 counts as positive.
      const by = typed === null ? (free ? Math.round(raw / ROUND) * ROUND : raw) : Math.sign(raw || 1) * typed;
      return { ends: [along(a, n, by), along(b, n, by)], mm: Math.abs(by) };
    }
    const fixed = grip === 'a' ? b : a;
    // The pointer still gives the direction when a length is typed. With the fixed end at 0,0, the
    // pointer at 300,400 and 1000 typed, the end goes to 600,800.
    const end = typed === null ? to : along(fixed, unit(sub(to, fixed)) ?? [1, 0], typed);
    return { ends: grip === 'a' ? [end, fixed] : [fixed, end], mm: distance(end, fixed) };
  };

  /// Where the drag has led; a typed length needs no release.
  const finish = () => {
    const done = drag;
    // Cleared before the commit, so a second call finds nothing to do. That happens when a typed
    // length was accepted and the pointer is released afterwards.
    drag = null;
    box?.hide();
    if (!done) return;
    const { line } = done;
    const { commit, t, kb } = kit();
    commit(setLines([{ el: line, pts: moved(done).ends }]), { label: line.label, verb: t('model.verb.moved'), select: [kb + line.id] });
  };

  return {
    tools: [],
    down(p) {
      const line = picked();
      // The ends come before the middle in the list, so they win on a line so short that the grips
      // overlap.
      const found = line && gripsOf(line).find(([, at]) => distance(p, at) <= kit().pv.pxToMm(REACH));
      drag = found ? { line: line!, grip: found[0], start: p, to: p, snap: null, typed: null } : null;
      if (found) kit().status(kit().t(found[0] === 'middle' ? 'model.grid.grip.mid' : 'model.grid.grip.end'));
      return !!drag;
    },
    move(p, event) {
      if (!drag) {
        const line = picked();
        const grip = line ? (gripsOf(line).find(([, at]) => distance(p, at) <= kit().pv.pxToMm(REACH))?.[0] ?? null) : null;
        if (grip !== hot) kit().redrawOverlay();
        hot = grip;
        return;
      }
      const [a, b] = endsOf(drag.line);
      // An end snaps in relation to the end that stays, while the middle has no such fixed point.
      drag.snap = drag.grip === 'middle' ? kit().snapAt(p, event) : kit().snapFrom(p, event, drag.grip === 'a' ? b : a);
      drag.to = drag.snap.p;
    },
    typed(character) {
      if (!drag) return false;
      typedBox().start(character);
      return true;
    },
    up(_, __, { moved: px, cancel }) {
      // A press that moved 4 pixels or less counts as a click and changes nothing, unless a length
      // was typed. Finish still runs after a cancel, to hide the box.
      if (cancel || (px <= 4 && drag?.typed === null)) drag = null;
      finish();
    },
    overlay(overlay) {
      const line = drag?.line ?? picked();
      if (!line) return;
      const now = drag ? moved(drag) : { ends: endsOf(line), mm: 0 };
      const [a, b] = now.ends;
      if (line.t) overlay.walls.push(shapeOf(a, b, line.bulge ?? 0, line.t));
      else overlay.lines.push([...a, ...b]);
      // Taken from the moved ends, so the grips travel with the drag.
      for (const [grip, p] of gripsOf(line, now.ends)) overlay.grips.push({ p, kind: grip === 'middle' ? 'side' : 'end', hot: !drag && hot === grip });
      if (line.kind === 'grid') {
        const axes = ownGridOf(kit().structureHere())?.axes ?? [];
        overlay.dims.push(...neighbourDims(axes, { tag: line.tag!, a, b, fam: 'u' }, (mm) => lenMark(mm, kit().units)));
      }
      if (!drag) return;
      // Once a length is typed the snapped point no longer sets the distance, so its mark and
      // guides are left out.
      if (drag.snap && drag.typed === null) {
        overlay.snap = drag.snap;
        overlay.dashed.push(...drag.snap.guides);
      }
      if (kit().S.last) typedBox().show(kit().pv.toScreen(kit().S.last!), now.mm, null);
    },
  };
}
