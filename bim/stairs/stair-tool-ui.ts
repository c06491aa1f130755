/// Drawing stairs: where they begin and the way up. Plans show them up to the cut, with an arrow, as the view's stair
/// settings say.

import { add, angleOf, direction, distance, left, mul, sub, unit, type Point } from '../../base/plane';
import { iconNames } from '../../shell/icons/icon';
import type { HalvynContext, SectionContent } from '../core/state';
import type { Overlay } from '../plan/canvas/plan-view';
import type { DrawExtension, DrawKit, OverlayRecord } from '../plan/draw/kit';
import type { PlanScene } from '../plan/scene/scene';
import { fmtLen, lenMark } from '../core/units';
import { cleanStairs, type StairSettings } from './stair-settings';
import { createOptions, fieldsOf, type OptionField } from '../plan/tools/options-ui';
import { createPen } from '../plan/tools/pen-ui';
import { reading } from '../plan/tools/reading-ui';
import { rowsOf } from '../plan/tools/rows-ui';
import { topLevelChoices, readLevels } from '../model/levels';
import { STAIR_KINDS, stairLayout, type StairLayout } from './stair-layout';
import { changeStair, layoutOf, placeStair, readStairs, removeStairs, SPIRAL_DEFAULTS, STAIR_DEFAULTS, STAIR_PSET, stairHeight, type Stair, type StairSpec } from './stairs';

const [stairIcon] = iconNames('stair');
const TOOL = 'stair';
const REACH = 9; // px
const RAILINGS = ['both', 'left', 'right', 'none'] as const;
const TURNS = ['left', 'right'] as const;

export const stairsHere = (kit: () => DrawKit) => reading(kit, (w, level) => readStairs(w, level), []);

export function stairTool(kit: () => DrawKit): DrawExtension {
  const { t } = kit();
  const settings = { ...STAIR_DEFAULTS };
  const options = createOptions(kit, (): OptionField[] => {
    const { choice, length } = fieldsOf(settings);
    const tops = topLevelChoices(kit().S.data?.levels ?? [], kit().S.level).map(({ guid, name }) => [guid, name] as const);
    const kind = choice('kind', t('stair.kind'), STAIR_KINDS.map((each) => [each, t(`stair.kind.${each}`)])) as Extract<OptionField, { kind: 'choice' }>;
    return [
      {
        ...kind,
        set(value: string) {
          const spiral = value === 'spiral';
          // sizes that nobody chose go with the form
          const [from, to] = spiral ? [STAIR_DEFAULTS, SPIRAL_DEFAULTS] : [SPIRAL_DEFAULTS, STAIR_DEFAULTS];
          for (const name of ['width', 'riserMax', 'tread'] as const) if (spiral !== (settings.kind === 'spiral') && settings[name] === from[name]) settings[name] = to[name];
          kind.set(value);
        },
      },
      ...(settings.kind === 'straight' ? [] : [choice('turn', t('stair.turn'), TURNS.map((each) => [each, t(`stair.turn.${each}`)]))]),
      length('width', t('struct.width'), 500),
      length('riserMax', t('stair.riser'), 50),
      length('tread', t('stair.tread'), 100),
      ...(tops.length ? [choice('topLevel', t('struct.top'), [['', t('stair.next')], ...tops.slice(1)])] : []),
      choice('railings', t('stair.railings'), RAILINGS.map((each) => [each, t(`stair.railings.${each}`)])),
    ];
  });
  const specTo = (q: Point): StairSpec => {
    const [start] = kit().S.chain;
    if (!start || distance(start, q) < 1) return { ...settings, start: start ?? q };
    return { ...settings, start, angle: (angleOf(sub(q, start)) * 180) / Math.PI };
  };
  const layoutNow = (spec: StairSpec) => stairLayout(spec, stairHeight(spec, kit().S.level, kit().S.data?.levels ?? []).height);

  const pen = createPen(kit, (p) => {
    const { S, level, commit, status, faceChanged } = kit();
    if (!S.chain.length) {
      S.chain = [p];
      return faceChanged();
    }
    const spec = specTo(p);
    const layout = layoutNow(spec);
    if ('error' in layout) return status(t(layout.error), true);
    if (!level || !commit(placeStair({ storey: level.guid, ...spec }), { label: t('res.stair'), verb: t('model.verb.drew') })) return undefined;
    settings.angle = spec.angle; // the next one begins that way
    S.chain = [];
    return faceChanged();
  });
  return {
    tools: [TOOL],
    face: () => ({ label: t('res.stair'), icon: stairIcon, options: options.element, hint: t(kit().S.chain.length ? 'stair.hint2' : 'stair.hint1') }),
    refresh: () => kit().S.tool === TOOL && options.refresh(),
    toolChanged(name) {
      if (name === TOOL) options.refresh();
      else pen.rest();
    },
    move: pen.move,
    click: pen.click,
    typed: pen.typed,
    key(_, key) {
      if (key !== ' ') return false;
      settings.turn = settings.turn === 'left' ? 'right' : 'left';
      options.refresh();
      kit().redrawOverlay();
      return true;
    },
    escape() {
      const { S, faceChanged } = kit();
      if (!S.chain.length) return false;
      S.chain = [];
      faceChanged();
      return true;
    },
    overlay(overlay) {
      if (kit().S.tool !== TOOL) return;
      pen.overlay(overlay);
      const to = pen.aim;
      if (to) showStair(overlay, layoutNow(specTo(to)), to, kit());
    },
  };
}

function showStair(overlay: OverlayRecord, layout: StairLayout | { error: string }, at: Point, { t, units }: DrawKit): void {
  if ('error' in layout) {
    overlay.bad = true;
    overlay.hud = { p: at, text: t(layout.error) };
    return;
  }
  overlay.walls.push(...layout.outline);
  overlay.lines.push(...treadLines(layout).map(({ line }) => line), ...arrow(layout.walk));
  // beside the first flight, clear of what is typed at the pointer
  const [a, b] = layout.outline[0];
  overlay.hud = { p: mul(add(a, b), 0.5), text: `${layout.risers} × ${fmtLen(layout.riser, units)} / ${lenMark(layout.tread, units)}` };
}

// In the plan

const sides = (poly: readonly Point[]): number[][] => poly.map((p, i) => [...p, ...poly[(i + 1) % poly.length]]);

/// The front edge of each step, with the height of its surface.
const treadLines = ({ pieces }: StairLayout): { line: number[]; z: number }[] =>
  pieces.flatMap((piece) => (piece.kind === 'landing' ? [] : piece.treads.map(({ poly, z }) => ({ line: frontOf(poly, piece.spiral), z }))));
/// Steps begin at the edge between their last and first corner, wedges at the one between the first two.
const frontOf = (poly: readonly Point[], spiral?: boolean): number[] => (spiral ? [...poly[0], ...poly[1]] : [...poly[poly.length - 1], ...poly[0]]);

function arrow(walk: readonly Point[]): number[][] {
  const lines = walk.slice(1).map((p, i) => [...walk[i], ...p]);
  const [from, tip] = [walk[walk.length - 2], walk[walk.length - 1]];
  const u = unit(sub(tip, from)) ?? [1, 0];
  for (const side of [-1, 1]) lines.push([...tip, ...add(sub(tip, mul(u, 180)), mul(left(u), 60 * side))]);
  return lines;
}

/// A zigzag across the step at which the plan is cut.
function breakLine(poly: readonly Point[]): number[][] {
  const [a, d] = [poly[0], poly[poly.length - 1]];
  const n = unit(sub(d, a));
  if (!n) return [];
  const u = mul(left(n), -1);
  const wide = distance(a, d);
  const jog = Math.max(30, wide * 0.08);
  const points = ([[-100, 0], [0.4 * wide, 0], [0.45 * wide, jog], [0.55 * wide, -jog], [0.6 * wide, 0], [wide + 100, 0]] as const).map(([l, s]) => add(add(a, mul(n, l)), mul(u, s + 100)));
  return points.slice(1).map((p, i) => [...points[i], ...p]);
}

const detailOf = ({ detail }: StairSettings, scale: number) => (detail !== 'scale' ? detail : scale >= 200 ? 'outline' : scale >= 100 ? 'simple' : 'full');

export function stairPicture(app: HalvynContext, kit: () => DrawKit, stairs: () => readonly Stair[]): DrawExtension {
  const settingsNow = () => cleanStairs(app.ST.views?.planSettings(kit().annoKey)?.stairs);
  const layouts = reading(
    kit,
    (w): [Stair, StairLayout][] => {
      const levels = stairs().length ? readLevels(w) : [];
      return stairs().flatMap((stair) => {
        const layout = layoutOf(stair, levels);
        return layout ? [[stair, layout] as [Stair, StairLayout]] : [];
      });
    },
    [],
  );
  const picked = (): Stair | null => {
    const { S, selectedKeys, kb } = kit();
    const keys = S.tool === 'select' ? selectedKeys() : [];
    return keys.length === 1 ? (stairs().find(({ id, parts }) => id === keys[0] - kb || parts.includes(keys[0] - kb)) ?? null) : null;
  };
  let drag: { stair: Stair; grip: 'foot' | 'way'; to: Point } | null = null;
  const gripsOf = (stair: Stair): Record<'foot' | 'way', Point> => ({ foot: stair.start, way: add(stair.start, mul(direction((stair.angle * Math.PI) / 180), -400)) });
  const changes = ({ stair, grip, to }: NonNullable<typeof drag>): Partial<StairSpec> =>
    grip === 'foot' ? { start: to } : distance(stair.start, to) < 1 ? {} : { angle: (angleOf(sub(stair.start, to)) * 180) / Math.PI };

  /// Numbers on the steps and how many there are, in the size of the steps.
  const paint: Overlay = (ctx, view, { ink2, font }) => {
    const { numbers, text } = settingsNow();
    const { cutZ, scale } = view.scene;
    if (detailOf(settingsNow(), scale) === 'outline') return;
    ctx.fillStyle = ink2;
    ctx.textAlign = 'center';
    ctx.textBaseline = 'middle';
    for (const [, layout] of layouts()) {
      const size = Math.min(layout.tread * 0.5, 140) / view.pxToMm(1);
      if (size < 6) continue;
      ctx.font = `${size}px ${font}`;
      const treads = layout.pieces.flatMap((piece) => (piece.kind === 'landing' ? [] : piece.treads)).filter(({ z }) => z <= cutZ);
      const wanted = numbers === 'none' ? [] : numbers === 'ends' ? [treads[0], treads[treads.length - 1]] : treads;
      for (const tread of wanted) {
        if (!tread) continue;
        const { poly, z } = tread;
        // beside the walk line
        const [a, b] = [poly[0], poly[1]];
        const middle = poly.reduce((sum, p) => add(sum, mul(p, 1 / poly.length)), [0, 0] as Point);
        ctx.fillText(String(Math.round(z / layout.riser)), ...view.toScreen(add(middle, mul(sub(mul(add(a, b), 0.5), middle), 0.6))));
      }
      if (text) ctx.fillText(kit().t('stair.up', { n: layout.risers }), ...view.toScreen(sub(layout.walk[0], mul(unit(sub(layout.walk[1], layout.walk[0])) ?? [1, 0], layout.tread * 0.6))));
    }
  };
  kit().pv.layers.push(paint);

  return {
    tools: [],
    ownKeys(keys, keyBase) {
      for (const { parts } of stairs()) for (const id of parts) keys.add(keyBase + id);
    },
    scene(scene: PlanScene) {
      const { kb } = kit();
      const settings = settingsNow();
      const detail = detailOf(settings, scene.scale);
      for (const [stair, layout] of layouts()) {
        const [lines, dashed, thin]: number[][][] = [[], [], []];
        for (const piece of layout.pieces) {
          const parts = piece.kind === 'landing' ? [piece] : piece.treads;
          for (const { poly, z } of parts) {
            const high = z > scene.cutZ;
            if (high && !settings.above) continue;
            // the sides of a flight, and the steps between them
            const edges = piece.kind === 'landing' ? sides(poly) : piece.spiral ? sides(poly).slice(1) : [[...poly[0], ...poly[1]], [...poly[2], ...poly[3]]];
            (high ? dashed : lines).push(...edges);
            if (piece.kind === 'landing' || detail === 'outline') continue;
            (high ? dashed : thin).push(frontOf(poly, piece.spiral));
            if (detail === 'full' && !high && !piece.spiral) thin.push(nosing(poly));
            if (settings.breakLine && !piece.spiral && high && z - layout.riser <= scene.cutZ) lines.push(...breakLine(poly));
          }
          if (piece.kind === 'flight' && !piece.spiral) {
            const { poly, z } = piece.treads[piece.treads.length - 1];
            if (z <= scene.cutZ || settings.above) (z > scene.cutZ ? dashed : lines).push([...poly[1], ...poly[2]]);
          }
        }
        scene.symbols.push({ key: kb + stair.id, lines, dashed, thin: [...thin, ...arrow(layout.walk)], pickLines: dashed, poly: layout.outline.length === 1 ? layout.outline[0] : undefined });
      }
    },
    pick(key) {
      const { kb, t } = kit();
      const stair = stairs().find(({ id, parts }) => id === key - kb || parts.includes(key - kb));
      return stair ? { kind: 'stair', guid: stair.guid, label: t('res.stair') } : null;
    },
    remove: (items) => removeStairs([...new Set(items.map(({ guid }) => guid))]),
    ruleStairs: () => stairs(),
    down(p) {
      const stair = picked();
      const grips = stair && gripsOf(stair);
      const grip = grips && (['foot', 'way'] as const).find((name) => distance(grips[name], p) <= kit().pv.pxToMm(REACH));
      drag = stair && grip ? { stair, grip, to: p } : null;
      return !!drag;
    },
    move(p, event) {
      if (drag) drag.to = kit().snapAt(p, event).p;
    },
    up(_, __, { moved, cancel }) {
      const done = drag!;
      drag = null;
      const { commit, t, kb } = kit();
      if (!cancel && moved > 4) commit(changeStair(done.stair.guid, changes(done)), { label: t('res.stair'), verb: t('model.verb.moved'), select: [kb + done.stair.id] });
    },
    overlay(overlay) {
      const stair = drag?.stair ?? picked();
      if (!stair) return;
      if (drag) {
        const moved = { ...stair, ...changes(drag) };
        showStair(overlay, stairLayout(moved, stairHeight(moved, stair.storey, kit().S.data?.levels ?? []).height), drag.to, kit());
      }
      for (const [name, p] of Object.entries(gripsOf(stair))) overlay.grips.push({ p, kind: name === 'foot' ? 'end' : 'side' });
    },
  };
}

/// The nose of a step, a little behind its front edge.
function nosing(poly: readonly Point[]): number[] {
  const u = mul(unit(sub(poly[1], poly[0])) ?? [1, 0], 30);
  return [...add(poly[poly.length - 1], u), ...add(poly[0], u)];
}

export function stairSection(kit: DrawKit, stairs: readonly Stair[], ids: ReadonlySet<number>): SectionContent[] | null {
  const { t, S, units } = kit;
  const found = stairs.filter(({ id, parts }) => ids.has(id) || parts.some((part) => ids.has(part)));
  if (found.length !== 1 || ![...ids].every((id) => id === found[0].id || found[0].parts.includes(id))) return null;
  const [stair] = found;
  const levels = S.data?.levels ?? [];
  const rows = rowsOf<Stair, Partial<StairSpec>>(kit, [stair], t('res.stair'), ({ guid }, changes) => changeStair(guid, changes));
  const layout = layoutOf(stair, levels);
  const tops = topLevelChoices(levels, stair.storey ?? 0).map(({ guid, name }) => [guid, name] as const);
  const RISE = 'rise';
  const height = stairHeight(stair, stair.storey, levels).height;
  const landing = stair.kind === 'l' || stair.kind === 'u';
  return [{
    id: STAIR_PSET,
    title: t('plan.size'),
    rows: [
      rows.choice('stair.kind', ({ kind }) => kind, STAIR_KINDS.map((each) => [each, t(`stair.kind.${each}`)]), (kind) => ({ kind: kind as StairSpec['kind'] })),
      ...(stair.kind === 'straight' ? [] : [rows.choice('stair.turn', ({ turn }) => turn, TURNS.map((each) => [each, t(`stair.turn.${each}`)]), (turn) => ({ turn: turn as StairSpec['turn'] }))]),
      rows.length('struct.width', ({ width }) => width, (width) => ({ width }), 500),
      rows.choice('struct.top', (one) => (one.top === 'rise' ? RISE : one.topLevel), [['', t('stair.next')], ...tops, [RISE, t('stair.rise')]], (to) => (to === RISE ? { top: 'rise', rise: height } : { top: 'level', topLevel: to })),
      ...(stair.top === 'rise' ? [rows.length('stair.rise', ({ rise }) => rise, (rise) => ({ rise }), 50)] : []),
      ...(layout ? [{ label: t('stair.steps'), value: t('stair.steps.value', { n: layout.risers, riser: lenMark(layout.riser, units) }) }] : []),
      rows.length('stair.riser', ({ riserMax }) => riserMax, (riserMax) => ({ riserMax }), 50),
      rows.length('stair.tread', ({ tread }) => tread, (tread) => ({ tread }), 100),
      ...(landing && layout ? [rows.number('stair.split', () => firstFlight(layout), (split) => ({ split: Math.round(split) }), [1, layout.risers - 3])] : []),
      ...(stair.kind === 'u' ? [rows.length('stair.gap', ({ gap }) => gap, (gap) => ({ gap }), 0)] : []),
      rows.choice('stair.railings', ({ railings }) => railings, RAILINGS.map((each) => [each, t(`stair.railings.${each}`)]), (railings) => ({ railings: railings as StairSpec['railings'] })),
      rows.flag('stair.well', ({ well }) => well, (well) => ({ well })),
    ],
  }];
}

const firstFlight = ({ pieces }: StairLayout): number => (pieces[0].kind === 'flight' ? pieces[0].treads.length : 0);
