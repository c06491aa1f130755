/// Holes and niches in the plan: the walls are open where the plan cuts through them, and both can be picked,
/// dragged along their wall, changed in the properties and deleted like other elements.

import { subtractPolygons } from '../../../base/overlay';
import type { Point } from '../../../base/plane';
import type { HalvynContext, Picked, PropertyRow, SectionContent } from '../../core/state';
import type { DrawExtension, DrawKit } from '../../plan/draw/kit';
import { together } from '../../write/together';
import type { SceneSymbol, SceneWall } from '../../plan/scene/scene';
import { lenMark } from '../../core/units';
import { lengthRow } from '../../plan/tools/length-row';
import type { OpResult, Operation } from '../../write/operation';
import { op } from '../../write/operation';
import { HEAD_KINDS } from '../openings/heads';
import { readWallOpenings } from '../openings/holes';
import { changeNiche, deleteNiches, readNiches } from '../openings/niches';
import { changeWallOpening, removeWallOpenings } from '../openings/opening-ops';
import { nicheSymbol } from '../openings/symbols';
import { facesAt } from '../taper';
import type { Head, HeadKind, Niche, Wall, WallOpening } from '../wall';
import { wallGeom } from '../wall-geometry';
import { placeCut, type CutPlace, type CutsHere } from './cut-place';

/**
 * Reads the cuts of the shown storey once per model state and serves that list to picking,
 * dragging, drawing and the properties. A drag runs from `down` through `dragTo` to `up`: the
 * first finds the picked cut under the pointer, the second remembers the last place that fits, and
 * only the third commits, so the model stays untouched in between. For the plan, cuts that the
 * cutting plane meets are subtracted from their wall's pieces, and symbols carry the keys by which
 * cuts are picked. The polygon helpers at the end serve both the plan and the drag preview.
 */
const PROUD = 1; // mm by which a cut reaches over the face, so that nothing is left there
const ARC_PARTS = 8;

export function cutOuts(kit: () => DrawKit): DrawExtension & { read(): CutsHere } {
  let known: CutsHere = { holes: [], niches: [] };
  let knownOf: unknown[] = [];
  // Keyed by the scene's own wall object, so an entry can be collected together with the wall it
  // was made for.
  const cut = new WeakMap<SceneWall, { key: string; scene: SceneWall }>();
  // `place` stays null until the pointer has reached a spot that fits; until then `up` commits
  // nothing and the overlay shows grips.
  let drag: { cut: WallOpening | Niche; place: CutPlace | null } | null = null;

  /// Read anew when the model changed or another storey is shown.
  const read = (): CutsHere => {
    const { S, writer, wallsHere } = kit();
    const of = [S.data, S.level, wallsHere];
    // Compared by identity, so a new `wallsHere` array also causes a fresh read. Without model
    // data the last lists are returned.
    if (!S.data || of.every((each, i) => each === knownOf[i])) return known;
    knownOf = of;
    const w = writer();
    return (known = { holes: readWallOpenings(w, wallsHere), niches: readNiches(w, null, wallsHere) });
  };

  // Plan keys are the element id plus `kb`. Holes come before niches, so where both lie under the
  // pointer `down` takes the hole.
  const picked = (): readonly (WallOpening | Niche)[] => {
    const { selectedKeys, kb } = kit();
    const keys = new Set(selectedKeys());
    const { holes, niches } = read();
    return keys.size ? [...holes, ...niches].filter(({ id }) => keys.has(kb + id)) : [];
  };
  // Tells the two apart by a `depth` of their own. A hole has one only inside its `reveal`, which
  // does not count here.
  const isNiche = (each: WallOpening | Niche): each is Niche => 'depth' in each;

  const dragTo = (p: Point) => {
    if (!drag) return;
    const { cut: moving } = drag;
    const wall = kit().wallsHere.find(({ guid }) => guid === moving.wallGuid);
    // `placeCut` expects a sill above the wall's base and adds the base offset again. With an
    // offset of 100, a sill of 900 goes in as 800 and is compared as 900. Passing `moving` ties
    // the search to its own wall at any distance.
    const place = placeCut(kit(), read(), p, { ...moving, sill: moving.sill - (wall?.baseOffset ?? 0) }, moving);
    if (place?.ok) drag.place = place; // where it fits nowhere it stays at its last good place
  };

  return {
    tools: [],
    read,
    down(p) {
      const { S, pv, wallsHere } = kit();
      if (S.tool !== 'select') return false;
      const found = picked().find(({ wallGuid, offset, width }) => {
        const wall = wallsHere.find(({ guid }) => guid === wallGuid);
        if (!wall) return false;
        const { s, off } = wallGeom(wall).param(p);
        const reach = pv.pxToMm(6);
        // With a wall 200 thick and a reach of 30, the pointer may be 130 off the axis. A cut at
        // 1000 that is 900 wide is then caught from 970 to 1930.
        return Math.abs(off) <= wall.t / 2 + reach && s >= offset - reach && s <= offset + width + reach;
      });
      drag = found ? { cut: found, place: null } : null;
      return !!found;
    },
    move: dragTo,
    up(_, __, { moved, cancel }) {
      // Relies on `down` having found a cut first, as `drag` is read without a check.
      const { cut: moving, place } = drag!;
      // Cleared before the early return, so a cancelled drag or a mere click leaves nothing behind
      // for the overlay.
      drag = null;
      if (cancel || moved <= 4 || !place || Math.abs(place.offset - moving.offset) < 0.5) return;
      const { commit, t, kb } = kit();
      const label = t(isNiche(moving) ? 'niche.name' : 'wshape.opening');
      const { offset } = place;
      commit(isNiche(moving) ? changeNiche(moving.guid, { offset }) : changeWallOpening(moving.guid, { offset }), { label, verb: t('model.verb.moved'), select: [kb + moving.id] });
    },
    overlay(overlay) {
      if (kit().S.tool !== 'select') return;
      // Before a drag has a place, each picked cut gets a grip at its middle; afterwards the cut
      // is drawn at its new place with the free gaps beside it.
      if (!drag?.place) {
        for (const each of picked()) {
          const wall = kit().wallsHere.find(({ guid }) => guid === each.wallGuid);
          if (wall) overlay.grips.push({ p: wallGeom(wall).at(each.offset + each.width / 2), kind: 'side' });
        }
        return;
      }
      const { cut: moving, place: { wall, offset, span } } = drag;
      const end = offset + moving.width;
      const g = wallGeom(wall);
      overlay.walls.push(isNiche(moving) ? recess(wall, { ...moving, offset }) : across(wall, { offset, width: moving.width }));
      // The gaps on either side: in a span of 0 to 5000, a cut at 1000 that is 900 wide leaves 0
      // to 1000 and 1900 to 5000. Gaps that come out too short at the view's scale get no
      // dimension.
      for (const [from, to] of [[span[0], offset], [end, span[1]]]) {
        if ((to - from) * kit().pv.scale > 12) overlay.dims.push({ a: g.at(from, wall.t / 2), b: g.at(to, wall.t / 2), text: lenMark(to - from, kit().units), offPx: 16 });
      }
    },
    // A hole can become a door or a window, and an element from `openingsIn` can become a hole;
    // other keys get no entries.
    rclick(key) {
      const { kb, wallsHere, openingsIn } = kit();
      if (read().holes.some(({ id }) => id === key - kb)) return ['opening.todoor', 'opening.towindow'];
      return wallsHere.some((wall) => openingsIn(wall).some(({ id }) => id === key - kb)) ? ['opening.tohole'] : [];
    },
    scene(scene) {
      const { holes, niches } = read();
      if (!holes.length && !niches.length) return;
      const { kb, wallsHere } = kit();
      const walls = new Map(wallsHere.map((wall) => [wall.guid, wall]));
      const shapes = new Map<string, { key: string; poly: Point[] }[]>();
      // Both comparisons are strict: at a cut height of 1200, a sill of 900 with a height of 1200
      // is cut, while a sill at exactly 1200 is not.
      const at = (z: number, height: number) => z < scene.cutZ && z + height > scene.cutZ;
      const add = (wall: string, shape: { key: string; poly: Point[] }) => shapes.set(wall, [...(shapes.get(wall) ?? []), shape]);
      for (const hole of holes) {
        const wall = walls.get(hole.wallGuid);
        if (!wall) continue;
        const poly = across(wall, hole);
        // Only a hole that the plane meets opens the wall, with the proud polygon. The symbol
        // takes the plain one, so its lines lie on the faces.
        if (at(hole.sill, hole.height)) add(wall.guid, { key: `${hole.offset}:${hole.width}`, poly: across(wall, hole, PROUD) });
        scene.symbols.push(holeSymbol(hole, poly, kb + hole.id, at(hole.sill, hole.height)));
      }
      for (const niche of niches) {
        const wall = walls.get(niche.wallGuid);
        if (!wall) continue;
        const { poly, ...symbol } = nicheSymbol({ ...niche, cutZ: scene.cutZ }, wall);
        const { offset, width, depth, face } = niche;
        // The key holds what shapes the polygon apart from the wall itself. A value that alters
        // the polygon but is missing here would leave the old pieces on show.
        if (at(niche.sill, niche.height)) add(wall.guid, { key: `${offset}:${width}:${depth}:${face}`, poly: recess(wall, niche) });
        scene.symbols.push({ key: kb + niche.id, guid: niche.guid, poly, ...symbol });
      }
      scene.walls = scene.walls.map((wall) => {
        const own = shapes.get(wall.guid);
        if (!own) return wall;
        const key = own.map((each) => each.key).join();
        let drawn = cut.get(wall);
        // The same wall with the same cuts gets the earlier result back, which saves subtracting
        // again each time the scene is built.
        if (drawn?.key !== key) {
          const pieces = wall.pieces.flatMap((piece) => subtractPolygons(piece, own.map(({ poly }) => poly), 0.01).map(({ poly }) => poly));
          cut.set(wall, (drawn = { key, scene: { ...wall, pieces } }));
        }
        return drawn.scene;
      });
    },
    pick(key) {
      const { holes, niches } = read();
      const id = key - kit().kb;
      const hole = holes.find((each) => each.id === id);
      if (hole) return { kind: 'hole', guid: hole.guid, label: kit().t('wshape.opening') };
      const niche = niches.find((each) => each.id === id);
      return niche ? { kind: 'niche', guid: niche.guid, label: kit().t('niche.name') } : null;
    },
    remove(items) {
      // The kinds must be spelled as `pick` returns them, or the items would be passed over
      // without notice.
      const of = (kind: string) => items.flatMap((item) => (item.kind === kind ? [item.guid] : []));
      const dropNiches: Operation = op((w) => {
        deleteNiches(w, of('niche'));
        return { id: null };
      });
      return together([removeWallOpenings(of('hole')), dropNiches]);
    },
  };
}

/// The part of a wall that an opening takes, through its whole thickness.
function across(wall: Wall, { offset, width }: { offset: number; width: number }, proud = 0): Point[] {
  const g = wallGeom(wall);
  // On a curved wall each side is followed by 8 chords, so it has 9 points; a straight one needs
  // only its two ends.
  const parts = g.arc ? ARC_PARTS : 1;
  const side = (face: 'yl' | 'yr', out: number) =>
    Array.from({ length: parts + 1 }, (_, i) => {
      const s = offset + (width * i) / parts;
      // The faces are asked for at each station, so the outline follows a wall whose thickness
      // changes along its length.
      return g.at(s, facesAt(wall, s)[face] + out);
    });
  // One side runs forward and the other back, which closes the ring without crossing. `holeSymbol`
  // counts on the two halves being the two faces.
  return [...side('yr', -proud), ...side('yl', proud).reverse()];
}

function recess(wall: Wall, { offset, width, depth, face }: Niche): Point[] {
  const g = wallGeom(wall);
  // The sign lets one formula serve both faces: with the left face at 100 and a depth of 60 the
  // recess runs from 101 to 40, and with the right face at -100 from -101 to -40.
  const outward = face === 'left' ? 1 : -1;
  const at = (s: number) => facesAt(wall, s)[face === 'left' ? 'yl' : 'yr'];
  const end = offset + width;
  return [g.at(offset, at(offset) + outward * PROUD), g.at(end, at(end) + outward * PROUD), g.at(end, at(end) - outward * depth), g.at(offset, at(offset) - outward * depth)];
}

/// Its two faces, which are seen below the cut, or hang over it.
function holeSymbol(hole: WallOpening, poly: Point[], key: number, isCut: boolean): SceneSymbol {
  const half = poly.length / 2;
  // Turns each side into segments of four numbers. `slice(1)` shifts the index by one, so
  // `side[i]` is the point before `p`; 9 points give 8 segments.
  const faces = [poly.slice(0, half), poly.slice(half)].map((side) => side.slice(1).flatMap((p, i) => [...side[i], ...p]));
  return { key, guid: hole.guid, poly, ...(isCut ? { thin: faces } : { dashed: faces }) };
}

/// The properties of picked holes and niches.
export function cutOutSection(app: HalvynContext, kit: () => DrawKit, read: () => CutsHere): (picked: Picked) => SectionContent | null {
  const { t } = app;
  return ({ entry, ids, keys }) => {
    if (entry !== app.cur() || ids.length !== 1) return null;
    const { commit } = kit();
    const hole = read().holes.find(({ id }) => id === ids[0]);
    // Looked up only when no hole matched, so exactly one of the two is set in the rows below.
    const niche = hole ? undefined : read().niches.find(({ id }) => id === ids[0]);
    const each = hole ?? niche;
    if (!each) return null;
    const title = t(hole ? 'wshape.opening' : 'niche.name');
    const change = (operation: Operation<OpResult>) => commit(operation, { label: title, verb: t('model.verb.changed'), select: keys });
    // Takes only the changed fields and sends them to the operation for the kind that is picked.
    const set = (changes: Partial<WallOpening & Niche>) => change(hole ? changeWallOpening(hole.guid, changes) : changeNiche(each.guid, changes));
    const length = (label: string, value: number, edit: (mm: number) => unknown) => lengthRow(kit())(label, value, edit, -Infinity);
    const size = () => [
      length('opening.width', each.width, (width) => set({ width })),
      length('opening.height', each.height, (height) => set({ height })),
      length('opening.sill', each.sill, (sill) => set({ sill })),
      length('plan.offset', each.offset, (offset) => set({ offset })),
    ];
    const rows = hole ? [...size(), ...openingRow(hole, { t, length, set })] : [...size(), length('niche.depth', niche!.depth, (depth) => set({ depth }))];
    return { id: hole ? 'Orvane_WallOpening' : 'Orvane_Niche', title, rows };
  };
}

interface RowParts {
  t: HalvynContext['t'];
  length(label: string, value: number, edit: (mm: number) => unknown): PropertyRow;
  set(changes: Partial<WallOpening>): unknown;
}

/// What a hole has beyond its size: its head, a finished reveal and a lintel.
function openingRow({ head, lintel, reveal, width }: WallOpening, { t, length, set }: RowParts): PropertyRow[] {
  const words = (label: string, value: string, edit: (text: string) => unknown): PropertyRow => ({ label: t(label), value, edit: (text) => edit(text.trim()) });
  return [
    {
      label: t('wshape.head'),
      value: head?.kind ?? 'flat',
      choices: HEAD_KINDS.map((value) => ({ value, label: t(`wshape.head.${value}`) })),
      // Replaces the whole head, so a rise or radius typed earlier gives way to the usual one for
      // the new kind.
      edit: (kind) => set({ head: headOf(kind as HeadKind, width) }),
    },
    ...(head?.kind === 'arch' ? [length('wshape.rise', head.rise ?? 0, (rise) => set({ head: { ...head, rise } }))] : []),
    ...(head?.kind === 'rounded' ? [length('wshape.radius', head.radius ?? 0, (radius) => set({ head: { ...head, radius } }))] : []),
    words('wshape.reveal', reveal?.finish ?? '', (finish) => set({ reveal: finish ? { finish, depth: reveal?.depth ?? null } : null })),
    ...(reveal ? [length('wshape.reveal.depth', reveal.depth ?? 0, (depth) => set({ reveal: { ...reveal, depth: depth || null } }))] : []),
    {
      label: t('wshape.lintel'),
      value: lintel ? 'yes' : 'no',
      choices: ['yes', 'no'].map((value) => ({ value, label: t(`wshape.lintel.${value}`) })),
      // Choosing yes always starts from the usual sizes, even if the hole already has a lintel
      // with others.
      edit: (value) => set({ lintel: value === 'yes' ? { ...USUAL_LINTEL, material: '', guid: '' } : null }),
    },
    ...(lintel
      ? [
          length('wshape.lintel.height', lintel.height, (height) => set({ lintel: { ...lintel, height } })),
          length('wshape.lintel.bearing', lintel.bearing, (bearing) => set({ lintel: { ...lintel, bearing } })),
          words('wshape.lintel.material', lintel.material, (material) => set({ lintel: { ...lintel, material } })),
        ]
      : []),
  ];
}

export const USUAL_LINTEL = { height: 200, bearing: 150 };

/// A head of a kind in its usual form.
export function headOf(kind: HeadKind, width: number): Head | null {
  // A flat head is stored as null, which the head row shows as `flat` again.
  if (kind === 'flat') return null;
  // Half the width caps both values: an arch over 900 rises 200, over 300 only 150; a rounded head
  // over 240 gets a radius of 120.
  return { kind, ...(kind === 'arch' && { rise: Math.min(200, width / 2) }), ...(kind === 'rounded' && { radius: Math.min(150, width / 2) }) };
}
