/// A wall seen from its side: its top and bottom lines get points and slopes, and its doors, windows and openings are
/// moved and sized.

import { sub, type Point } from '../../../base/plane';
import { t } from '../../../shell/texts/i18n';
import { lengthInput, optionField } from '../../plan/draw/fields';
import type { DrawKit } from '../../plan/draw/kit';
import type { Operation } from '../../write/operation';
import { readWallOpenings } from '../openings/holes';
import { changeOpening, changeWallOpening } from '../openings/opening-ops';
import { setWallShape } from '../shapes/shape-ops';
import type { ProfilePoint, Wall } from '../wall';
import { addPoint, dragBox, edgeOf, movePoint, removePoint, type Box, type Edge } from './face-edits';
import { openFaceEditor, type Face, type FacePart } from './face-editor-ui';

const EDGES: readonly Edge[] = ['top', 'bottom'];
const HANDLES = ['n', 'e', 's', 'w', 'ne', 'nw', 'se', 'sw'] as const;

interface Hole extends Box {
  guid: string;
  label: string;
  write(changes: Partial<Box>): Operation;
}

export function openWallFace(kit: () => DrawKit, guid: string): Promise<unknown> {
  const wallNow = () => kit().S.data?.walls.find((wall) => wall.guid === guid);
  const first = wallNow();
  const title = t('face.wall', { name: first?.mark || first?.name || first?.typeName || '' });
  return openFaceEditor({
    title,
    hint: t('face.wall.hint'),
    busy: () => kit().S.busy || kit().S.reloading,
    read: () => {
      const { writer, openingsIn } = kit();
      const wall = wallNow();
      return wall ? faceOf(kit, wall, holesOf(wall, openingsIn(wall), readWallOpenings(writer(), [wall]))) : null;
    },
  });
}

function holesOf(wall: Wall, openings: ReturnType<DrawKit['openingsIn']>, holes: ReturnType<typeof readWallOpenings>): Hole[] {
  // their sills are kept above the storey
  const lifted = ({ sill, ...changes }: Partial<Box>) => ({ ...changes, ...(sill !== undefined && { sill: sill + wall.baseOffset }) });
  const box = ({ offset, width, sill, height }: Box): Box => ({ offset, width, sill: sill - wall.baseOffset, height });
  return [
    ...openings.map((each): Hole => ({ ...box(each), guid: each.guid, label: each.mark || t(`face.${each.kind}`), write: (changes) => changeOpening(each.guid, lifted(changes)) })),
    ...holes.map((each): Hole => ({ ...box(each), guid: each.guid, label: t('wshape.opening'), write: (changes) => changeWallOpening(each.guid, lifted(changes)) })),
  ];
}

function faceOf(kit: () => DrawKit, wall: Wall, holes: readonly Hole[]): Face {
  const edges = { top: edgeOf(wall, 'top'), bottom: edgeOf(wall, 'bottom') };
  const write = (operation: Operation) => kit().commit(operation, { label: t('wall'), verb: t('model.verb.changed') });
  const setEdge = (edge: Edge, line: ProfilePoint[]) => write(setWallShape(wall.guid, { profile: { top: null, bottom: null, ...wall.shape?.profile, [edge]: line } }));
  const corners = ({ offset, width, sill, height }: Box): Point[] => [[offset, sill], [offset + width, sill], [offset + width, sill + height], [offset, sill + height], [offset, sill]];
  const handleAt = ({ offset, width, sill, height }: Box, handle: string): Point => [
    offset + (handle.includes('e') ? width : handle.includes('w') ? 0 : width / 2),
    sill + (handle.includes('n') ? height : handle.includes('s') ? 0 : height / 2),
  ];
  // parts are named "edge top", "point top 1", "hole GUID move"
  const parse = (id: string) => {
    const [kind, name, rest = ''] = id.split(' ');
    return { kind, edge: name as Edge, i: Number(rest), handle: rest, hole: holes.find(({ guid }) => guid === name) };
  };

  const parts: FacePart[] = [
    { id: 'body', as: 'body', title: '', points: [...edges.bottom, ...edges.top.toReversed()] },
    ...holes.map((hole): FacePart => ({ id: `hole ${hole.guid} move`, as: 'opening', title: hole.label, points: corners(hole) })),
    ...EDGES.map((edge): FacePart => ({ id: `edge ${edge}`, as: 'edge', title: t(`face.${edge}`), points: edges[edge] })),
    ...holes.flatMap((hole) => HANDLES.map((handle): FacePart => ({ id: `hole ${hole.guid} ${handle}`, as: 'grip', title: hole.label, points: [handleAt(hole, handle)] }))),
    ...EDGES.flatMap((edge) => edges[edge].map((point, i): FacePart => ({ id: `point ${edge} ${i}`, as: 'grip', title: t('face.point', { edge: t(`face.${edge}`), n: i + 1 }), points: [point] }))),
  ];

  return {
    parts,
    drag(id, from, to) {
      const { kind, edge, i, handle, hole } = parse(id);
      if (hole) {
        const box = dragBox(hole, handle, sub(to, from), wall.len);
        return { shape: corners(box), write: () => write(hole.write(box)) };
      }
      if (kind === 'body') return null;
      const [, dz] = sub(to, from);
      const line = kind === 'point' ? movePoint(edges[edge], i, to) : edges[edge].map(([s, z]): ProfilePoint => [s, Math.round((z + dz) / 10) * 10]);
      return { shape: line, write: () => setEdge(edge, line) };
    },
    add(id, at) {
      const { kind, edge } = parse(id);
      const line = kind === 'edge' ? addPoint(edges[edge], at) : null;
      if (line && line.length > edges[edge].length) setEdge(edge, line);
    },
    remove(id) {
      const { kind, edge, i } = parse(id);
      if (kind !== 'point') return;
      const line = removePoint(edges[edge], i);
      if (line) setEdge(edge, line);
      else kit().status(t('face.keep2'), true);
    },
    fields(id) {
      const { kind, edge, i, hole } = parse(id);
      const refused = () => kit().status(t('model.err.length'), true);
      const field = (label: string, key: string, value: number, set: (mm: number) => unknown, any = false) =>
        optionField(t(label), lengthInput(value, `face${key}`, set, { zero: true, any, refused }));
      if (hole) {
        const set = (key: keyof Box) => (mm: number) => write(hole.write({ [key]: mm }));
        return [field('plan.offset', 'offset', hole.offset, set('offset')), field('opening.sill', 'sill', hole.sill, set('sill')), field('opening.width', 'width', hole.width, set('width')), field('opening.height', 'height', hole.height, set('height'))];
      }
      if (kind !== 'point') return [];
      const point = edges[edge][i];
      return [
        ...(i > 0 && i < edges[edge].length - 1 ? [field('face.along', 's', point[0], (mm) => setEdge(edge, edges[edge].with(i, [mm, point[1]])))] : []),
        field('face.height', 'z', point[1], (mm) => setEdge(edge, edges[edge].with(i, [point[0], mm])), true),
      ];
    },
  };
}
