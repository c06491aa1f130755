/// Drawing ramps: the foot and the way up, or the centre, the foot and the way round. The preview shows the whole
/// ramp with its landings. Picked ramps have grips.

import { add, angleOf, direction, distance, mul, sub, type Point } from '../../../base/plane';
import { iconNames } from '../../../shell/icons/icon';
import type { SectionContent } from '../../core/state';
import type { DrawExtension, DrawKit, OverlayRecord } from '../../plan/draw/kit';
import { lenMark } from '../../core/units';
import { createOptions, fieldsOf, type OptionField } from '../../plan/tools/options-ui';
import { createPen } from '../../plan/tools/pen-ui';
import { reading } from '../../plan/tools/reading-ui';
import { rowsOf } from '../../plan/tools/rows-ui';
import { topLevelChoices } from '../../model/levels';
import { topChoices, topOfSettings } from '../../structure/member-options-ui';
import { dragRamp, heightAt, rampGripPoints, rampLayout, reshapeRamp, stretch, type RampGrip, type RampLayout } from './ramp-layout';
import { RULE_SETS, rulesFor, type RampRules } from './ramp-rules';
import { changeRamp, layoutOf, placeRamp, RAMP_DEFAULTS, RAMP_PSET, readRamps, removeRamps, riseOf, setOwnRules, type Ramp, type RampSpec } from './ramps';

const [rampIcon] = iconNames('ramp');
/**
 * How near a press must be to a grip to take it. It is held in pixels and turned into plan
 * millimetres at the press, so the reach on screen doesn't depend on the zoom.
 */
const REACH = 9; // px

export const rampsHere = (kit: () => DrawKit) => reading(kit, (w, level) => readRamps(w, level), []);

export function rampTool(kit: () => DrawKit): DrawExtension {
  const { t } = kit();
  // `top`, `by` and `round` serve the drawing alone: specTo takes them out and turns them into a
  // top level, a mode and a direction. The other settings go into the placed ramp as they are.
  const settings = { ...RAMP_DEFAULTS, top: 'next', by: 'slope' as 'slope' | 'pointer', round: 'drawn' as 'drawn' | 'ccw' | 'cw' };
  const options = createOptions(kit, (): OptionField[] => {
    const { choice, length, number, flag } = fieldsOf(settings);
    const tops = topChoices(kit());
    // A top chosen earlier may not be among the choices now; the field then shows the first
    // choice, while the setting itself keeps its value. The list must hold at least one choice.
    const top = { ...choice('top', t('struct.top'), tops), value: tops.some(([value]) => value === settings.top) ? settings.top : tops[0][0] } as OptionField;
    const fixed = top.kind === 'choice' && top.value === 'fixed';
    return [
      choice('shape', t('ramp.shape'), (['straight', 'curved'] as const).map((each) => [each, t(`ramp.shape.${each}`)])),
      ...(settings.shape === 'curved' ? [choice('round', t('ramp.round'), (['drawn', 'ccw', 'cw'] as const).map((each) => [each, t(`ramp.round.${each}`)]))] : []),
      choice('kind', t('ramp.kind'), (['access', 'drive'] as const).map((each) => [each, t(`ramp.kind.${each}`)])),
      ...(settings.kind === 'access' ? [choice('ruleSet', t('ramp.rules'), RULE_SETS.map(({ id, nameKey }) => [id, t(nameKey)]))] : []),
      length('width', t('struct.width'), 300),
      top,
      ...(fixed ? [length('rise', t('ramp.rise'))] : []),
      choice('by', t('ramp.by'), (['slope', 'pointer'] as const).map((each) => [each, t(`ramp.by.${each}`)])),
      ...(settings.by === 'slope' ? [number('slope', t('ramp.slope'), 2, 50)] : []),
      flag('cut', t('ramp.cut')),
    ];
  });

  /// The ramp that the points set so far and the pointer make.
  const specTo = (q: Point): Omit<RampSpec, 'start'> & { start: Point } | null => {
    // The chain holds the foot of a straight ramp, or the centre and then the foot of a curved
    // one. A pointer less than 1 mm from the last of these gives no usable direction, so there is
    // no ramp yet.
    const [start, foot] = kit().S.chain;
    if (!start || distance(foot ?? start, q) < 1) return null;
    const { top: _, by, round, ...rest } = settings;
    // Just the level is taken from here, so the height of 0 has no effect; a typed rise comes from
    // the settings.
    const { topLevel } = topOfSettings(kit(), { top: settings.top, height: 0 });
    const spec = { ...rest, start, topLevel, rise: settings.rise };
    const degrees = (d: Point) => (angleOf(d) * 180) / Math.PI;
    // The drawn length is passed on either way, but rampLayout reads it in the mode "length"
    // alone. With "slope" the pointer gives the direction and the run follows from the rise.
    if (settings.shape === 'straight') return { ...spec, angle: degrees(sub(q, start)), length: distance(start, q), mode: by === 'slope' ? 'slope' : 'length' };
    const radius = distance(start, foot ?? q);
    const angle = degrees(sub(foot ?? q, start));
    // With the centre alone set, the pointer stands for the foot. A left-turning ramp whose run
    // follows from its gradient lets the preview show a whole ramp before the way round is known.
    if (!foot) return { ...spec, radius, angle, dir: 'ccw', sweep: 0, mode: 'slope', length: 0 };
    const turn = (((degrees(sub(q, start)) - angle) % 360) + 360) % 360; // anticlockwise, from 0 up to 360
    // A drawn ramp takes the shorter way round. With the foot at 90° and the pointer at 30°, the
    // turn is -60, brought to 300, so the ramp goes clockwise and sweeps 60°. Exactly 180 counts
    // as clockwise.
    const dir = round === 'drawn' ? (turn >= 180 ? 'cw' : 'ccw') : round;
    // The remainder keeps a turn of 0 at 0 instead of a full circle of 360. A sweep of 0 makes
    // rampLayout fall back to the run that the gradient gives.
    return { ...spec, radius, angle, dir, sweep: dir === 'cw' ? (360 - turn) % 360 : turn, mode: by === 'slope' ? 'slope' : 'angle', length: 0 };
  };
  // Gives null while the points make no ramp, an object with an error key when the sizes don't
  // work, or else the layout. Callers have to tell the three apart.
  const layoutNow = (q: Point) => {
    const spec = specTo(q);
    const { S, writer } = kit();
    return spec && rampLayout(spec, riseOf(S.data?.levels ?? [], spec, S.level), rulesFor(writer(), spec.ruleSet));
  };

  // Points before the last are gathered in the chain; the last one completes the ramp and never
  // enters the chain. When the layout fails or the commit is refused, the chain stays, so another
  // last point can be tried.
  const pen = createPen(kit, (p) => {
    const { S, level, commit, status, faceChanged } = kit();
    const needed = settings.shape === 'curved' ? 2 : 1;
    if (S.chain.length < needed) {
      // A second point on top of the first is dropped, since a curve with its foot at its centre
      // would have no radius.
      if (!S.chain.length || distance(S.chain[0], p) >= 1) S.chain = [...S.chain, p];
      return faceChanged();
    }
    const spec = specTo(p);
    const layout = layoutNow(p);
    if (!spec || !layout || !level) return undefined;
    if ('error' in layout) return status(t(layout.error), true);
    if (!commit(placeRamp({ storey: level.guid, ...spec }), { label: t('model.ramp'), verb: t('model.verb.drew') })) return undefined;
    // Too steep or too narrow doesn't stop the drawing: the ramp is placed by now, and the faults
    // are told afterwards.
    const faults = [layout.steep && t('ramp.steep', { slope: oneIn(layout.slope) }), layout.narrow && t('ramp.narrow')].filter(Boolean);
    if (faults.length) status(faults.join(' '), true);
    // The chain is emptied before the face is renewed, because the hint is chosen by the number of
    // points in it.
    S.chain = [];
    pen.rest();
    return faceChanged();
  });

  return {
    tools: ['ramp'],
    // The count of points set so far picks the hint. A chain longer than the list, such as two
    // points with a straight shape, gets the first hint again.
    face() {
      const { length } = kit().S.chain;
      const hints = settings.shape === 'curved' ? ['ramp.hint.centre', 'ramp.hint.foot', 'ramp.hint.round'] : ['ramp.hint.foot', 'ramp.hint.up'];
      return { label: t('model.ramp'), icon: rampIcon, hint: t(hints[length] ?? hints[0]), options: options.element };
    },
    refresh: () => kit().S.tool === 'ramp' && options.refresh(),
    toolChanged(name) {
      if (name === 'ramp') options.refresh();
      else pen.rest();
    },
    move: pen.move,
    click: pen.click,
    typed: pen.typed,
    escape: pen.back,
    overlay(overlay) {
      if (kit().S.tool !== 'ramp') return;
      pen.overlay(overlay);
      const to = pen.aim;
      const layout = to && layoutNow(to);
      if (!layout) return;
      if ('error' in layout) {
        overlay.bad = true;
        overlay.hud = { p: to, text: t(layout.error) };
      } else showRamp(overlay, layout, settings.width, `${oneIn(layout.slope)}\n${lenMark(layout.run, kit().units)}`);
    },
  };
}

/**
 * Rounded to one decimal, so a gradient of 8.333 reads "1 : 8.3" and one of 12.04 reads "1 : 12".
 */
const oneIn = (slope: number) => `1 : ${Math.round(slope * 10) / 10}`;

function showRamp(overlay: OverlayRecord, layout: RampLayout, width: number, text: string): void {
  // Each flight and landing is outlined by itself, so that the borders between them show.
  for (const { s0, s1 } of layout.pieces) overlay.walls.push(stretch(layout, s0, s1, width));
  // Offsets count to the left of the way up, so the negative half width puts the text at the right
  // edge, halfway along.
  overlay.hud = { p: layout.at(layout.run / 2, -width / 2), text };
}

/// Ramps as plans show them: their outline with an arrow up, dashed where they are above the cut. And their grips.
export function rampPicture(kit: () => DrawKit, ramps: () => readonly Ramp[]): DrawExtension {
  // The drag under way, shared by down, move, up and overlay. `ramp` stays as it was at the press,
  // so each new place is worked out from the start and changes don't pile up. The model is written
  // in up alone.
  let drag: { ramp: Ramp; grip: RampGrip; from: Point; to: Point } | null = null;
  const layouts = (ramp: Ramp) => layoutOf(kit().writer(), ramp);
  // The ramp whose grips show: exactly one key must be selected with the select tool. Keys are ids
  // shifted by `kb`, and a key of any part stands for its whole ramp.
  const picked = (): Ramp | null => {
    const { S, selectedKeys, kb } = kit();
    const keys = S.tool === 'select' ? selectedKeys() : [];
    return keys.length === 1 ? (ramps().find(({ id, parts }) => id === keys[0] - kb || parts.includes(keys[0] - kb)) ?? null) : null;
  };
  // Call this with a drag in place. The layout can be relied on to exist because down starts no
  // drag without one. The rise is the one in use, as no grip changes it.
  const dragged = () => {
    const { ramp, grip, from, to } = drag!;
    const changes = dragRamp(ramp, layouts(ramp)!, grip, to, from);
    return { changes, layout: rampLayout({ ...ramp, ...changes }, ramp.riseUsed, rulesFor(kit().writer(), ramp.ruleSet)) };
  };
  return {
    tools: [],
    ownKeys(keys, keyBase) {
      for (const { parts } of ramps()) for (const id of parts) keys.add(keyBase + id);
    },
    scene(scene) {
      const { kb } = kit();
      for (const ramp of ramps()) {
        const layout = layouts(ramp);
        if (!layout) continue;
        const outline = layout.pieces.flatMap(({ s0, s1, z0, z1 }) => {
          // Where a flight passes through the cut height. One that rises from 0 to 500 over 6000,
          // cut at 200, is split at 2400. A landing has no rise to divide by, so it takes its own
          // start, which leaves it in one piece.
          const cut = z1 > z0 ? s0 + ((scene.cutZ - z0) / (z1 - z0)) * (s1 - s0) : s0;
          const parts = cut > s0 && cut < s1 ? [[s0, cut], [cut, s1]] : [[s0, s1]];
          // Each part is judged at its middle, because the ends of a split flight lie right at the
          // cut height and would not tell the two sides apart.
          return parts.map(([from, to]) => ({ ring: stretch(layout, from, to, ramp.width), high: heightAt(layout, (from + to) / 2) > scene.cutZ }));
        });
        // Turns the rings into separate lines of two points each; the remainder joins the last
        // corner to the first. The border at a cut belongs to both rings, so it is in the plain
        // and the dashed list.
        const edges = (high: boolean) => outline.filter((each) => each.high === high).flatMap(({ ring }) => ring.map((p, i) => [...p, ...ring[(i + 1) % ring.length]]));
        scene.symbols.push({ key: kb + ramp.id, lines: edges(false), dashed: edges(true), thin: arrow(layout), pickLines: edges(true), poly: stretch(layout, 0, layout.run, ramp.width) });
      }
    },
    pick(key) {
      const { kb, t } = kit();
      const ramp = ramps().find(({ id, parts }) => id === key - kb || parts.includes(key - kb));
      return ramp ? { kind: 'ramp', guid: ramp.guid, label: t('model.ramp') } : null;
    },
    // Every part of a ramp is picked under the ramp's guid, so several picked parts can name one
    // ramp; the set removes it once.
    remove: (items) => removeRamps([...new Set(items.map(({ guid }) => guid))]),
    down(p) {
      const ramp = picked();
      const layout = ramp && layouts(ramp);
      // Where grips overlap, the first in the order of rampGripPoints wins: move, foot, top, turn.
      const found = layout && (Object.entries(rampGripPoints(layout)) as [RampGrip, Point][]).find(([, at]) => distance(at, p) <= kit().pv.pxToMm(REACH));
      // The drag counts from the grip itself, not from the pressed point, so a moved ramp's middle
      // lands exactly on the snapped place.
      drag = found ? { ramp: ramp!, grip: found[0], from: found[1], to: found[1] } : null;
      return !!drag;
    },
    move(p, event) {
      if (drag) drag.to = kit().snapAt(p, event).p;
    },
    up(_, __, { moved, cancel }) {
      const { ramp } = drag!;
      // Read before the drag is cleared, since dragged() needs it.
      const { changes } = dragged();
      drag = null;
      const { commit, t, kb } = kit();
      // A cancelled drag or one that hardly moved, as in a plain click, writes nothing.
      if (!cancel && moved > 4) commit(changeRamp(ramp.guid, changes), { label: t('model.ramp'), verb: t('model.verb.moved'), select: [kb + ramp.id] });
    },
    overlay(overlay) {
      const ramp = drag?.ramp ?? picked();
      if (!ramp) return;
      const layout = drag ? dragged().layout : layouts(ramp);
      // A picked ramp without a layout is marked as bad without a text; during a drag, the error
      // is told at the pointer.
      if (!layout || 'error' in layout) {
        overlay.bad = true;
        if (layout && drag) overlay.hud = { p: drag.to, text: kit().t(layout.error) };
        return;
      }
      if (drag) showRamp(overlay, layout, ramp.width, `${oneIn(layout.slope)}\n${lenMark(layout.run, kit().units)}`);
      for (const [kind, p] of Object.entries(rampGripPoints(layout))) overlay.grips.push({ p, kind: kind === 'foot' || kind === 'top' ? 'end' : 'side' });
    },
  };
}

/// An arrow along the way up, with its head at the top.
function arrow(layout: RampLayout): number[][] {
  // Pieces of at most 400 mm let the shaft follow a curve; a run of 6000 gives 15.
  const n = Math.max(1, Math.ceil(layout.run / 400));
  const points = Array.from({ length: n + 1 }, (_, i) => layout.at((layout.run * i) / n, 0));
  const lines = points.slice(1).map((p, i) => [...points[i], ...p]);
  const [tip, heading] = [points[n], layout.heading(layout.run)];
  // Two strokes of 250 mm run back from the tip, each 0.4 radians, about 23°, off the line of the
  // shaft.
  for (const side of [-1, 1]) lines.push([...tip, ...add(tip, mul(direction(heading + Math.PI + side * 0.4), 250))]);
  return lines;
}

export function rampSection(kit: DrawKit, ramps: readonly Ramp[], ids: ReadonlySet<number>): SectionContent[] | null {
  const { t, S, writer } = kit;
  const found = ramps.filter(({ id, parts }) => ids.has(id) || parts.some((part) => ids.has(part)));
  // The section needs a selection that lies wholly within one ramp, by its own id or its parts. A
  // second ramp or any other element beside it gives null.
  if (found.length !== 1 || ![...ids].every((id) => id === found[0].id || found[0].parts.includes(id))) return null;
  const [ramp] = found;
  const rows = rowsOf<Ramp, Partial<RampSpec>>(kit, [ramp], t('model.ramp'), ({ guid }, changes) => changeRamp(guid, changes));
  const tops = topLevelChoices(S.data?.levels ?? [], ramp.storey ?? 0).map(({ guid, name }) => [guid, name] as const);
  const layout = layoutOf(writer(), ramp);
  const rules = rulesFor(writer(), ramp.ruleSet);
  // These edits take no guid: the "own" rules are stored on the project, so a change here is not
  // limited to the picked ramp.
  const own = rowsOf<Ramp, Partial<RampRules>>(kit, [ramp], t('model.ramp.rules.own'), (_, changes) => setOwnRules(changes));
  // A row for one rule that is a length, with the smallest value it takes. The gradient is left
  // out because it is a ratio and has a number row of its own.
  const least = (key: Exclude<keyof RampRules, 'slope'>, from = 0) => own.length(`ramp.rule.${key}`, () => rules[key], (mm) => ({ [key]: mm }), from);
  const ownRules: SectionContent = {
    title: t('model.ramp.rules.own'),
    rows: [
      own.number('ramp.rule.slope', () => rules.slope, (slope) => ({ slope }), [2, 50]),
      least('flightRise', 100), least('landing', 300), least('width', 300), least('handrailRise'), least('edge'),
    ],
  };
  // Changing the shape hands over the gradient of the layout, as run over rise would count
  // landings: a run of 13200 with one landing of 1200 and a rise of 1000 is 12, not 13.2. Choosing
  // another top also stores the rise in use, so a switch to a typed rise starts from the present
  // height. Typing a gradient or a run sets the mode as well, so that the typed value is the one
  // that rules. The run of a curved ramp gets no setter.
  return [{
    id: RAMP_PSET,
    title: t('plan.size'),
    rows: [
      rows.choice('ramp.shape', ({ shape }) => shape, (['straight', 'curved'] as const).map((each) => [each, t(`ramp.shape.${each}`)]), (to) => reshapeRamp(ramp, to, layoutOf(kit.writer(), ramp)?.slope) ?? {}),
      rows.length('struct.width', ({ width }) => width, (width) => ({ width }), 300),
      rows.choice('struct.top', ({ topLevel }) => topLevel, [...tops, ['', t('ramp.rise')]], (topLevel) => ({ topLevel, rise: ramp.riseUsed })),
      ...(ramp.topLevel ? [] : [rows.length('ramp.rise', ({ rise }) => rise, (rise) => ({ rise }))]),
      rows.number('ramp.slope', () => layout?.slope ?? ramp.slope, (slope) => ({ mode: 'slope', slope }), [2, 50]),
      rows.length('ramp.run', ({ runUsed }) => runUsed, ramp.shape === 'straight' ? (length) => ({ mode: 'length', length }) : undefined),
      rows.choice('ramp.kind', ({ kind }) => kind, (['access', 'drive'] as const).map((each) => [each, t(`ramp.kind.${each}`)]), (kind) => ({ kind: kind as RampSpec['kind'] })),
      ramp.kind === 'access'
        ? rows.choice('ramp.rules', ({ ruleSet }) => ruleSet, RULE_SETS.map(({ id, nameKey }) => [id, t(nameKey)]), (ruleSet) => ({ ruleSet }))
        : rows.number('ramp.rule.slope', ({ driveMax }) => driveMax, (driveMax) => ({ driveMax }), [2, 50]),
      rows.flag('ramp.cut', ({ cut }) => cut, (cut) => ({ cut })),
      ...(ramp.cut ? [rows.length('ramp.headroom', ({ headroom }) => headroom, (headroom) => ({ headroom }))] : []),
      ...(ramp.steep ? [{ label: t('ramp.check'), value: t('ramp.toosteep') }] : []),
      ...(layout?.narrow ? [{ label: t('ramp.check'), value: t('ramp.toonarrow') }] : []),
    ],
  }, ...(ramp.kind === 'access' && ramp.ruleSet === 'own' ? [ownRules] : [])];
}
