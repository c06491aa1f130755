/// Finishes drawn onto a wall seen from its side: a rectangle over the wall is a zone of the chosen finish. Tiles show with
/// their joints and cuts.

import type { Point } from '../../base/plane';
import { h } from '../../shell/look/h';
import { t } from '../../shell/texts/i18n';
import { fmtArea, getDisplayUnits } from '../core/units';
import { lengthInput, optionField, selectInput } from '../plan/draw/fields';
import type { DrawKit } from '../plan/draw/kit';
import { openFaceEditor, type Face, type FacePart } from '../walls/elevation/face-editor-ui';
import { rounded } from '../walls/elevation/wall-view';
import type { Side } from '../walls/wall';
import { freshId, offeredFinishes } from './project-finishes';
import { typeOfFinish } from './room-finishes';
import { rectArea, setOut, type FaceRect, type Setout } from './tiles';
import { colourOf, netRects, openingRects, readWallFinishes, surfaces, wallFinishOp, wallRows, type FinishedWall, type Surface } from './wall-finish-model';
import { spanZone, withoutZone, withType, withZone, withZoneMoved, zoneFromCorners, type WallFinishesDoc, type Zone } from './wall-finishes';

const HANDLES = ['n', 'e', 's', 'w', 'ne', 'nw', 'se', 'sw'] as const;
const NEAR = 60; // mm within which a side goes to what is there

/// What zones are drawn with, in elevations too.
export const drawing = { type: '', tiles: true };

/// The finishes to choose from; the one drawn with last stays chosen as long as there is one.
export function finishChoices(kit: DrawKit): (readonly [id: string, name: string])[] {
  const all = offeredFinishes(kit.writer()).map(({ id, name }) => [id, name] as const);
  // The choice is shared with the elevations. When its finish is no longer offered the first one
  // takes its place; with none offered it is empty and drawZone refuses.
  if (!all.some(([id]) => id === drawing.type)) drawing.type = all[0]?.[0] ?? '';
  return all;
}

/// The lines of a face that zones keep to: its ends, its openings and other zones. Along it, or upwards.
export function faceLines({ openings, extent, wall }: FinishedWall, face: Side, zones: readonly FaceRect[], upwards: boolean): number[] {
  const rects = [...openings.map(({ rect }) => rect), ...zones];
  // Along the wall the ends are those of this side's extent, not 0 and the wall's length.
  return upwards ? [0, wall.height, ...rects.flatMap(({ v0, v1 }) => [v0, v1])] : [...extent[face], ...rects.flatMap(({ s0, s1 }) => [s0, s1])];
}

export function toLine(value: number, lines: readonly number[], reach: number): number {
  const line = lines.reduce((best, each) => (Math.abs(each - value) < Math.abs(best - value) ? each : best), Infinity);
  return Math.abs(line - value) <= reach ? line : rounded(value);
}

/// Makes a zone between two places on a face.
export function drawZone(kit: DrawKit, { wall, extent }: FinishedWall, face: Side, a: Point, b: Point): unknown {
  const { commit, status, t: say, writer } = kit;
  const finish = offeredFinishes(writer()).find((each) => each.id === drawing.type);
  if (!finish) return status(say('evfin.err.notype'), true);
  let drawn;
  // zoneFromCorners throws for corners that make no zone; nothing has been committed by then.
  try {
    drawn = zoneFromCorners([a, b], { len: wall.len, height: wall.height, extent: extent[face] });
  } catch {
    return status(say('evfin.err.small'), true);
  }
  const { faces } = readWallFinishes(writer());
  const count = faces.find((each) => each.wall === wall.guid && each.face === face)?.zones.length ?? 0;
  // The id must be new among the zones of all faces, because later edits find a zone by its id
  // alone. The number in the name counts this face only: after two zones the next gets 3.
  const zone: Zone = { ...drawn, type: finish.id, id: freshId(faces.flatMap(({ zones }) => zones.map((each) => each.id)), 'zone'), name: say('evfin.zone.name', { n: count + 1 }) };
  // Works on the document handed to it, not on the one read above. The type goes in first, as the
  // zone refers to it by id; a type that is there already stays as it is.
  const change = wallFinishOp((now) => withZone(now.types.some(({ id }) => id === finish.id) ? now : withType(now, typeOfFinish(finish)), wall.guid, face, zone));
  return commit(change, { label: say('evfin.what'), verb: say('model.verb.changed') });
}

export function openFinishFace(kit: () => DrawKit, wall: string, first: Side = 'left'): Promise<unknown> {
  // The side and the finish are only noted by the inputs below; read() builds the face from `face`
  // and a fresh row each time it is called.
  let face = first;
  const rowNow = () => wallRows(kit().writer(), new Set([wall])).at(0);
  const row = rowNow();
  if (!row) {
    kit().status(t('evfin.err.curved'), true);
    return Promise.resolve();
  }
  const sideName = (side: Side) => (row.room[side] ? t('evfin.side.room', { room: row.room[side].name }) : t('evfin.side.out'));
  const choices = finishChoices(kit());
  const tiles = h('input', { type: 'checkbox', checked: drawing.tiles, onchange: () => void (drawing.tiles = tiles.checked) });
  return openFaceEditor({
    title: t('evfin.title', { name: row.name }),
    hint: t('evfin.hint'),
    tools: [
      optionField(t('evfin.side'), selectInput((['left', 'right'] as const).map((side) => [side, sideName(side)]), face, 'finface', (side) => void (face = side as Side))),
      optionField(t('evfin.type'), selectInput(choices, drawing.type, 'fintype', (id) => void (drawing.type = id))),
      optionField(t('evfin.show'), tiles),
    ],
    busy: () => kit().S.busy || kit().S.reloading,
    read: () => {
      const now = rowNow();
      return now ? finishFace(kit, now, face) : null;
    },
  });
}

/**
 * Builds one reading of a face: its parts are drawn from the model as it is now, and the handlers
 * close over the same rectangles. Changes are functions of the document at the time of writing, so
 * they carry over what else it holds.
 */
function finishFace(kit: () => DrawKit, row: FinishedWall, face: Side): Face {
  const { wall } = row;
  const doc = readWallFinishes(kit().writer());
  const [e0, e1] = row.extent[face];
  // seen from its left, a wall runs from right to left
  const way = face === 'right' ? 1 : -1;
  // Drawn x is station times way: seen from the left, stations 1000 to 3000 lie at x -1000 to
  // -3000. Multiplying by way again turns x back into a station. The fifth point closes the
  // outline.
  const corners = ({ s0, s1, v0, v1 }: FaceRect): Point[] => [[s0 * way, v0], [s1 * way, v0], [s1 * way, v1], [s0 * way, v1], [s0 * way, v0]];
  const own = surfaces({ ...doc, faces: doc.faces.filter((each) => each.wall === wall.guid && each.face === face) }, [row]).filter(({ lost }) => !lost);
  const write = (change: (now: WallFinishesDoc) => WallFinishesDoc) => kit().commit(wallFinishOp(change), { label: t('evfin.what'), verb: t('model.verb.changed') });

  /// A place on the face, brought to what lies near it.
  const caught = ([x, v]: Point, but?: string): Point => {
    // The zone being resized is left out, or its side would be caught by its own old line and
    // could not move by less than NEAR.
    const others = own.filter(({ zone }) => zone.id !== but).map(({ rect }) => rect);
    return [toLine(x * way, faceLines(row, face, others, false), NEAR), toLine(v, faceLines(row, face, others, true), NEAR)];
  };

  const resized = ({ zone, rect }: Surface, handle: string, from: Point, to: Point): FaceRect => {
    // Handled first, since 'move' contains an 'e' and would pass for the east side below. The way
    // moved is rounded, not the sides, so the zone keeps its size.
    if (handle === 'move') {
      const [ds, dv] = [rounded((to[0] - from[0]) * way), rounded(to[1] - from[1])];
      return { s0: rect.s0 + ds, s1: rect.s1 + ds, v0: rect.v0 + dv, v1: rect.v1 + dv };
    }
    const [s, v] = caught(to, zone.id);
    // A corner handle such as 'ne' matches two of the tests and moves two sides. Each side stops
    // 50 mm short of the opposite one, so the rectangle cannot turn inside out: with s0 at 1000, a
    // pull of s1 to 900 gives 1050.
    const next = { ...rect };
    // east is where x grows
    if (handle.includes(way > 0 ? 'e' : 'w')) next.s1 = Math.max(s, rect.s0 + 50);
    if (handle.includes(way > 0 ? 'w' : 'e')) next.s0 = Math.min(s, rect.s1 - 50);
    if (handle.includes('n')) next.v1 = Math.max(v, rect.v0 + 50);
    if (handle.includes('s')) next.v0 = Math.min(v, rect.v1 - 50);
    return next;
  };
  const set = (zone: Zone, changes: Partial<Zone>) => write((now) => ({ ...now, faces: now.faces.map((each) => ({ ...each, zones: each.zones.map((one) => (one.id === zone.id ? { ...one, ...changes } : one)) })) }));
  const place = ({ zone }: Surface, { s0, s1, v0, v1 }: FaceRect) => {
    const [low, high] = [Math.max(0, v0), Math.min(wall.height, v1)];
    const { anchor, d0, d1 } = spanZone(zone.kind, Math.max(e0, s0), Math.min(e1, s1), low, high, wall.len);
    // The rectangle is cut to the face before it is stored: on a face from 0 to 5000, 4500 to 5300
    // becomes 4500 to 5000. `top` is kept only while the upper edge is within 1 mm of the wall's
    // height, and is never switched on here.
    return set(zone, { kind: 'custom', anchor, d0, d1, v0: low, v1: high, top: zone.top && Math.abs(high - wall.height) < 1 });
  };

  const laid = drawing.tiles ? own.flatMap((surface) => (surface.type.tile ? [setOut(surface.rect, surface.holes, surface.type.tile, surface.zone.setout, openingRects(surface))] : [])) : [];
  // Stations and heights alternate, and only the stations are mirrored.
  const flat = (segs: readonly number[]) => segs.map((value, i) => (i % 2 ? value : value * way));
  const parts: FacePart[] = [
    { id: 'body', as: 'body', title: '', points: corners({ s0: e0, s1: e1, v0: 0, v1: wall.height }).slice(0, 4) },
    ...own.map((surface): FacePart => ({ id: `${surface.zone.id} move`, as: 'opening', title: surface.zone.name || surface.type.name, color: colourOf(surface.type), points: corners(surface.rect) })),
    ...laid.flatMap(({ jointLines }): FacePart[] => (jointLines.length ? [{ id: '', as: 'lines', title: '', points: [], segs: flat(jointLines) }] : [])),
    ...row.openings.map(({ rect }): FacePart => ({ id: '', as: 'mark', title: '', points: corners(rect) })),
    ...own.flatMap(({ zone, rect }) => HANDLES.map((handle): FacePart => ({ id: `${zone.id} ${handle}`, as: 'grip', title: zone.name, points: [gripAt(corners(rect), handle)] }))),
  ];
  const find = (id: string) => {
    // Part ids are a zone id, a space and a handle; cutting at the last space lets the zone id
    // hold spaces itself. 'body' has none and is looked up as 'bod', so it counts as bare wall
    // unless a zone is called that.
    const at = id.lastIndexOf(' ');
    return { surface: own.find(({ zone }) => zone.id === id.slice(0, at)), handle: id.slice(at + 1) };
  };

  return {
    parts,
    drag(id, from, to) {
      const { surface, handle } = find(id);
      if (surface) {
        const next = resized(surface, handle, from, to);
        return { shape: corners(next), write: () => place(surface, next) };
      }
      // A drag that does not start on a zone draws a new one. The sorted values serve the preview;
      // nothing is committed until `write` is called.
      const [a, b] = [caught(from), caught(to)];
      const [s0, s1] = [a[0], b[0]].sort((p, q) => p - q);
      const [v0, v1] = [a[1], b[1]].sort((p, q) => p - q);
      return { shape: corners({ s0, s1, v0, v1 }), write: () => drawZone(kit(), row, face, a, b) };
    },
    add: () => {},
    remove(id) {
      const { surface } = find(id);
      if (surface) write((now) => withoutZone(now, surface.zone.id));
    },
    fields(id) {
      const { surface } = find(id);
      return surface ? zoneFields(surface) : [];
    },
  };

  function zoneFields(surface: Surface): HTMLElement[] {
    const { zone, rect, type } = surface;
    const refused = () => kit().status(t('model.err.length'), true);
    const length = (label: string, key: string, value: number, change: (mm: number) => unknown) => optionField(t(label), lengthInput(value, `fz${key}`, change, { zero: true, refused }));
    // Stands in for a zone without a setout of its own. Changing one of the choices below stores
    // all of it with the zone.
    const setout: Setout = zone.setout ?? { start: { kind: 'corner', corner: 'bl' }, direction: 'horizontal', pattern: 'grid', shift: 0.5 };
    // Seen from the left, 'bl' shows as 'br'; 'centre' ends in neither letter and stays. Swapping
    // twice gives the first name back, so seen() serves both to show a corner and to store the
    // chosen one.
    const start = setout.start.kind === 'corner' ? (setout.start.corner ?? 'bl') : setout.start.kind;
    // a corner is named as it is seen
    const seen = (corner: string) => (way > 0 ? corner : corner.replace(/[lr]$/, (side) => (side === 'l' ? 'r' : 'l')));
    const net = netRects(surface).reduce((sum, each) => sum + rectArea(each), 0);
    const count = type.tile ? setOut(rect, surface.holes, type.tile, zone.setout, openingRects(surface)).tiles : 0;
    const button = (label: string, run: () => unknown) => h('button', { type: 'button', class: 'button small', onclick: run }, t(label));
    const finishes = offeredFinishes(kit().writer());
    // A new width keeps the edge that is on the left as seen: from the wall's left side, 1000 to
    // 3000 set to 1500 wide becomes 1500 to 3000. A new height keeps the bottom, and a new bottom
    // keeps the height.
    return [
      optionField(t('evfin.type'), selectInput(finishes.map(({ id, name }) => [id, name]), zone.type, 'fztype', (id) => {
        const finish = finishes.find((each) => each.id === id)!;
        write((now) => {
          // Added in the same change as the zones that will refer to it, so the document never
          // names a type it lacks.
          const known = now.types.some((each) => each.id === id) ? now : withType(now, typeOfFinish(finish));
          return { ...known, faces: known.faces.map((each) => ({ ...each, zones: each.zones.map((one) => (one.id === zone.id ? { ...one, type: id } : one)) })) };
        });
      })),
      length('evfin.f.width', 'w', rect.s1 - rect.s0, (mm) => place(surface, way > 0 ? { ...rect, s1: rect.s0 + mm } : { ...rect, s0: rect.s1 - mm })),
      length('evfin.f.height', 'h', rect.v1 - rect.v0, (mm) => place(surface, { ...rect, v1: rect.v0 + mm })),
      length('evfin.f.bottom', 'v', rect.v0, (mm) => place(surface, { ...rect, v0: mm, v1: mm + rect.v1 - rect.v0 })),
      ...(type.tile
        ? [
            optionField(t('evfin.f.start'), selectInput(['bl', 'br', 'tl', 'tr', 'centre'].map((each) => [each, t(`evfin.start.${each}`)]), seen(start), 'fzstart', (value) =>
              set(zone, { setout: { ...setout, start: value === 'centre' ? { kind: 'centre' } : { kind: 'corner', corner: seen(value) } } }))),
            optionField(t('evfin.f.pattern'), selectInput((['grid', 'brick', 'diagonal'] as const).map((each) => [each, t(`fin.pattern.${each}`)]), setout.pattern, 'fzpattern', (pattern) =>
              set(zone, { setout: { ...setout, pattern: pattern as Setout['pattern'] } }))),
            optionField(t('evfin.f.direction'), selectInput((['horizontal', 'vertical'] as const).map((each) => [each, t(`evfin.direction.${each}`)]), setout.direction, 'fzdirection', (direction) =>
              set(zone, { setout: { ...setout, direction: direction as Setout['direction'] } }))),
          ]
        : []),
      h('span', null, count ? t('evfin.net.tiles', { area: fmtArea(net, getDisplayUnits()), n: count }) : fmtArea(net, getDisplayUnits())),
      ...(own.length > 1 ? [button('evfin.front', () => write((now) => withZoneMoved(now, wall.guid, face, zone.id, 'up')))] : []),
      button('evfin.remove', () => write((now) => withoutZone(now, zone.id))),
    ];
  }
}

/// Corners run from the start of the face; seen from its left they lie the other way round.
function gripAt(points: readonly Point[], handle: string): Point {
  const [xs, ys] = [0, 1].map((axis) => points.map((p) => p[axis]));
  // A handle without a letter for an axis sits in the middle of it. For x -3000 to -1000 and y 0
  // to 2400, 'ne' is at (-1000, 2400) and 'n' at (-2000, 2400). Only the extremes count, so
  // mirrored corners need no other treatment.
  const at = (all: readonly number[], low: string, high: string) => (handle.includes(high) ? Math.max(...all) : handle.includes(low) ? Math.min(...all) : (Math.min(...all) + Math.max(...all)) / 2);
  return [at(xs, 'w', 'e'), at(ys, 's', 'n')];
}
