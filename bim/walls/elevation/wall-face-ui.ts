/// A wall seen from its side: its top and bottom lines get points and slopes, its doors, windows and openings are moved
/// and sized, new openings are drawn, and its ends are brought to the roofs and floors that lie there.

import type { Point } from '../../../base/plane';
import { t } from '../../../shell/texts/i18n';
import { lengthInput, optionField } from '../../plan/draw/fields';
import type { DrawKit } from '../../plan/draw/kit';
import type { Operation } from '../../write/operation';
import { readWallOpenings } from '../openings/holes';
import { addWallOpening, changeOpening, changeWallOpening } from '../openings/opening-ops';
import { heightsFor } from '../shapes/heights';
import { setWallShape } from '../shapes/shape-ops';
import { attachTargets, surfaceForWall, surfaceOf, type SurfaceCache } from '../shapes/surfaces';
import type { ProfilePoint, Wall } from '../wall';
import { wallGeom } from '../wall-geometry';
import { addPoint, edgeOf, movePoint, removePoint, type Edge } from './face-edits';
import { openFaceEditor, type Face, type FacePart } from './face-editor-ui';
import { dragOpening, faceOf, linePts, openingFromRect, pickTarget, rounded, targetsInView, wallFrame, wallViewItems, type OpeningBox, type TargetInView } from './wall-view';

/**
 * Also the order in which edges and their grips are laid over each other.
 */
const EDGES: readonly Edge[] = ['top', 'bottom'];
const HANDLES = ['n', 'e', 's', 'w', 'ne', 'nw', 'se', 'sw'] as const;
const NEAR = 100; // mm round a floor or roof
/**
 * Gives 61 places, both ends included: every 100 mm on a wall of 6000.
 */
const SAMPLES = 60; // along a roof

/**
 * Gives the two kinds of opening one shape. Each brings its own `write`, so the face need not know
 * which operation changes it.
 */
interface Hole extends OpeningBox {
  guid: string;
  label: string;
  write(changes: Partial<OpeningBox>): Operation;
}

export function openWallFace(kit: () => DrawKit, guid: string): Promise<unknown> {
  const wallNow = () => kit().S.data?.walls.find((wall) => wall.guid === guid);
  // Serves the title alone, which is set once; the face itself is read afresh by `read`.
  const first = wallNow();
  return openFaceEditor({
    title: t('face.wall', { name: first?.mark || first?.name || first?.typeName || '' }),
    hint: t('face.wall.hint'),
    busy: () => kit().S.busy || kit().S.reloading,
    read: () => {
      const wall = wallNow();
      return wall ? wallFace(kit, wall, holesOf(kit(), wall)) : null;
    },
  });
}

/**
 * `boxOf` copies just the four measures, so nothing else of an opening gets into the hole.
 */
const holesOf = ({ openingsIn, writer }: DrawKit, wall: Wall): Hole[] => [
  ...openingsIn(wall).map((each): Hole => ({ ...boxOf(each), guid: each.guid, label: each.mark || t(`face.${each.kind}`), write: (changes) => changeOpening(each.guid, changes) })),
  ...readWallOpenings(writer(), [wall]).map((each): Hole => ({ ...boxOf(each), guid: each.guid, label: t('wshape.opening'), write: (changes) => changeWallOpening(each.guid, changes) })),
];
const boxOf = ({ offset, width, sill, height }: OpeningBox): OpeningBox => ({ offset, width, sill, height });

/// The wall as it stands, with all that it is attached to.
function bodyOf(kit: DrawKit, wall: Wall): ProfilePoint[] {
  // A break at 2000 in a wall of 4000 gives the stations 0, 1999.5, 2000.5 and 4000, so a step
  // shows as a nearly upright line. Stations that fall outside the wall are dropped, and the set
  // removes doubles where breaks coincide.
  const { breaks, topAt, baseAt } = heightsFor(kit.writer(), wall);
  const { at } = wallGeom(wall);
  // on both sides of each break, where the height may step
  const stations = [...new Set([0, ...breaks.flatMap((s) => [s - 0.5, s + 0.5]).filter((s) => s > 0 && s < wall.len), wall.len])].sort((a, b) => a - b);
  const line = (height: typeof topAt) => stations.map((s): ProfilePoint => [s, height(at(s), s)]);
  // Along the base and back along the top, so that the points form one ring that can be filled.
  return [...line(baseAt), ...line(topAt).reverse()];
}

/// The roofs, floors and ceilings over or under the wall, along it: the side that it would end on.
function targetLines(kit: DrawKit, wall: Wall, targets: readonly TargetInView[], cache: SurfaceCache): FacePart[] {
  const w = kit.writer();
  const { at } = wallGeom(wall);
  // In heights of the view, like y0 and y1. A target is followed on its "top" side only if it can
  // take a wall's top and the middle of its box lies above this; otherwise "base" is asked for.
  const middle = wall.baseOffset + wall.height / 2;
  return targets.flatMap(({ guid, label, top, y0, y1 }): FacePart[] => {
    const surface = surfaceOf(w, guid, cache);
    if (!surface) return [];
    const { z } = surfaceForWall(w, wall, surface, top && (y0 + y1) / 2 > middle ? 'top' : 'base');
    // Places where the surface gives no height are left out. Heights come back measured from the
    // wall's base, so the base offset is added to bring them into the view.
    const seen = Array.from({ length: SAMPLES + 1 }, (_, i) => (wall.len * i) / SAMPLES).flatMap((s): Point[] => {
      const height = z(at(s));
      return height === null ? [] : [[s, height + wall.baseOffset]];
    });
    // One point makes no line, so a target met at a single place is not shown. The empty id goes
    // with a mark, which cannot be picked.
    return seen.length > 1 ? [{ id: '', as: 'mark', title: label, points: seen }] : [];
  });
}

/**
 * Builds the face for one state of the wall. Everything below is computed from that state, and the
 * editor asks for a new face after each write, so indexes in part ids never have to survive a
 * change.
 */
function wallFace(kit: () => DrawKit, wall: Wall, holes: readonly Hole[]): Face {
  const face = faceOf(wall);
  const edges = { top: edgeOf(wall, 'top'), bottom: edgeOf(wall, 'bottom') };
  const attached = { top: !!wall.shape?.attachTop, bottom: !!wall.shape?.attachBase };
  // Present here, since `read` found the wall in this same data just before.
  const data = kit().S.data!;
  const frame = wallFrame(`wall:${wall.guid}`, data)!;
  // Shared by the search for targets and the drawing of their lines, and dropped with this face,
  // so that no surface outlives a change of the model.
  const cache: SurfaceCache = {};
  const targets = targetsInView(frame, data, attachTargets(kit().writer(), cache));
  const body = linePts(face, bodyOf(kit(), wall));
  // The extent of the body as drawn, attachments included. It decides which levels are shown and
  // which half of the wall a double click falls in.
  const [low, high] = [Math.min(...body.map(([, y]) => y)), Math.max(...body.map(([, y]) => y))];

  const write = (operation: Operation) => kit().commit(operation, { label: t('wall'), verb: t('model.verb.changed') });
  /// A straight line at the wall's own height is none: the wall goes on with its height.
  const setEdge = (edge: Edge, line: ProfilePoint[]) => {
    // For a wall 3000 high, a top line from 3000 to 3000.4 is stored as null, while one from 3000
    // to 3001 is kept. A line with a point between its ends is kept even when level.
    const level = edge === 'top' ? wall.height : 0;
    const own = line.length > 2 || line.some(([, z]) => Math.abs(z - level) > 0.5) ? line : null;
    // The order of the spreads matters: nulls first, then the stored profile, then the changed
    // edge, so the other edge keeps its line.
    return write(setWallShape(wall.guid, { profile: { top: null, bottom: null, ...wall.shape?.profile, [edge]: own } }));
  };
  const corners = ({ offset, width, sill, height }: OpeningBox): Point[] => {
    // The first corner is repeated at the end because the outline shown during a drag is an open
    // path.
    const [x0, x1, y1] = [face.xOf(offset), face.xOf(offset + width), sill + height];
    return [[x0, sill], [x1, sill], [x1, y1], [x0, y1], [x0, sill]];
  };
  // For a box at offset 1000, 1000 wide, with sill 1000 and height 1200, "ne" lies at station 2000
  // and height 2200, "w" at 1000 and 1600. Only names from `HANDLES` fit here: "move" contains an
  // "e" and would be taken for the right side.
  const handleAt = ({ offset, width, sill, height }: OpeningBox, handle: string): Point => [
    face.xOf(offset + (handle.includes('e') ? width : handle.includes('w') ? 0 : width / 2)),
    sill + (handle.includes('n') ? height : handle.includes('s') ? 0 : height / 2),
  ];
  // parts are named "edge top", "point top 1", "hole GUID move"
  const parse = (id: string) => {
    // Splitting at spaces relies on guids without any. `edge` is an edge only for the kinds "edge"
    // and "point", and `i` counts only for "point": a missing rest becomes 0. Test `kind` or
    // `hole` first.
    const [kind, name, rest = ''] = id.split(' ');
    return { kind, edge: name as Edge, i: Number(rest), handle: rest, hole: holes.find(({ guid }) => guid === name) };
  };

  const levels = wallViewItems(frame, data).levels.filter(({ y }) => y > low - 500 && y < high + 500);
  // From back to front: levels and targets to look at, the body, openings, edges, then the grips.
  // The grips must come last, or the larger parts would catch the pointer meant for them.
  const parts: FacePart[] = [
    ...levels.map(({ name, y }): FacePart => ({ id: '', as: 'mark', title: name, points: [[-400, y], [wall.len + 400, y]] })),
    ...targetLines(kit(), wall, targets, cache),
    { id: 'body', as: 'body', title: '', points: body },
    ...holes.map((hole): FacePart => ({ id: `hole ${hole.guid} move`, as: 'opening', title: hole.label, points: corners(hole) })),
    ...EDGES.map((edge): FacePart => ({ id: `edge ${edge}`, as: 'edge', title: t(`face.${edge}`), points: linePts(face, edges[edge]), off: attached[edge] })),
    ...holes.flatMap((hole) => HANDLES.map((handle): FacePart => ({ id: `hole ${hole.guid} ${handle}`, as: 'grip', title: hole.label, points: [handleAt(hole, handle)] }))),
    ...EDGES.flatMap((edge) => linePts(face, edges[edge]).map((point, i): FacePart => ({ id: `point ${edge} ${i}`, as: 'grip', title: t('face.point', { edge: t(`face.${edge}`), n: i + 1 }), points: [point] }))),
  ];

  return {
    parts,
    // Works out the result without writing it, as the editor calls this on every move and runs
    // `write` only when the pointer is let go. A drag that starts on the body draws a new opening
    // between its two places.
    drag(id, from, to) {
      const { kind, edge, i, handle, hole } = parse(id);
      if (hole) {
        const box = dragOpening(face, wall, hole, handle, to, from);
        return { shape: corners(box), write: () => write(hole.write(box)) };
      }
      if (kind === 'body') {
        const drawn = openingFromRect(face, wall, from, to);
        return { shape: corners(drawn), write: () => write(addWallOpening(drawn)) };
      }
      const own: Point = [face.sOf(to[0]), face.zOf(to[1])];
      // A point goes to the pointer, while an edge moves by the distance dragged and only up or
      // down. Dragged from 2600 to 2733, heights of 2500 and 4000 become 2630 and 4130, so the
      // slope stays.
      const line = kind === 'point' ? movePoint(edges[edge], i, own) : edges[edge].map(([s, z]): ProfilePoint => [s, rounded(z + to[1] - from[1])]);
      return { shape: linePts(face, line), write: () => setEdge(edge, line) };
    },
    add(id, at) {
      const { kind, edge } = parse(id);
      if (kind === 'edge') {
        const line = addPoint(edges[edge], [face.sOf(at[0]), face.zOf(at[1])]);
        // `addPoint` returns a line of the same length where there is no room, and then nothing is
        // written.
        if (line.length > edges[edge].length) setEdge(edge, line);
      } else if (!id || kind === 'body') {
        // With a body from 0 to 3000, a double click at 2000 looks for something to end the top
        // on, one at 1000 for something under the base. Without a target near by nothing changes.
        const end = at[1] > (low + high) / 2 ? 'top' : 'base';
        const target = pickTarget(targets, at, end, NEAR);
        if (target) write(setWallShape(wall.guid, { [end === 'top' ? 'attachTop' : 'attachBase']: target.guid }));
      }
    },
    remove(id) {
      const { kind, edge, i } = parse(id);
      // The delete key reaches this for whatever part is picked; openings and edges are left as
      // they are.
      if (kind !== 'point') return;
      const line = removePoint(edges[edge], i);
      // `removePoint` gives null for the first and last point, which hold the line to the wall's
      // ends, and the user is told instead.
      if (line) setEdge(edge, line);
      else kit().status(t('face.keep2'), true);
    },
    fields(id) {
      const { kind, edge, i, hole } = parse(id);
      const refused = () => kit().status(t('model.err.length'), true);
      const field = (label: string, key: string, value: number, set: (mm: number) => unknown, any = false) =>
        optionField(t(label), lengthInput(value, `face${key}`, set, { zero: true, any, refused }));
      if (hole) {
        // Sends just the measure that was typed, whereas a drag sends the whole box.
        const set = (key: keyof OpeningBox) => (mm: number) => write(hole.write({ [key]: mm }));
        return [field('plan.offset', 'offset', hole.offset, set('offset')), field('opening.sill', 'sill', hole.sill, set('sill')), field('opening.width', 'width', hole.width, set('width')), field('opening.height', 'height', hole.height, set('height'))];
      }
      if (kind !== 'point') return [];
      // The place along the wall is offered for inner points only, since the two ends belong at
      // the wall's ends. The height can be typed for each.
      const point = edges[edge][i];
      return [
        ...(i > 0 && i < edges[edge].length - 1 ? [field('face.along', 's', point[0], (mm) => setEdge(edge, edges[edge].with(i, [mm, point[1]])))] : []),
        field('face.height', 'z', point[1], (mm) => setEdge(edge, edges[edge].with(i, [point[0], mm])), true),
      ];
    },
  };
}
