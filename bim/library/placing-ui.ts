/// An item in the hand: it follows the pointer in the plan and in 3D, goes to the wall near it, and is placed with
/// every click until Escape.

import { BufferAttribute, BufferGeometry, EdgesGeometry, Matrix4 } from 'three';
import type { Point } from '../../base/plane';
import type { HalvynContext } from '../core/state';
import { createOptions, type Choices } from '../plan/tools/options-ui';
import { rememberItem } from '../edit/clipboard/clipboard-ui';
import type { Placing } from '../edit/modify/placing-tool-ui';
import { pasteMove } from '../model/moving/motions';
import { apply } from '../ifc/geometry/math';
import type { DrawKit } from '../plan/draw/kit';
import type { Body, LibraryItem, PlanEntity } from '../write/library-item';
import { bodyBox, polyPoints } from '../write/library-item';
import { turnOf } from '../write/placer';
import { undersideAt } from './overhead-ui';
import type { BlockPull } from './blocks';
import { cleanConnectors } from './joins';
import { heldAt, insertionOf, neighbours } from './neighbours-ui';
import { registerUse } from './online';
import { hangingHeight, placeItem, type HeldItem } from './placed';

const OPEN_HEIGHT = 2438.4; // mm, 8 ft: a room under nothing

export interface ItemSizes {
  choices: Choices; // of the item in the hand
  value: string;
  take(value: string): HeldItem;
}

/// Whether items go to walls; the person's choice stays for the next one.
const settings = { walls: true };

export function holdItem(app: HalvynContext, kit: () => DrawKit, first: HeldItem, sizes?: ItemSizes): void {
  const { t } = app;
  let held = first;
  let size = sizes?.value ?? '';
  const stand = neighbours(kit);
  let pull: BlockPull | null = null; // of the spot shown last

  const options = createOptions(kit, () => [
    ...(sizes && sizes.choices.length > 1
      ? [{
          kind: 'choice' as const, id: 'size', label: t('library.size'), choices: sizes.choices, value: size,
          set(value: string) {
            size = value;
            held = sizes.take(value);
            start();
          },
        }]
      : []),
    ...(held.free || held.ceiling ? [] : [{ kind: 'switch' as const, id: 'walls', label: t('library.walls'), tip: t('library.walls.tip'), value: settings.walls, set: (on: boolean) => void (settings.walls = on) }]),
  ]);

  const put = (from: Point, p: Point, turn: number): boolean => {
    const { S, storeyMatrix, commit, level, kb } = kit();
    const matrix = storeyMatrix(S.level);
    if (!matrix || !level) return (app.status(t('place.err.nolevel'), true), false);
    const { item } = held;
    const [x, y, floor] = apply(matrix, ...pasteMove(from, p, turn).pt([0, 0]), 0);
    const z = held.ceiling ? hangingHeight(item, kit().ceilingZ(S.level, x, y) ?? undersideAt(app, [x, y, floor]) ?? roomHeight(kit())) : 0;
    const made = commit(placeItem(held, { storey: level.guid, x, y, z, rot: turn + turnOf(matrix) }, pull), { label: item.name, verb: t('model.verb.placed') });
    if (!made) return false;
    rememberItem({ item, meta: { library: held.meta.library ?? '', sha256: held.meta.sha256 ?? '', sourceFile: held.meta.sourceFile ?? '' } });
    S.reselect = () => [kb + made.id!];
    registerUse(held, app.cur()?.name ?? '');
    app.status(t(pull ? 'library.placed.joined' : 'library.placed', { name: item.name, no: made.itemNumber, to: pull?.targetName }), false, true);
    return true;
  };

  const start = () => {
    const { item, free, ceiling } = held;
    const connectors = cleanConnectors(item.ports);
    const box = bodyBox(item.body);
    // what stands in the room hangs at the pointer by its middle, what goes to walls by its back
    const from: Point = box && (free || ceiling) ? [box.x + box.w / 2, box.y + box.d / 2] : [0, 0];
    const z = ceiling ? hangingHeight(item, roomHeight(kit())) : 0;
    const placing: Placing = {
      label: item.name,
      icon: 'armchair',
      hint: t('library.hint'),
      ghosts: [{ segs: outlinesOf(item), arcs: [] }],
      edges: item.body ? [{ positions: edgesOf(item.body), matrix: new Matrix4().makeTranslation(0, 0, z) }] : [],
      from,
      options: options.element,
      fit(p, turn) {
        pull = null;
        const walls = settings.walls && !free && !ceiling;
        if (!walls && !connectors.length) return null;
        const [x, y] = insertionOf(from, p, turn);
        const stood = stand({ item, connectors, walls }, { x, y, rot: turn });
        ({ pull } = stood);
        return { p: heldAt(from, [stood.at.x, stood.at.y], stood.at.rot), turn: stood.at.rot };
      },
      put: (p, turn) => put(from, p, turn),
    };
    options.refresh();
    kit().ask('startPlacing', placing);
  };
  start();
}

/// As high as the floor above, or as rooms usually are.
const roomHeight = ({ level, levelAbove }: DrawKit): number => (level && levelAbove ? levelAbove.elevation - level.elevation : (level?.height ?? OPEN_HEIGHT));

/// The item's symbol as the segments of a ghost, or the box of its body.
function outlinesOf({ plan, body }: LibraryItem): number[][] {
  const lines = plan.entities.flatMap((entity: PlanEntity) => {
    if (entity.type === 'line') return [[entity.x1, entity.y1, entity.x2, entity.y2]];
    if (entity.type !== 'poly') return [];
    const points = polyPoints(entity.pts, entity.closed);
    const ends = entity.closed ? points.map((p, i) => [p, points[(i + 1) % points.length]]) : points.slice(1).map((p, i) => [points[i], p]);
    return [ends.flat(2)];
  });
  const box = lines.length ? null : bodyBox(body);
  if (!box) return lines;
  const [x0, y0, x1, y1] = [box.x, box.y, box.x + box.w, box.y + box.d];
  return [[x0, y0, x1, y0, x1, y0, x1, y1, x1, y1, x0, y1, x0, y1, x0, y0]];
}

/// The edges of a body, pairs of points in its own millimetres.
function edgesOf(body: Body): Float32Array {
  if (body.type === 'box') {
    const { x, y, z = 0, w, d, h } = body;
    const corner = (i: number) => [x + (i & 1 ? w : 0), y + (i & 2 ? d : 0), z + (i & 4 ? h : 0)];
    return new Float32Array([0, 1, 2, 3, 4, 5, 6, 7].flatMap((i) => [1, 2, 4].flatMap((bit) => (i & bit ? [] : [...corner(i), ...corner(i | bit)]))));
  }
  const geometry = new BufferGeometry().setAttribute('position', new BufferAttribute(new Float32Array(body.positions), 3)).setIndex(body.indices);
  return new EdgesGeometry(geometry, 30).getAttribute('position').array as Float32Array;
}
