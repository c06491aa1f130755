/// Drawing pipes, ducts and trays in the plan, and putting valves into them. Corners are set one after the other, each
/// at the height that the options say; a new height gives a riser. A click on a run that fits joins it, and ends the
/// drawing.

import { distance, type Point } from '../../../base/plane';
import { Refusal } from '../../../base/refusal';
import { add, mul, type Vector } from '../../../base/plane-frame';
import { ductForFlow } from '../../../engines/flow';
import { iconNames } from '../../../shell/icons/icon';
import { isMetric, lenMark } from '../../core/units';
import type { DrawExtension, DrawKit, OverlayRecord } from '../../plan/draw/kit';
import { createOptions, fieldsOf, type OptionField } from '../../plan/tools/options-ui';
import { createPen } from '../../plan/tools/pen-ui';
import { pointsOf, type Connector, type Corner } from './drawn-line';
import { valveLength, type ShortLeg } from './layout';
import { dnOf, pipeMaterials, pipeRow, pipeRows, sectionOf, type RunEnd, type RunSection } from './run';
import { addValve, conduitOd, CONDUIT_SIZES, placeRun, runDefaults } from './run-ops';
import { sides } from './run-picture-ui';
import { inHand, runNear, type NearRun, type RunsHere } from './runs-here-ui';
import { fmtSlope, parseSlope } from './slope-text';
import { RUN_DEFAULTS, type RunSpec } from './store';
import { CARRIERS, DEFAULT_CLASS, DUCT_SYSTEMS, isCarrier, joins, PIPE_SYSTEMS, systemLabel, type RunKind } from './systems';
import { INLINE, OEM_KIND, products } from './valves';

/**
 * Keeps the settings and the unfinished line in the closure of one runTool call and turns them
 * into commits. Each click goes through the pen, whose callback resolves it to a connector, a run
 * or a bare point and adds a corner. finish then makes a spec of the corners and commits it; a
 * refusal leaves the line standing and sets a flag that escape reads. The options panel edits the
 * same pipe and duct objects that the section, the preview and the spec read, so size and system
 * count for the whole line, while height counts from the next corner. Valves skip all line state
 * and commit on one click.
 */
const [pipeIcon, ductIcon, valveIcon] = iconNames('pipe', 'duct', 'valve');

const REACH = 12; // px from a run's line that a valve is put on it
const USUAL = 2600; // mm above the floor
const BELOW = 50; // mm between a run and what is over it

export interface RunTool {
  extension: DrawExtension;
  /// Starts the duct tool with a system.
  system(key: string): void;
}

/// What a run finds around it on the storey shown.
export interface Around {
  connectors(): readonly Connector[]; // free ones
  /// The floor or roof over a point, in mm above the storey; null under the sky.
  underside(p: Point): number | null;
}

export function runTool(kit: () => DrawKit, runs: RunsHere, around: Around): RunTool {
  const { t } = kit();
  const pipe = { ...RUN_DEFAULTS, ...runDefaults('pipe', 'cw'), height: USUAL, slopeAuto: true };
  const duct = { ...RUN_DEFAULTS, ...runDefaults('duct', 'supply'), kind: 'duct' as const, mat: '', height: USUAL, rate: 0 };
  const valve = { kind: 'ball' };
  let corners: Corner[] = [];
  let ends: [Connector | null, Connector | null] = [null, null];
  let refused = false; // the line as it stands
  let given = false; // the height was typed
  let short: ShortLeg | null = null;
  let hover: NearRun | null = null;

  // Null stands for the valve tool and for tools of other features; the event handlers branch on
  // it to tell drawing from placing.
  const kindNow = (): RunKind | null => (kit().S.tool === 'pipe' ? 'pipe' : kit().S.tool === 'duct' ? 'duct' : null);
  const settings = () => (kindNow() === 'duct' ? duct : pipe);
  const section = () => sectionOf(settings());
  // This replaces a module-wide function, so the tool made last is the one that answers. The
  // settings are read at each call, so a system chosen halfway through a drawing counts at once.
  inHand.now = () => {
    const kind = kindNow();
    return kind && { kind, system: settings().system };
  };

  // ---- what is set

  const put = (changes: object, into: object = settings()) => void Object.assign(into, changes);
  const choice = (id: string, label: string, value: string, choices: readonly (readonly [string, string])[], set: (value: string) => void): OptionField => ({ kind: 'choice', id, label: t(label), value, choices, set });

  // A typed height sets given, which stops the first corner from looking for a free height. The
  // flag outlives clear, so the next run starts at that height too, until the tool changes.
  // Beginning on a connector or a run can still replace the height. The least value is -Infinity
  // because drains may lie below the floor.
  const heightField = (into: { height: number }): OptionField => {
    const field = fieldsOf(into).length('height', t('mep.height'), -Infinity) as Extract<OptionField, { kind: 'length' }>;
    return { ...field, set: (mm: number) => ((given = true), field.set(mm)) };
  };

  const pipeFields = (): OptionField[] => {
    const metric = isMetric(kit().units);
    const rows = pipeRows(pipe.mat, pipe.cls);
    // Changes material or class and keeps the size if it still exists. Otherwise it takes the
    // first size whose outside diameter is no smaller than the old one, less 0.05, or else the
    // largest. With an old diameter of 1.315 and new rows at 1.125 and 1.375, the row at 1.375 is
    // taken. The old diameter comes from rows, which was read before the change; looked up
    // afterwards it would be missing.
    const sized = (changes: object) => {
      put(changes, pipe);
      const next = pipeRows(pipe.mat, pipe.cls);
      if (!next.some(({ size }) => size === pipe.size)) pipe.size = (next.find(({ od }) => od >= (rows.find(({ size }) => size === pipe.size)?.od ?? 0) - 0.05) ?? next.at(-1))?.size ?? '';
    };
    const classes = CLASSES[pipe.mat] ?? [];
    return [
      choice('system', 'mep.system', pipe.system, Object.keys(PIPE_SYSTEMS).map((key) => [key, systemLabel('pipe', key)]), (system) => put(runDefaults('pipe', system), pipe)),
      choice('mat', 'mep.mat', pipe.mat, pipeMaterials(t), (mat) => sized({ mat, cls: DEFAULT_CLASS[mat] ?? '' })),
      ...(classes.length > 1 ? [choice('cls', 'mep.cls', pipe.cls, classes.map((cls) => [cls, t(`mep.cls.${pipe.mat}`, { cls })]), (cls) => sized({ cls }))] : []),
      choice('size', 'mep.size', pipe.size, rows.map((row) => [row.size, row.label ?? (metric && row.dn ? `DN ${row.dn} (${row.size}")` : `${row.size}"`)]), (size) => put({ size }, pipe)),
      heightField(pipe),
      {
        kind: 'text',
        id: 'slope',
        label: t('mep.slope'),
        value: fmtSlope(pipe.slope, kit().units),
        set(text) {
          const slope = parseSlope(text);
          // The fall is a ratio of height to length in plan, at least 0 and below 1. A NaN fails
          // both comparisons and so ends in the message as well.
          if (slope >= 0 && slope < 1) put({ slope }, pipe);
          else kit().status(t('mep.err.slope'), true);
        },
      },
    ];
  };

  const ductFields = (): OptionField[] => {
    const { length, flag } = fieldsOf(duct);
    const carrier = isCarrier(duct.system);
    const systems = [...Object.keys(DUCT_SYSTEMS), ...Object.keys(CARRIERS)].map((key) => [key, systemLabel('duct', key)] as const);
    const system = choice('system', 'mep.system', duct.system, systems, startSystem);
    // Conduit is chosen by trade size alone, but sectionOf reads only w and h for anything that
    // isn't a pipe, so both have to be set along with the size.
    if (duct.system === 'conduit') return [system, choice('size', 'mep.size', duct.size, CONDUIT_SIZES.map((size) => [size, `${size}"`]), (size) => put({ size, w: conduitOd('emt', size), h: conduitOd('emt', size) }, duct)), heightField(duct)];
    const shapes = (['rect', 'round', 'oval'] as const).map((shape) => [shape, t(`mep.shape.${shape}`)] as const);
    // sectionOf accepts an oval only when it is wider than high, so choosing oval at 200 by 200
    // widens it to 400 by 200. The least widths of 10 for carriers and 50 for ducts are the limits
    // of sectionOf too.
    return [
      system,
      ...(carrier ? [] : [choice('shape', 'mep.shape', duct.shape, shapes, (shape) => put({ shape, ...(shape === 'oval' && duct.w <= duct.h && { w: 2 * duct.h }) }, duct))]),
      length('w', t(duct.shape === 'round' ? 'struct.diameter' : 'struct.width'), carrier ? 10 : 50),
      ...(duct.shape === 'round' ? (carrier ? [] : [flag('flex', t('mep.shape.flex'))]) : [length('h', t('struct.depth'), carrier ? 10 : 50)]),
      heightField(duct),
      ...(carrier ? [] : [flowField(), { kind: 'button' as const, id: 'sizeit', label: t('mep.sizeit'), tip: t('mep.sizeit.tip'), run: sizeDuct }]),
    ];
  };
  /// Airflow is kept in L/s and shown as people measure it.
  const flowField = (): OptionField => {
    // Cubic feet per minute in one L/s, about 2.119: a flow of 100 L/s shows as 211.9, and a typed
    // value is divided by the same factor before it is kept.
    const k = isMetric(kit().units) ? 1 : 60 / 0.3048 ** 3 / 1000;
    return { kind: 'number', id: 'flow', label: t('mep.flow'), least: 0, most: 1e6, unit: t(k === 1 ? 'mep.unit.ls' : 'mep.unit.cfm'), value: duct.flow * k, set: (value) => void (duct.flow = value / k) };
  };
  // Moving between two duct systems keeps shape and size. Only a change to a tray or conduit, or
  // back from one, sets new measures: a conduit thinner than 50 mm would have no valid section as
  // a duct. The old system has to be read before put overwrites it.
  const startSystem = (system: string) => {
    const before = isCarrier(duct.system) ? duct.system : '';
    put({ system }, duct);
    if (system === 'tray') put({ shape: 'rect', w: 300, h: 100, mat: '', size: '', flex: false }, duct);
    else if (system === 'conduit') put({ shape: 'round', mat: 'emt', size: '3/4', w: conduitOd('emt', '3/4'), h: conduitOd('emt', '3/4'), flex: false }, duct);
    else if (before) put({ shape: 'rect', w: 300, h: 200, mat: '', size: '' }, duct);
  };

  // The search runs wholly in the units on show, and its result is turned back into mm. In feet
  // and inches, 100 L/s goes in as 211.9 and a depth of 254 mm as 10. A round duct hands over no
  // depth, while the other shapes hand over the one they have. When nothing is found the settings
  // stay untouched.
  const sizeDuct = () => {
    const { status, units } = kit();
    const metric = isMetric(units);
    const rate = duct.rate || (metric ? 0.8 : 0.08); // Pa/m, in. w.g. per 100 ft
    const unit = metric ? 1 : 25.4;
    const found = ductForFlow({ q: metric ? duct.flow : (duct.flow * 60) / 0.3048 ** 3 / 1000, rate, flex: duct.flex, shape: duct.shape, h: duct.shape === 'round' ? null : duct.h / unit, u: metric ? 'mm' : 'in' });
    if (!found) return status(t('mep.err.sizeit'), true);
    put({ w: found.w * unit, h: found.h * unit, rate }, duct);
    const size = duct.shape === 'round' ? lenMark(duct.w, units) : `${lenMark(duct.w, units)} × ${lenMark(duct.h, units)}`;
    const v = metric ? `${found.v.toFixed(1)} ${t('mep.unit.ms')}` : `${found.v.toFixed(0)} ${t('mep.unit.fpm')}`;
    status([t('mep.sized', { size, v }), found.note && t('mep.aspect')].filter(Boolean).join(' '));
    return options.refresh();
  };

  const valveFields = (): OptionField[] => [choice('valve', 'mep.valve', valve.kind, [...Object.keys(INLINE).map((kind) => [kind, t(`mep.valve.${kind}`)] as const), ...products.all().map(([id, name]) => [`${OEM_KIND}:${id}`, name] as const)], (kind) => put({ kind }, valve))];
  // The kind of run that the chosen valve goes on. A product that is no longer listed gives null,
  // which runNear takes as any kind.
  const valveOn = () => (fam() === undefined ? INLINE[valve.kind].on : (products.all().find(([id]) => id === fam())?.[2] ?? null));
  // The product's id, cut from behind the prefix and its colon, or undefined for a built-in kind.
  // The other valve code tells the two sorts apart by that undefined.
  const fam = () => (valve.kind.startsWith(`${OEM_KIND}:`) ? valve.kind.slice(OEM_KIND.length + 1) : undefined);
  const options = createOptions(kit, () => (kit().S.tool === 'valve' ? valveFields() : kindNow() === 'duct' ? ductFields() : pipeFields()));

  // ---- drawing

  /// The run that a place lies on, when the new one may be joined to it.
  const joined = (p: Point): NearRun | null => {
    const kind = kindNow();
    // a click on a pipe means its centre line
    const near = runNear(kit(), runs(), p, kind, 1);
    // The tolerance of 1 mm is only the least: runNear widens it to half the run's width, so a
    // duct 300 mm wide is caught up to 150 mm from its centre line.
    return near && joins(near.here.run, { kind: kind!, system: settings().system }) ? near : null;
  };

  /// The free connection at a place that a run of this kind can be joined to. Its own system doesn't matter where the
  /// run begins, because it takes it over.
  const connectorAt = (p: Point): Connector | null => {
    const kind = kindNow()!;
    const here = around.connectors().filter((one) => one.kind === kind && distance(one.mark, p) <= 1);
    return here.find((one) => !corners.length || joins(one, { kind, system: settings().system })) ?? null;
  };

  /// A run takes on the system and size of the connection that it begins on.
  const takeFrom = ({ kind, system, nominal, size, shape, h, mat, p: [, , z], axis }: Connector) => {
    if (kind === 'pipe') {
      // The system's defaults go in first, so that the connector's own material, and then a size
      // looked up in that material, win over whatever the defaults bring.
      if (Object.hasOwn(PIPE_SYSTEMS, system) && system !== pipe.system) put(runDefaults('pipe', system), pipe);
      if (mat) put({ mat, cls: DEFAULT_CLASS[mat] ?? '' }, pipe);
      const rows = pipeRows(pipe.mat, pipe.cls);
      const dn = pipeRow('steel', '40', nominal ?? '')?.dn ?? size;
      // The same size name comes first, then the smallest row that is not more than 0.5 mm under
      // the nominal diameter, then the largest there is. For 32 where the rows have 25 and 40,
      // that gives 40. This relies on pipeRows sorting by diameter.
      const found = rows.find((row) => row.size === nominal) ?? rows.find((row) => dnOf(row) >= dn - 0.5) ?? rows.at(-1);
      if (found) put({ size: found.size }, pipe);
    } else {
      if (Object.hasOwn(DUCT_SYSTEMS, system)) put({ system }, duct);
      // An oval connector is met with a rectangular duct, and 50 mm is the least that sectionOf
      // accepts for ducts.
      put({ shape: shape === 'round' ? 'round' : 'rect', w: Math.max(50, size), h: Math.max(50, h ?? size) }, duct);
    }
    // Only a connector that faces more or less sideways passes on its height. One within about 26°
    // of vertical leaves the height as set, since the run may climb or drop from there.
    if (Math.abs(axis[2]) < 0.9) settings().height = Math.round(z * 1000) / 1000;
  };

  const pen = createPen(kit, (p) => {
    const { S, faceChanged } = kit();
    const from = corners.at(-1);
    // The second click of a double click falls on the same place and would add a leg without
    // length. The height is compared as well, because the same place at a new height is a riser
    // and has to pass.
    if (from && distance(from.p, p) < 1 && Math.abs(from.z - settings().height) < 1) return;
    short = null;
    refused = false;
    const port = connectorAt(p);
    const near = port ? null : joined(p);
    // a run that begins on another one begins at its height, and a loose one under what is over it
    if (port && !from) takeFrom(port);
    else if (near && !from) settings().height = Math.round(near.where.at[2] * 1000) / 1000;
    else if (!from && !given) settings().height = freeHeight(p);
    // A later corner with a connector finishes the line at once, so the second slot is filled only
    // by the last corner.
    ends[from ? 1 : 0] = port;
    const at: Point = port ? [port.p[0], port.p[1]] : near ? [near.where.at[0], near.where.at[1]] : p;
    // z is the height set and tie that of the run joined, which may differ. No offset between
    // storeys is needed, because runNear passes over runs of other storeys.
    corners.push({ p: at, z: settings().height, tie: near ? near.where.at[2] : null, ...(port && { port }) });
    S.chain = corners.map((corner) => corner.p);
    // The first corner may have changed system, size or height, so the panel has to show them
    // anew.
    if (!from) options.refresh();
    if ((near || port) && from) finish();
    else faceChanged();
  });

  // The centre height at which the section clears what is over it by 50 mm, rounded down to a step
  // of 50 and kept between the floor and 2600. Under 2480 with a section 200 high: 2480 - 100 - 50
  // = 2330, which gives 2300.
  const freeHeight = (p: Point): number => {
    const over = around.underside(p);
    const sec = section();
    const most = over === null ? USUAL : over - (sec?.h ?? 0) / 2 - BELOW;
    return most >= USUAL ? USUAL : Math.max(0, Math.floor(most / BELOW) * BELOW);
  };

  const clear = () => {
    corners = [];
    ends = [null, null];
    refused = false;
    kit().S.chain = [];
    pen.rest();
    kit().tracker.clear();
    kit().faceChanged();
  };

  const finish = () => {
    const { level, commit, S, status, faceChanged } = kit();
    const kind = kindNow();
    // A single corner makes no run, so it is dropped without a message.
    if (corners.length < 2 || !kind || !level) return clear();
    const { height: _, ...own } = settings();
    const points = pointsOf(corners, settings().slope, stubOf(section()));
    const tied: [RunEnd, RunEnd] = [ends[0]?.end ?? null, ends[1]?.end ?? null];
    const spec: RunSpec = { ...RUN_DEFAULTS, ...runFields(own), kind, storey: level.guid, points, ends: tied };
    const drawn = corners;
    const done = commit(placeRun(spec), {
      label: t(isCarrier(spec.system!) ? `mep.run.${spec.system}` : `mep.run.${kind}`),
      verb: t('model.verb.drew'),
      onError(error, text) {
        // what was drawn stays, so that it can be mended
        short = error instanceof Refusal ? ((error as Refusal & { detail?: ShortLeg }).detail ?? null) : null;
        status(text, true);
      },
    });
    if (done) return clear();
    // what would have ended it is taken back, so that it can be tried elsewhere
    corners = drawn.at(-1)!.tie !== null || ends[1] ? drawn.slice(0, -1) : drawn;
    // This has to follow the line above, which still reads it. If it were kept, ending the
    // shortened line with Enter would tie it to a connector that it no longer reaches.
    ends[1] = null;
    // From here on escape throws the line away instead of trying it again. A new corner or a
    // backspace takes the flag back.
    refused = true;
    S.chain = corners.map((corner) => corner.p);
    return faceChanged();
  };

  const end = () => {
    if (!corners.length) return false;
    finish();
    return true;
  };

  return {
    system: startSystem,
    extension: {
      tools: ['pipe', 'duct', 'valve'],
      face(tool) {
        const drawing = corners.length > 1 ? '.end' : corners.length ? '.next' : '';
        if (tool === 'valve') return { label: t('mep.valve.place'), icon: valveIcon, options: options.element, hint: t('mep.hint.valve') };
        const kind = tool === 'duct' ? 'duct' : 'pipe';
        return { label: t(isCarrier(duct.system) && kind === 'duct' ? `mep.run.${duct.system}` : `mep.run.${kind}`), icon: kind === 'duct' ? ductIcon : pipeIcon, options: options.element, hint: t(`mep.hint.${kind}${drawing}`) };
      },
      refresh: () => void (['pipe', 'duct', 'valve'].includes(kit().S.tool) && options.refresh()),
      // The unfinished line is dropped, but the pipe, duct and valve settings stay for the next
      // time. given goes back too, so the first corner looks for a free height again.
      toolChanged(name) {
        corners = [];
        ends = [null, null];
        refused = given = false;
        short = null;
        hover = null;
        if (['pipe', 'duct', 'valve'].includes(name)) options.refresh();
        else pen.rest();
      },
      move(p, event) {
        if (kindNow()) return pen.move(p, event);
        // The reach is set in pixels, so a run is equally easy to catch at any zoom.
        hover = runNear(kit(), runs(), p, valveOn(), kit().pv.pxToMm(REACH));
        return kit().redrawOverlay();
      },
      click(p, event) {
        if (kindNow()) return pen.click(p, event);
        const { commit, status } = kit();
        // The run is looked up afresh at the click, so the valve goes where the click was and not
        // where the last move left hover.
        const near = runNear(kit(), runs(), p, valveOn(), kit().pv.pxToMm(REACH));
        if (!near) return status(t('mep.err.valve.where'), true);
        const done = commit(addValve(near.here.run.guid, near.where.s, fam() === undefined ? valve.kind : OEM_KIND, fam()), { label: products.of(fam())?.name ?? t(`mep.valve.${valve.kind}`), verb: t('model.verb.placed') });
        // A product that doesn't suit the section is placed all the same; the message only warns
        // of it.
        const misfit = done && products.of(fam())?.misfit(near.here.layout.sec);
        if (misfit) status(misfit, true);
        return undefined;
      },
      typed: (character) => !!kindNow() && pen.typed(character),
      dbl: () => void end(),
      key(_, key) {
        if (!kindNow()) return false;
        if (key === 'enter') return end();
        if (key !== 'backspace' || !corners.length) return false;
        corners.pop();
        short = null;
        refused = false;
        // The first end belongs to the first corner, so it is kept until that corner goes too.
        if (!corners.length) ends = [null, null];
        pen.back();
        kit().redrawOverlay();
        return true;
      },
      escape() {
        // If the commit below is refused, the corners stay and a second escape clears them.
        if (!corners.length) return false;
        // what is drawn stays, as with walls; only what can't be built is let go of
        if (corners.length > 1 && !refused) finish();
        else {
          short = null;
          clear();
        }
        return true;
      },
      snapCtx(context) {
        const kind = kindNow();
        // connectorAt asks for a click within 1 mm of a connector's mark, which is hardly possible
        // by hand, so the marks are offered as points to snap to.
        if (kind) for (const one of around.connectors()) if (one.kind === kind) context.points.push(one.mark);
      },
      overlay(overlay) {
        if (kit().S.tool === 'valve') return void (hover && showValve(overlay, hover, { kind: valve.kind, fam: fam() }));
        const kind = kindNow();
        if (!kind) return undefined;
        pen.overlay(overlay);
        for (const one of around.connectors()) if (one.kind === kind) overlay.grips.push({ p: one.mark });
        const sec = section();
        const to = pen.aim;
        // The corners and the pointer's aim, flattened to z 0 because only the plan is previewed:
        // neither the fall nor a riser shows here.
        const line = [...corners.map(({ p }) => p), ...(to && corners.length ? [to] : [])].map(([x, y]): Vector => [x, y, 0]);
        for (let i = 1; i < line.length; i++) {
          const poly = sec ? sides([line[i - 1], line[i]], sec.w / 2) : [];
          if (poly.length) overlay.walls.push(poly);
          overlay.lines.push([line[i - 1][0], line[i - 1][1], line[i][0], line[i][1]]);
        }
        if (short) showShort(overlay, short, sec?.w ?? 0);
        return undefined;
      },
    },
  };
}

const CLASSES: Record<string, string[]> = { steel: ['40', '80'], pvc: ['40', '80'], copper: ['K', 'L', 'M'], 'pvc-esg': ['SN', 'SR'] };

/// How far a run goes straight out of a connection before it turns: its bend and a little pipe.
const stubOf = (sec: RunSection | null): number => (sec ? (sec.R ?? (sec.round ? 1.5 * sec.w : Math.max(sec.w, sec.h))) + (sec.kind === 'pipe' ? 30 : 50) : 0);

/**
 * Picks what a run keeps, which leaves out height and rate. Values left from an earlier shape are
 * evened out: a duct of 300 by 200 made round is kept as 300 by 300, and flex is dropped unless
 * the shape is round.
 */
const runFields = ({ system, mat, cls, size, shape, w, h, flex, slope, flow, insulation }: typeof RUN_DEFAULTS) => ({
  system, mat, cls, size, shape, w, h: shape === 'round' ? w : h, flex: flex && shape === 'round', slope, flow, insulation,
});

function showValve(overlay: OverlayRecord, { here, where }: NearRun, item: { kind: string; fam?: string }): void {
  const { sec, legs } = here.layout;
  // where.leg was counted by along, so the layout's legs have to stand in the same order as those
  // of runVertices.
  const { d } = legs[where.leg];
  const half = valveLength(item, sec) / 2;
  const poly = sides([add(where.at, mul(d, -half)), add(where.at, mul(d, half))], sec.w / 2);
  if (poly.length) overlay.walls.push(poly);
  overlay.points.push([where.at[0], where.at[1]]);
}

/// Where there is too little room: the leg, and a square round each fitting on it.
function showShort(overlay: OverlayRecord, { a, b, fits }: ShortLeg, width: number): void {
  // Half the side of the square: 300 mm wide gives 180, 50 mm gives 30 and is raised to 60, and a
  // width of 0, meaning no section, gives 100.
  const h = Math.max(60, 0.6 * width || 100);
  overlay.bad = true;
  overlay.lines.push([a[0], a[1], b[0], b[1]]);
  for (const { at: [x, y] } of fits) overlay.lines.push([x - h, y - h, x + h, y - h], [x + h, y - h, x + h, y + h], [x + h, y + h, x - h, y + h], [x - h, y + h, x - h, y - h]);
}
