/// The cutter tool, cutters in the plan, and what the properties say of them.

import { dispose, type Dispose } from '../../../base/dispose';
import { subtractPolygons } from '../../../base/overlay';
import { TAU, turned, type Point } from '../../../base/plane';
import { iconNames } from '../../../shell/icons/icon';
import type { HalvynContext, Picked, SectionContent } from '../../core/state';
import { either } from '../../plan/tools/either-ui';
import { createOptions, fieldsOf, type OptionField } from '../../plan/tools/options-ui';
import { outlineTool } from '../../plan/tools/outline-tool-ui';
import { ownedElements } from '../../plan/tools/owned-ui';
import { reading } from '../../plan/tools/reading-ui';
import { rowsOf } from '../../plan/tools/rows-ui';
import { spotTool } from '../../plan/tools/spot-tool-ui';
import { addTool } from '../../plan/tools/tool-command-ui';
import type { Vec3 } from '../../ifc/geometry/math';
import type { DrawExtension, DrawKit } from '../../plan/draw/kit';
import type { PlanScene } from '../../plan/scene/scene';
import { convexHull } from '../../write/library-item';
import { op } from '../../write/operation';
import { addCutter, changeCutter, cornersOf, CUTTER_PSET, failedOf, readCutters, removeCutters, type Cutter, type CutterChanges, type CutterShape, type CutterSpec } from './cutters';

const [cutterIcon] = iconNames('cube-off');
/**
 * Tolerance for cutting wall outlines in the plan.
 */
const SNAP = 0.1; // mm
const SHAPES: readonly CutterShape[] = ['box', 'cylinder', 'outline'];

const removeOp = (guids: readonly string[]) => op((w) => removeCutters(w, guids));
/**
 * The answer names the cutter as id and as ids, the same form that addOp gives.
 */
const changeOp = (guid: string, changes: CutterChanges) =>
  op((w) => {
    const { id } = changeCutter(w, guid, changes);
    return { id, ids: [id] };
  });
const addOp = (spec: CutterSpec) =>
  op((w) => {
    const { id } = addCutter(w, spec);
    return { id, ids: [id] };
  });

/**
 * Two tools share one set of settings: a click places a box or cylinder, an outline is drawn point
 * by point. Sizes stay from one cutter to the next.
 */
function cutterTool(kit: () => DrawKit): DrawExtension {
  // The kit is asked for at once here, so it has to exist when the cutters are installed.
  const { t } = kit();
  // Lengths are in mm, the angle in degrees.
  const settings = { shape: 'box' as CutterShape, width: 1000, depth: 1000, diameter: 300, height: 1000, above: 0, angle: 0, only: false };
  const options = createOptions(kit, (): OptionField[] => {
    // The fields follow the chosen shape: a box has two sides, a cylinder a diameter, an outline
    // neither. The height above the storey may be negative, and the choice to cut only selected
    // elements is offered while something is selected.
    const { choice, length, flag } = fieldsOf(settings);
    return [
      choice('shape', t('struct.shape'), SHAPES.map((shape) => [shape, t(`cutter.shape.${shape}`)])),
      ...(settings.shape === 'box' ? [length('width', t('struct.width')), length('depth', t('struct.depth'))] : settings.shape === 'cylinder' ? [length('diameter', t('struct.diameter'))] : []),
      length('height', t('struct.height')),
      length('above', t('cutter.above'), -Infinity),
      ...(kit().selectedKeys().length ? [flag('only', t('cutter.only'))] : []),
    ];
  });
  // The points are relative to the spot, and stay empty for a box or cylinder. False means that
  // nothing was placed, either because no level is open or because the commit gave nothing.
  const place = ([x, y]: Point, points: Point[] = []): boolean => {
    const { level, commit, selectedKeys, writer, kb } = kit();
    if (!level) return false;
    const w = writer();
    // Keys in the plan are line numbers raised by kb, so it is taken off before the GUID is looked
    // up. Keys without one drop out.
    const targets = settings.only ? selectedKeys().flatMap((key) => w.guidOf(key - kb) ?? []) : [];
    const { shape, width, depth, diameter, height, above, angle } = settings;
    return !!commit(addOp({ shape, width, depth, diameter, height, points, storey: level.guid, origin: [x, y, above], angles: [0, 0, angle], targets }), { label: t('model.cutter'), verb: t('model.verb.placed') });
  };
  const face = () => ({ label: t('model.cutter'), icon: cutterIcon });
  const spot = spotTool(kit, {
    tool: 'cutter',
    snaps: true,
    face: () => ({ ...face(), hint: t('cutter.hint') }),
    options,
    click: (p) => void place(p),
    show(overlay, [x, y]) {
      const { shape, width, depth, diameter, angle } = settings;
      // Corners are laid about the pointer and then turned: 1000 by 600 gives 500 and 300 to
      // either side. A circle looks the same at any angle, so it is not turned.
      const outline = shape === 'cylinder' ? circle(diameter / 2) : ([[-1, -1], [1, -1], [1, 1], [-1, 1]] as Point[]).map(([i, j]): Point => turned([(i * width) / 2, (j * depth) / 2], (angle * Math.PI) / 180));
      overlay.walls.push(outline.map(([dx, dy]): Point => [x + dx, y + dy]));
    },
    // Goes 0, 45, 90, 135 and back to 0, as half a turn brings a rectangle onto itself.
    turn: () => void (settings.angle = (settings.angle + 45) % 180),
  });
  const drawn = outlineTool(kit, {
    tool: 'cutter',
    face,
    options,
    // The first point drawn becomes the origin and the others are measured from it: 2000, 1000 and
    // 3000, 1000 become 0, 0 and 1000, 0.
    finish: ([origin, ...rest]) => place(origin, [origin, ...rest].map(([x, y]): Point => [x - origin[0], y - origin[1]])),
  });
  // Asked by function, so a change of shape in the options switches the tool at once.
  return either(() => (settings.shape === 'outline' ? drawn : spot), [spot, drawn]);
}

/**
 * A ring of 32 corners, 11.25 degrees apart, beginning on the x axis; the first corner is not
 * repeated at the end.
 */
const circle = (r: number): Point[] => Array.from({ length: 32 }, (_, i): Point => [r * Math.cos((i * TAU) / 32), r * Math.sin((i * TAU) / 32)]);

/// The plan shows where a cutter lies, dashed.
function footprint(cutter: Cutter): Point[] {
  const [x, y] = cutter.origin;
  // Tilted about x or y, a circle or outline no longer has its own form when seen from above.
  const upright = !cutter.angles[0] && !cutter.angles[1];
  const about = ([px, py]: Point): Point => {
    // Turned about its own origin first, then moved; the other way round it would swing about the
    // storey's origin.
    const [dx, dy] = turned([px, py], (cutter.angles[2] * Math.PI) / 180);
    return [x + dx, y + dy];
  };
  if (upright && cutter.shape === 'cylinder') return circle(cutter.diameter / 2).map(about);
  if (upright && cutter.shape === 'outline') return cutter.points.map(about);
  // Boxes, and whatever is tilted, get the hull around their corners with the heights left out.
  return convexHull(cornersOf(cutter).map(([px, py]): Point => [px, py]));
}

export function installCutters(app: HalvynContext, kit: () => DrawKit): Dispose {
  const { t } = app;
  // Cutters of the open storey, for the dashed outlines and the properties. The walls need all of
  // them, since a cutter placed on another storey can reach through this plan's cut.
  const here = reading(kit, (w, level): Cutter[] => readCutters(w).filter(({ storey }) => w.byGuid(storey) === level), []);
  const all = reading(kit, (w): Cutter[] => readCutters(w), []);
  // The model's drawing part must be in place before this runs, as its absence is not checked for.
  const { extend } = app.ST.modelUi!;
  /// Walls as they are where the plan cuts them.
  const open = (scene: PlanScene) => {
    const { level, S } = kit();
    const found = all().flatMap((cutter) => {
      const base = S.data?.levels.find(({ guid }) => guid === cutter.storey);
      // The cutter's underside, measured from the open level: 2800 above a storey at 0 is -200 for
      // a level at 3000, and a height of 1500 reaches up to 1300. Tilted cutters and unknown
      // levels give NaN, which fails both comparisons and so leaves them out.
      const low = base && level && !cutter.angles[0] && !cutter.angles[1] ? base.elevation - level.elevation + cutter.origin[2] : NaN;
      return low < scene.cutZ && scene.cutZ < low + cutter.height ? [{ cutter, outline: footprint(cutter) }] : [];
    });
    if (!found.length) return;
    scene.walls = scene.walls.map((wall) => {
      // Curved walls stay whole in the plan too, as syncCutters makes no openings in them.
      const through = found.filter(({ cutter }) => !wall.bulge && (cutter.targets === 'all' || cutter.targets.includes(wall.guid))).map(({ outline }) => outline);
      // A wall already in pieces is cut further piece by piece; an uncut one starts from its full
      // outline. Starting from the outline each time would fill gaps made before.
      const pieces = through.length ? (wall.pieces.length ? wall.pieces : [wall.poly]).flatMap((piece) => subtractPolygons(piece, through, SNAP).map(({ poly }) => poly)) : wall.pieces;
      // Changed walls are copies, so the wall objects that the scene came with stay as they were.
      return through.length ? { ...wall, pieces } : wall;
    });
  };
  // Adds drawing and no tool; the tool itself is registered at the end.
  extend({
    tools: [],
    scene(scene) {
      open(scene);
      for (const cutter of here()) {
        const ring = footprint(cutter);
        // Each dash line is four numbers, from one corner to the next. The remainder leads the
        // last corner back to the first.
        scene.symbols.push({ key: kit().kb + cutter.id, dashed: ring.map((p, i) => [...p, ...ring[(i + 1) % ring.length]]) });
      }
    },
  });
  extend(ownedElements(kit, [{ kind: 'cutter', className: 'IFCGROUP', pset: CUTTER_PSET, label: 'model.cutter', remove: removeOp }]));

  const section = ({ entry, ids }: Picked): SectionContent | null => {
    const picked = entry === app.cur() ? here().filter(({ id }) => ids.includes(id)) : [];
    // Shown only when the whole selection consists of cutters on the open storey; one wall among
    // them hides the section.
    if (!picked.length || picked.length < ids.length) return null;
    const rows = rowsOf<Cutter, CutterChanges>(kit(), picked, t('model.cutter'), ({ guid }, changes) => changeOp(guid, changes));
    // Sizes are offered when all picked cutters have the shape they belong to, so a box and a
    // cylinder together show just the height.
    const every = (shape: CutterShape) => picked.every((cutter) => cutter.shape === shape);
    // Replaces one angle and keeps the other two from the first picked cutter. That is right for a
    // single cutter, and the rows below use it for no more than one.
    const turn = (axis: 0 | 1 | 2, label: string) => rows.number(label, ({ angles }) => angles[axis], (value) => ({ angles: picked[0].angles.map((angle, at) => (at === axis ? value : angle)) as Vec3 }), [-360, 360], '°');
    // Summed over the selection; at 0 the row is left out.
    const failed = picked.reduce((sum, { id }) => sum + failedOf(kit().writer(), id).length, 0);
    // Among these rows, the choice of what is cut works one way: "all" lifts the limit, while
    // "some" changes nothing, because no list of elements is at hand here.
    return {
      id: CUTTER_PSET,
      title: t('model.cutter'),
      rows: [
        ...(every('box') ? [rows.length('struct.width', ({ width }) => width, (width) => ({ width })), rows.length('struct.depth', ({ depth }) => depth, (depth) => ({ depth }))] : []),
        ...(every('cylinder') ? [rows.length('struct.diameter', ({ diameter }) => diameter, (diameter) => ({ diameter }))] : []),
        rows.length('struct.height', ({ height }) => height, (height) => ({ height })),
        ...(picked.length === 1
          ? [rows.length('cutter.above', ({ origin }) => origin[2], (z) => ({ origin: [picked[0].origin[0], picked[0].origin[1], z] }), -Infinity), turn(0, 'cutter.turn.x'), turn(1, 'cutter.turn.y'), turn(2, 'cutter.turn.z')]
          : []),
        ...(picked.some(({ targets }) => targets !== 'all') ? [rows.choice('cutter.cuts', ({ targets }) => (targets === 'all' ? 'all' : 'some'), [['some', t('cutter.cuts.some')], ['all', t('cutter.cuts.all')]], (value) => (value === 'all' ? { targets: 'all' } : {}))] : []),
        { label: t('cutter.openings'), value: String(picked.reduce((sum, { openings }) => sum + openings.length, 0)) },
        ...(failed ? [{ label: t('cutter.failed'), value: String(failed), tip: t('cutter.failed.tip') }] : []),
      ],
    };
  };
  return dispose(
    app.properties.section({ id: 'cutter', order: 12, content: section }),
    addTool(app, kit, cutterTool(kit), { tool: 'cutter', id: 'cutter.place', label: 'model.cutter', icon: cutterIcon, group: 'building', more: true }),
  );
}
