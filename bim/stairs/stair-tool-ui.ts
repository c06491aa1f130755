/// Drawing stairs: where they begin and the way up, of curved ones also where they pass and end.

import { add, angleOf, distance, mul, sub, type Point } from '../../base/plane';
import { iconNames } from '../../shell/icons/icon';
import { fmtLen, lenMark } from '../core/units';
import { topLevelChoices } from '../model/levels';
import type { DrawExtension, DrawKit, OverlayRecord } from '../plan/draw/kit';
import { createOptions, fieldsOf, type OptionField } from '../plan/tools/options-ui';
import { createPen } from '../plan/tools/pen-ui';
import { arrowSegs, frontEdge } from './stair-graphics';
import { defaultArc, isSteel, STAIR_KINDS, stairLayout, type StairLayout } from './stair-layout';
import { defaults, RULES, TREAD_TYPES } from './steel/steel-stair';
import { placeStair, SPIRAL_DEFAULTS, STAIR_DEFAULTS, stairHeight, type StairSpec } from './stairs';

const [stairIcon] = iconNames('stair');
const TOOL = 'stair';
export const RAILINGS = ['both', 'left', 'right', 'none'] as const;
/**
 * Also used in the properties panel for the side on which the wall stands, there with the labels
 * of the railings.
 */
export const TURNS = ['left', 'right'] as const;
export const LANDS = ['landing', 'winders'] as const;
export const BUILT = ['solid', 'strings', 'plates', 'steel'] as const;
/// Only straight stairs are made of steel.
export const builtFor = (kind: StairSpec['kind']) => BUILT.filter((each) => each !== 'steel' || kind === 'straight');

/**
 * Gathers clicks in S.chain and lays a stair out from them, the settings and the level's height.
 * The same specTo and layoutNow serve the preview and the click that places, so what is drawn is
 * what was shown.
 */
export function stairTool(kit: () => DrawKit): DrawExtension {
  const { t } = kit();
  // A copy, because the options write into it and the defaults are still needed unchanged to tell
  // whether a size was chosen.
  const settings = { ...STAIR_DEFAULTS };
  const options = createOptions(kit, (): OptionField[] => {
    const { choice, length } = fieldsOf(settings);
    // The field below leaves out the first of these and puts an entry with the empty value in its
    // place. With no levels to offer, the field is missing altogether.
    const tops = topLevelChoices(kit().S.data?.levels ?? [], kit().S.level).map(({ guid, name }) => [guid, name] as const);
    // Narrowed to a choice so that its set can be wrapped: the form has to adjust other settings
    // as it changes.
    const kind = choice('kind', t('stair.kind'), STAIR_KINDS.map((each) => [each, t(`stair.kind.${each}`)])) as Extract<OptionField, { kind: 'choice' }>;
    const rule = choice('rule', t('stair.rule'), Object.keys(RULES).map((each) => [each, t(`stair.rule.${each}`)])) as Extract<OptionField, { kind: 'choice' }>;
    return [
      {
        ...kind,
        set(value: string) {
          const spiral = value === 'spiral';
          // sizes that nobody chose go with the form
          const [from, to] = spiral ? [STAIR_DEFAULTS, SPIRAL_DEFAULTS] : [SPIRAL_DEFAULTS, STAIR_DEFAULTS];
          // Must run before kind.set, as it compares the new form with the one still in settings.
          // Sizes are swapped only when going to or from a spiral, and only where they equal the
          // default of the form being left. On the way to a spiral a tread of 270 is replaced,
          // while one of 300 stays.
          for (const name of ['width', 'riserMax', 'tread'] as const) if (spiral !== (settings.kind === 'spiral') && settings[name] === from[name]) settings[name] = to[name];
          kind.set(value);
          // Steel is offered for straight stairs alone, so any other form would be left with a
          // value that its own field doesn't list.
          if (settings.built === 'steel' && value !== 'straight') settings.built = 'solid';
        },
      },
      ...(settings.kind === 'straight' || settings.kind === 'curved' ? [] : [choice('turn', t('stair.turn'), TURNS.map((each) => [each, t(`stair.turn.${each}`)]))]),
      ...(settings.kind === 'l' || settings.kind === 'u' ? [choice('land', t('stair.land'), LANDS.map((each) => [each, t(`stair.land.${each}`)]))] : []),
      length('width', t('struct.width'), 500),
      ...(isSteel(settings)
        ? [{ ...rule, set: (value: string) => void Object.assign(settings, { rule: value, railHeight: defaults(value).railTop }) }, choice('treadType', t('stair.treads'), TREAD_TYPES.map((each) => [each, t(`stair.treads.${each}`)]))]
        : [length('riserMax', t('stair.riser'), 50), ...(settings.kind === 'curved' ? [] : [length('tread', t('stair.tread'), 100)])]),
      ...(tops.length ? [choice('topLevel', t('struct.top'), [['', t('stair.next')], ...tops.slice(1)])] : []),
      ...(settings.kind === 'spiral' ? [] : [choice('built', t('stair.built'), builtFor(settings.kind).map((each) => [each, t(`stair.built.${each}`)]))]),
      choice('railings', t('stair.railings'), RAILINGS.map((each) => [each, t(`stair.railings.${each}`)])),
      ...stairCheck(),
    ];
  });
  const stairCheck = (): OptionField[] => {
    // Asks whether anything provides a check. If nothing answers, the button is left out.
    const check = kit().ask('stairCheck') as { label: string; open(): unknown } | undefined;
    return check ? [{ kind: 'button', id: 'check', label: check.label, run: () => void check.open() }] : [];
  };
  /// The rules of a place that these steps would break.
  const broken = (layout: StairLayout | { error: string }): string[] => {
    // The rules are optional too. Without a provider, or with a layout that failed, there is
    // nothing to compare and the list is empty.
    const rules = kit().ask('rulesProvider') as { stairLine?(figures: Record<string, number>): string[] } | undefined;
    if ('error' in layout || !rules?.stairLine) return [];
    const { riser, tread } = layout;
    // Riser and tread are those of the finished layout, which can differ from the settings; the
    // width is the one set. The last figure is two risers plus a tread, so 180 and 270 give 630.
    return rules.stairLine({ 'stair.riser.max': riser, 'stair.tread.min': tread, 'stair.width.min': settings.width, 'stair.rise2going.range': 2 * riser + tread });
  };
  // Tells what a click at q would make. Before the first click the stair starts at q itself; with
  // q closer than 1 to the start there is no direction to take, so the angle stays as it was in
  // settings.
  const specTo = (q: Point): StairSpec => {
    const [start, through] = kit().S.chain;
    if (!start || distance(start, q) < 1) return { ...settings, start: start ?? q };
    const spec = { ...settings, start, angle: (angleOf(sub(q, start)) * 180) / Math.PI };
    // For these forms q gives only the direction. How far the stair runs follows from its height
    // and treads.
    if (settings.kind !== 'curved') return spec;
    // until it is bent, it goes round as far as usual
    return through ? { ...spec, through, end: q } : { ...spec, ...defaultArc(spec) };
  };
  const layoutNow = (spec: StairSpec) => stairLayout(spec, stairHeight(spec, kit().S.level, kit().S.data?.levels ?? []).height);

  const pen = createPen(kit, (p) => {
    const { S, level, commit, status, faceChanged } = kit();
    // Points needed before the click that places: start and a point passed for a curved stair, the
    // start alone for the others.
    const more = settings.kind === 'curved' ? 2 : 1;
    if (S.chain.length < more) {
      // A second click on the start is ignored, as it would give neither a direction nor a bend.
      if (!S.chain.length || distance(S.chain[0], p) >= 1) S.chain = [...S.chain, p];
      return faceChanged();
    }
    const spec = specTo(p);
    const layout = layoutNow(spec);
    // The chain is kept on an error, and also when the commit below fails, so the last point can
    // be clicked again elsewhere.
    if ('error' in layout) return status(t(layout.error), true);
    if (!level || !commit(placeStair({ storey: level.guid, ...spec }), { label: t('res.stair'), verb: t('model.verb.drew') })) return undefined;
    settings.angle = spec.angle; // the next one begins that way
    S.chain = [];
    return faceChanged();
  });
  // The second hint stands twice so that both lists have three entries, which lets face() look one
  // up by chain length capped at 2.
  const hints = () => ['stair.hint1', ...(settings.kind === 'curved' ? ['stair.hint.through', 'stair.hint.end'] : ['stair.hint2', 'stair.hint2'])];
  return {
    tools: [TOOL],
    face: () => ({ label: t('res.stair'), icon: stairIcon, options: options.element, hint: t(hints()[Math.min(kit().S.chain.length, 2)]) }),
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
      // Changed past the option field, so the options must be refreshed to show it and the overlay
      // redrawn to turn the preview.
      settings.turn = settings.turn === 'left' ? 'right' : 'left';
      options.refresh();
      kit().redrawOverlay();
      return true;
    },
    escape() {
      const { S, faceChanged } = kit();
      // With no points to drop the key is declined; otherwise one press drops the whole chain.
      if (!S.chain.length) return false;
      S.chain = [];
      faceChanged();
      return true;
    },
    overlay(overlay) {
      if (kit().S.tool !== TOOL) return;
      pen.overlay(overlay);
      const to = pen.aim;
      if (!to) return;
      const layout = layoutNow(specTo(to));
      showStair(overlay, layout, to, kit());
      // Has to follow showStair, which sets the hud for errors and layouts alike, so the hud is
      // there to add to. Broken rules are only listed here and don't stop the stair from being
      // placed.
      for (const rule of broken(layout)) overlay.hud!.text += `\n✗ ${rule}`;
    },
  };
}

/**
 * Shared by the clicking and the sketching tool. It adds to the overlay's walls and lines and
 * replaces its hud. On an error no stair is drawn, and the message appears at the given point,
 * which is not used otherwise.
 */
export function showStair(overlay: OverlayRecord, layout: StairLayout | { error: string }, at: Point, { t, units }: DrawKit): void {
  if ('error' in layout) {
    overlay.bad = true;
    overlay.hud = { p: at, text: t(layout.error) };
    return;
  }
  overlay.walls.push(...layout.outline);
  overlay.lines.push(...stepLines(layout), ...arrowSegs(layout.walk));
  // beside the first flight, clear of what is typed at the pointer
  const [a, b] = layout.outline[0];
  overlay.hud = { p: mul(add(a, b), 0.5), text: `${layout.risers} × ${fmtLen(layout.riser, units)} / ${lenMark(layout.tread, units)}` };
}

/// The front edge of each step.
export function stepLines({ pieces, walk }: StairLayout): number[][] {
  // Landings give no line here. Treads are counted anew in each flight, so the first one has no
  // tread before it and is measured from where its flight begins. Each result is one segment, as x
  // and y of both ends.
  return pieces.flatMap((piece) => (piece.kind === 'landing' ? [] : piece.treads.map(({ poly }, i) => {
    const { a, b } = frontEdge(poly, piece.treads[i - 1]?.poly ?? null, i ? walk[0] : piece.from);
    return [...a, ...b];
  })));
}
