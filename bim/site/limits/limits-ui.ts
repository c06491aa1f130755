/// The plot and its limits in the plan: their tools, their picture, what the properties panel says of them.

import { mix, polygonArea, distance, type Point } from '../../../base/plane';
import { iconNames } from '../../../shell/icons/icon';
import type { PropertyRow, SectionContent } from '../../core/state';
import { fmtArea, fmtLen, lenMark, parseLen, unitMark } from '../../core/units';
import { I4, invert, pointThrough } from '../../ifc/geometry/math';
import { readLevels } from '../../model/levels';
import type { Overlay } from '../../plan/canvas/plan-view';
import type { DrawExtension, DrawKit } from '../../plan/draw/kit';
import { createOptions, fieldsOf, type OptionField } from '../../plan/tools/options-ui';
import { outlineTool } from '../../plan/tools/outline-tool-ui';
import type { OwnKind } from '../../plan/tools/owned-ui';
import { reading } from '../../plan/tools/reading-ui';
import { rowsOf } from '../../plan/tools/rows-ui';
import { cornerGrips } from '../corner-grips-ui';
import { lineTool } from '../line-tool-ui';
import type { Ground } from '../terrain/ground-here-ui';
import { toWorld } from '../terrain/ground-tools-ui';
import { changePlot, LINE_PSET, placeBuildingLine, placePlot, PLOT_PSET, readBuildingLines, readPlot, removeBuildingLines, removePlot, reshapeBuildingLine, type BuildingLine, type Plot } from './plot';
import { readFloods, setFloodLevel, type Flood } from './supply';

const [plotIcon, lineIcon] = iconNames('shape', 'line-dashed');

/**
 * The same names that the two tools below give as their own and that limitKinds gives as kinds, so
 * the three have to change together.
 */
export const LIMIT_TOOLS = ['plot', 'bline'];

/**
 * A plot has no element of its own: it is a property set on the site. So mine asks readPlot, which
 * gives null for a site without an outline, and removing a plot clears its figures while the site
 * stays. Building lines are annotations, and removing them drops the annotations themselves.
 */
export const limitKinds: OwnKind[] = [
  { kind: 'plot', className: 'IFCSITE', pset: PLOT_PSET, mine: (w, id) => readPlot(w)?.id === id, label: 'plot.name', labelOnly: true, remove: removePlot },
  { kind: 'bline', className: 'IFCANNOTATION', pset: LINE_PSET, label: 'plot.line', remove: removeBuildingLines },
];

export interface LimitsHere {
  shown: boolean; // on this level
  plot: Plot | null; // outlines in the plan
  flood: Flood | null; // of the whole site
  lines: BuildingLine[];
}

/**
 * Reads the limits anew for a level and turns them from the world's axes into that level's plan.
 * Whatever is written back from here has to go through toWorld first.
 */
export const limitsHere = (kit: () => DrawKit, ground: Ground) =>
  reading(
    kit,
    (w, level): LimitsHere => {
      // A placement that cannot be inverted leaves the points as they are in the world.
      const toPlan = invert(w.storeyWorld(level)) ?? I4;
      const there = <T extends { points: Point[] }>(one: T): T => ({ ...one, points: one.points.map(pointThrough(toPlan)) });
      const plot = readPlot(w);
      // With a terrain the limits follow the ground's own visibility; without one they show on the
      // first level of readLevels only. The flood is the one without an area, as those with an
      // area hold for just a part of the site.
      return { shown: ground().terrain ? ground().shown : readLevels(w)[0]?.id === level, plot: plot && there(plot), flood: readFloods(w).find(({ area }) => !area) ?? null, lines: readBuildingLines(w).map(there) };
    },
    { shown: false, plot: null, flood: null, lines: [] },
  );

/**
 * Side i of a closed outline runs from corner i to the next, the last one back to corner 0, which
 * is also the order of the setbacks. Corners a, b, c give ab, bc, ca when closed, and ab, bc when
 * open.
 */
const sidesOf = (points: readonly Point[], closed: boolean) => points.slice(closed ? 0 : 1).map((p, i): [Point, Point] => (closed ? [p, points[(i + 1) % points.length]] : [points[i], p]));

/// The number of each side of a picked plot, by which the properties name its setback.
const sideNumbers = (kit: () => DrawKit, here: () => LimitsHere): Overlay => (ctx, view, colours) => {
  const { plot } = here();
  if (!plot || kit().S.kind !== 'plan' || !kit().selectedKeys().includes(kit().kb + plot.id)) return;
  ctx.font = `600 11px ${colours.font}`;
  ctx.textAlign = 'center';
  ctx.textBaseline = 'middle';
  const ring = plot.points.map(view.toScreen);
  // The sign comes from the ring as it lies on the screen, so the numbers fall outside whichever
  // way round the plot was drawn. With a radius of 9 px, a disc set 18 px out keeps 9 px clear of
  // its side.
  const out = Math.sign(polygonArea(ring)) * 18; // px beside the line
  sidesOf(ring, true).forEach(([a, b], i) => {
    // A side without length would divide by zero; with 1 its number sits on the corner itself.
    const long = distance(a, b) || 1;
    const [mx, my] = mix(a, b, 0.5);
    const [x, y] = [mx + ((b[1] - a[1]) / long) * out, my - ((b[0] - a[0]) / long) * out];
    ctx.beginPath();
    ctx.arc(x, y, 9, 0, 2 * Math.PI);
    ctx.fillStyle = colours.sheet;
    ctx.fill();
    ctx.strokeStyle = colours.action;
    ctx.lineWidth = 1.5;
    ctx.stroke();
    ctx.fillStyle = colours.action;
    // Counted from 1, as limitSection does when it labels the setback rows.
    ctx.fillText(String(i + 1), x, y + 0.5);
  });
};

/**
 * Call it once for a kit: each call adds another overlay, and nothing here takes one away. The
 * overlay asks here() at each painting, so it needs no refresh of its own.
 */
export function limitPicture(kit: () => DrawKit, here: () => LimitsHere, working: () => boolean): DrawExtension {
  kit().pv.overlays.push(sideNumbers(kit, here)); // they come and go with what is picked
  return {
    tools: [],
    // Claims the building lines alone; the plot's key is that of the site.
    ownKeys(keys, keyBase) {
      for (const { id } of here().lines) keys.add(keyBase + id);
    },
    scene(scene) {
      // The limits are also drawn while working() holds, even on a level that would not show them.
      if (!(here().shown || working()) || kit().S.kind !== 'plan') return;
      const { kb, units } = kit();
      const { plot, lines } = here();
      if (plot) {
        const sides = sidesOf(plot.points, true);
        // One flat list of numbers, four a side: a plot with four corners gives sixteen.
        const segs = [sides.flatMap(([a, b]) => [...a, ...b])];
        // Turns each side's normal towards the inside, whatever the drawing direction, since a
        // setback is measured inwards.
        const inwards = Math.sign(polygonArea(plot.points));
        const texts = sides.flatMap(([a, b], i) => {
          const long = distance(a, b);
          if (!plot.setbacks[i] || !long) return [];
          const [nx, ny] = [(-(b[1] - a[1]) / long) * inwards, ((b[0] - a[0]) / long) * inwards];
          const [x, y] = mix(a, b, 0.5);
          // The figure stands halfway into its setback, but no nearer to the side than 450 mm:
          // 3000 gives 1500, while 600 gives 450 rather than 300.
          const off = Math.max(450, plot.setbacks[i] / 2);
          return [{ at: [x + nx * off, y + ny * off] as Point, text: lenMark(plot.setbacks[i], units), size: 350 }];
        });
        scene.symbols.push({ key: kb + plot.id, ground: true, lines: segs, pickLines: segs, texts, pen: { w: 1.8, dash: 'dashdot', color: 'ink' } });
      }
      for (const { id, points, closed } of lines) {
        // An open line gets no side from its last point back to its first.
        const segs = [sidesOf(points, closed).flatMap(([a, b]) => [...a, ...b])];
        scene.symbols.push({ key: kb + id, ground: true, dashed: segs, pickLines: segs, pen: { w: 1.5, dash: 'dashed', color: 'layer-red' } });
      }
    },
  };
}

/**
 * The settings live as long as the tool, so the next plot starts with the way, setback and height
 * chosen last. Lengths are in millimetres, and a height of 0 means no limit.
 */
export function plotTool(kit: () => DrawKit): DrawExtension {
  const { t } = kit();
  const settings = { way: 'corners' as 'corners' | 'rect', setback: 3000, height: 0 };
  const options = createOptions(kit, (): OptionField[] => {
    const { choice, length } = fieldsOf(settings);
    return [
      choice('way', t('floor.way'), (['corners', 'rect'] as const).map((way) => [way, t(`floor.way.${way}`)])),
      length('setback', t('plot.setback'), 0),
      { ...length('height', t('plot.height'), 0), none: t('plot.height.none'), tip: t('plot.height.tip') } as OptionField,
    ];
  });
  return outlineTool(kit, {
    tool: 'plot',
    face: () => ({ label: t('plot.name'), icon: plotIcon }),
    options,
    rectangle: () => settings.way === 'rect',
    refused: 'plot.err.outline',
    finish(points) {
      const { setback, height } = settings;
      // placePlot may refuse the outline or the setbacks, so what follows depends on whether the
      // commit gave a result.
      const done = !!kit().commit(placePlot({ points: toWorld(kit(), points), setback, height }), { label: t('plot.name'), verb: t('model.verb.placed') });
      if (done) {
        // a site has one, whose sides can now be given setbacks of their own
        kit().S.reselect = () => [kit().kb + (readPlot(kit().writer())?.id ?? 0)];
        // Waits until the running code has ended, so that the tool is not changed while finish is
        // still at work in it.
        queueMicrotask(() => kit().setTool('select'));
      }
      return done;
    },
  });
}

/**
 * The line may end where it began: placeBuildingLine takes more than three points whose ends lie
 * within 0.5 mm of each other as a ring, and drops the repeated last one.
 */
export function buildingLineTool(kit: () => DrawKit): DrawExtension {
  const { t } = kit();
  return lineTool(kit, {
    tool: 'bline',
    closes: true,
    face: () => ({ label: t('plot.line'), icon: lineIcon, hint: t('plot.line.hint') }),
    finish: (points) => !!kit().commit(placeBuildingLine(toWorld(kit(), points)), { label: t('plot.line'), verb: t('model.verb.placed') }),
  });
}

/// The corners of a picked plot, or of a building line that was drawn.
export const limitGrips = (kit: () => DrawKit, here: () => LimitsHere): DrawExtension =>
  cornerGrips(kit, (id) => {
    const { plot, lines } = here();
    const { t, kb, commit } = kit();
    const meta = { verb: t('model.verb.changed'), select: [kb + id] };
    // Only the points are passed, so setbacks and height stay and the derived line is worked out
    // again. changePlot refuses another number of corners, because each setback belongs to a side.
    if (plot?.id === id) return { points: plot.points, closed: true, change: (points) => void commit(changePlot({ points: toWorld(kit(), points) }), { label: t('plot.name'), ...meta }) };
    // A derived line gets no grips: it follows from the setbacks, and reshapeBuildingLine would
    // not find it.
    const line = lines.find((each) => each.id === id && !each.derived);
    return line ? { ...line, change: (points) => void commit(reshapeBuildingLine(line.guid, toWorld(kit(), points)), { label: t('plot.line'), ...meta }) } : null;
  });

/// Empty where no water comes.
function floodRow(kit: DrawKit, flood: Flood | null): PropertyRow {
  const { t, units } = kit;
  return {
    label: t('flood.level'),
    value: flood ? fmtLen(flood.level, units) : '',
    unit: units === 'ftin' ? '' : unitMark(units),
    edit(typed) {
      // An emptied field gives null, which takes the level away; text that is no length gives a
      // number that is not finite and is reported without a commit.
      const level = typed.trim() ? parseLen(typed, units) : null;
      if (level !== null && !Number.isFinite(level)) kit.status(t('model.err.length'), true);
      else kit.commit(setFloodLevel({ level }), { label: t('flood.name'), verb: t('model.verb.changed'), select: kit.selectedKeys() });
    },
  };
}

export function limitSection(kit: DrawKit, { plot, flood, lines }: LimitsHere, ids: ReadonlySet<number>): SectionContent[] | null {
  const { t, units } = kit;
  const yes = (on: boolean) => t(on ? 'prop.yes' : 'prop.no');
  // The plot's rows appear only when it is picked alone. Picked with anything else, it falls
  // through to the lines below, where its id matches none and the section is null.
  if (plot && ids.size === 1 && ids.has(plot.id)) {
    const rows = rowsOf<Plot, Parameters<typeof changePlot>[0]>(kit, [plot], t('plot.name'), (_, changes) => changePlot(changes));
    const { setbacks } = plot;
    // One shared setback shows as a figure. Differing ones leave the row blank and marked as
    // mixed, yet a length typed there still goes to all sides.
    const same = setbacks.every((each) => each === setbacks[0]);
    const all = rows.length('plot.setback.all', () => setbacks[0], (mm) => ({ setbacks: setbacks.map(() => mm) }), 0);
    // A height of 0 is shown as blank, and a blank typed in is handed on as 0, so clearing the
    // field lifts the limit.
    const height = rows.length('plot.height', (each) => each.height, (mm) => ({ height: mm }), 0);
    return [{
      id: PLOT_PSET,
      title: t('plot.name'),
      rows: [
        { label: t('plot.area'), value: fmtArea(Math.abs(polygonArea(plot.points)), units) },
        { ...height, ...(plot.height ? {} : { value: '' }), tip: t('plot.height.tip'), edit: (typed) => height.edit?.(typed.trim() || '0') },
        { ...floodRow(kit, flood), tip: t('flood.level.tip') },
        ...(flood ? [rowsOf<Flood, number>(kit, [flood], t('flood.name'), (_, freeboard) => setFloodLevel({ freeboard })).length('flood.freeboard', ({ freeboard }) => freeboard, (mm) => mm, 0)] : []),
        same ? all : { ...all, value: '', mixed: true },
        ...setbacks.map((_, i) => ({ ...rows.length('plot.setback.side', () => setbacks[i], (mm) => ({ setbacks: setbacks.with(i, mm) }), 0), label: t('plot.setback.side', { n: i + 1 }) })),
      ],
    }];
  }
  const picked = lines.filter(({ id }) => ids.has(id));
  // Something else among the picked things means no section at all, rather than one that speaks
  // for a part of them.
  if (!picked.length || picked.length !== ids.size) return null;
  return [{
    id: LINE_PSET,
    title: t('plot.line'),
    rows: [
      { label: t('plot.closed'), value: yes(picked.every(({ closed }) => closed)) },
      { label: t('plot.line.derived'), value: yes(picked.some(({ derived }) => derived)) },
    ],
  }];
}
