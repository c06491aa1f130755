/// Drawing curtain systems along a line in the plan, and the properties of one that is picked.

import { angleOf, direction, distance, dot, mix, sub, type Point } from '../../../base/plane';
import { iconNames } from '../../../shell/icons/icon';
import { h } from '../../../shell/look/h';
import type { HalvynContext, Picked, SectionContent } from '../../core/state';
import { lengthInput, optionField, selectInput } from '../../plan/draw/fields';
import type { DrawExtension, DrawKit } from '../../plan/draw/kit';
import { fmtLen, lenMark } from '../../core/units';
import { lengthRow } from '../../plan/tools/length-row';
import type { OpResult, Operation } from '../../write/operation';
import { readCurtains } from '../curtain/curtain-model';
import { attachCurtainTop, changeCurtain, gridChange, mullionChange, placeCurtain, whole, type NewCurtain } from '../curtain/curtain-ops';
import { CURTAIN_DEFAULTS, layoutCurtain, linesAtSpacing, MULLION_PROFILES, wallCurtain, type CurtainSpec } from '../curtain/layout';
import { attachChoices } from '../shapes/surfaces';
import { usualSizes } from './usual-sizes';

/**
 * Draws a curtain system between two clicks and edits a picked one in the properties. Pointer
 * positions pass through `aim`, which snaps them. `specOf` then turns start and end into a spec in
 * model coordinates, which the overlay previews and the second click commits. The option fields
 * write straight into the shared `settings` and `size`, so a typed value also serves later
 * drawings. The properties half reads the curtain from the model again and sends each edit as an
 * operation of its own.
 */
const [curtainIcon] = iconNames('curtain-wall');
const STRAIGHT = Math.PI / 4;

export function curtainTool(kit: () => DrawKit): DrawExtension {
  const { spacingU: usual, mullion, panel } = CURTAIN_DEFAULTS;
  const settings = { spacingU: usual, spacingV: 0, height: 0, base: 0, thickness: panel.thickness }; // height 0 for the storey's
  const follow = usualSizes(settings);
  // Both parts of the spec hang on this: `specOf` sets `mullions` from whether it is null and adds
  // a `mullion` only when it is not.
  let size: typeof mullion | null = mullion; // null for no mullions
  let from: Point | null = null;
  let at: Point | null = null;
  let options: HTMLElement | null = null;

  // Falls through on 0 as well as on a missing value: a setting of 0 on a storey of 2800 gives
  // 2800, and with no storey height it gives 3000.
  const height = () => settings.height || kit().level?.height || 3000;
  const fill = () => {
    const { t, status, units } = kit();
    // The element is made once and only its children are replaced, so a bar that already holds it
    // shows the new fields.
    options ??= h('div', { class: 'plan-options' });
    const refused = () => status(t('model.err.length'), true);
    // `value` is separate from the setting because the height field shows the storey's height
    // while the setting itself is still 0.
    const field = (key: keyof typeof settings, label: string, value = settings[key]) =>
      optionField(t(label), lengthInput(value, `cw${key}`, (mm) => void (settings[key] = mm), { zero: key.startsWith('spacing'), any: key === 'base', refused }));
    const sizes = MULLION_PROFILES.map((each) => [sizeKey(each), `${fmtLen(each.width, units)} × ${lenMark(each.depth, units)}`] as const);
    // A key that matches no profile leaves `size` null, which means no mullions.
    const take = (key: string) => void (size = MULLION_PROFILES.find((each) => sizeKey(each) === key) ?? null);
    options.replaceChildren(
      field('height', 'plan.height', height()),
      field('base', 'curtain.base'),
      field('spacingU', 'curtain.uprights'),
      field('spacingV', 'curtain.transoms'),
      optionField(t('curtain.mullion'), selectInput([['', t('curtain.mullion.none')], ...sizes], size ? sizeKey(size) : '', 'cwmullion', take)),
      field('thickness', 'curtain.glass'),
    );
    return options;
  };
  /// The system from one plan point to another, or null when they make none.
  const specOf = (start: Point, end: Point): NewCurtain | null => {
    const { level, storeyMatrix, S } = kit();
    // the plane stands in the model's own axes
    const m = storeyMatrix(S.level);
    if (!level || !m) return null;
    // The matrix is stored by columns: 0, 1 and 4, 5 turn the point, 12 and 13 move it. Without a
    // turn and with a shift of 5000 in x, [1000, 2000] becomes [6000, 2000].
    const [a, b] = [start, end].map(([x, y]): Point => [m[0] * x + m[4] * y + m[12], m[1] * x + m[5] * y + m[13]]);
    // The base counts from the storey's own level: a storey at 3000 with a base of 100 starts the
    // plane at 3100.
    const plane = wallCurtain({ a, b, z: m[14] + settings.base, height: height() });
    const { spacingU, spacingV, thickness } = settings;
    return plane && { storey: level.guid, ...plane, spacingU, spacingV, mullions: !!size, ...(size && { mullion: size }), panel: { thickness } };
  };
  const aim = (p: Point, event: MouseEvent): Point => {
    const { snapAt, snapFrom } = kit();
    const snap = from ? snapFrom(p, event, from) : snapAt(p, event);
    // Shift straightens only a free point. One that snapped to something keeps its exact place,
    // even if the line is then at an odd angle.
    if (!from || snap.kind !== 'free' || !event.shiftKey) return snap.p;
    // Shift keeps it level, upright or at 45 degrees
    const u = direction(Math.round(angleOf(sub(snap.p, from)) / STRAIGHT) * STRAIGHT);
    // Projecting on the rounded direction keeps the end close to the pointer: from [0, 0] to
    // [1000, 800] is about 39 degrees, rounds to 45, and ends at about [900, 900].
    const along = dot(sub(snap.p, from), u);
    return [from[0] + u[0] * along, from[1] + u[1] * along];
  };
  const forget = () => {
    from = null;
    kit().faceChanged();
  };

  return {
    tools: ['curtain'],
    // The hint depends on `from`, so code that sets or clears it while the tool is in use has to
    // call `faceChanged` too.
    face: () => ({ label: kit().t('curtain.system'), icon: curtainIcon, options: options ?? fill(), hint: kit().t(`curtain.hint.${from ? 1 : 0}`) }),
    toolChanged(name) {
      from = null;
      if (name !== 'curtain') return;
      // Before `fill`, so that the fields are built from the settings as they stand after this
      // call.
      follow(kit().units);
      fill();
    },
    move(p, event) {
      at = aim(p, event);
      kit().redrawOverlay();
    },
    click(p, event) {
      const { commit, status, t, faceChanged } = kit();
      // Worked out before `from` changes, since `aim` snaps differently once there is a start.
      const to = aim(p, event);
      if (!from) {
        from = to;
        return faceChanged();
      }
      // Kept apart because `forget` clears `from`. The drawing ends before the spec is tried, so a
      // refused line also starts again from the first click.
      const start = from;
      forget();
      if (distance(start, to) < 1) return;
      const spec = specOf(start, to);
      if (spec) commit(placeCurtain(spec), { label: t('curtain.system'), verb: t('model.verb.drew') });
      else status(t('model.err.cw.outline'), true);
    },
    escape() {
      if (!from) return false;
      forget();
      return true;
    },
    overlay(overlay) {
      if (kit().S.tool !== 'curtain' || !from || !at) return;
      const length = distance(from, at);
      // The length check also guards the divisions by `length` below.
      const spec = length < 1 ? null : specOf(from, at);
      if (!spec) return;
      const { linesU, totals } = layoutCurtain(whole(spec));
      // Half the default mullion depth, square to the line. For a line along x this is [0, depth /
      // 2], so the band reaches equally far to both sides.
      const n: Point = [(-(at[1] - from[1]) / length) * (CURTAIN_DEFAULTS.mullion.depth / 2), ((at[0] - from[0]) / length) * (CURTAIN_DEFAULTS.mullion.depth / 2)];
      overlay.walls.push([[from[0] + n[0], from[1] + n[1]], [from[0] - n[0], from[1] - n[1]], [at[0] - n[0], at[1] - n[1]], [at[0] + n[0], at[1] + n[1]]]);
      overlay.dims.push({ a: from, b: at, text: lenMark(length, kit().units), offPx: 22 });
      // `line.at` runs along the line in mm: an upright at 1000 on a line of 4000 is mixed at
      // 0.25.
      overlay.points.push(...linesU.map((line) => mix(from!, at!, line.at / length)));
      overlay.hud = { p: at, text: kit().t('curtain.panes', { n: totals.panels }) };
    },
  };
}

/**
 * A width of 50 and a depth of 150 give `50:150`. The mullion row splits this text back into
 * numbers, so both must change together.
 */
const sizeKey = ({ width, depth }: CurtainSpec['mullion']) => `${width}:${depth}`;

export function curtainSection(app: HalvynContext, kit: () => DrawKit): (picked: Picked) => SectionContent | null {
  const { t } = app;
  return ({ entry, ids, keys, cls }) => {
    if (entry !== app.cur() || ids.length !== 1 || cls !== 'IfcCurtainWall') return null;
    const { units, commit, writer } = kit();
    const w = writer();
    const curtain = readCurtains(w).find(({ id }) => id === ids[0]);
    if (!curtain) return null;
    const { guid, outline, mullion, panel, attachTop } = curtain;
    // Passing `keys` as the selection keeps the curtain picked after the edit.
    const change = (operation: Operation<OpResult>) => commit(operation, { label: t('curtain.system'), verb: t('model.verb.changed'), select: keys });
    const length = lengthRow(kit());
    const top = Math.max(...outline.map(([, v]) => v));
    // Only points exactly at the top move. With corners at 3000 and 2600, a new height of 3500
    // lifts the first and leaves the second. With a spacing the transoms are laid out anew;
    // without one they stay, except those less than 1 mm below the new height or above it.
    const raise = (height: number) => {
      const { spacingV, linesV, mullions } = curtain;
      const raised = outline.map(([u, v]): Point => [u, v === top ? height : v]);
      return change(changeCurtain(guid, { outline: raised, linesV: spacingV ? linesAtSpacing(0, height, spacingV, mullions) : linesV.filter(({ at }) => at < height - 1) }));
    };
    // A mullion that is no standard profile joins the list, or the row's value would have no
    // matching choice.
    const sizes = [...MULLION_PROFILES, ...(MULLION_PROFILES.some(({ width, depth }) => width === mullion.width && depth === mullion.depth) ? [] : [mullion])];
    const roofs = attachChoices(w).filter(({ kind }) => kind === 'roof');
    return {
      id: 'Orvane_Curtain',
      title: t('curtain.system'),
      rows: [
        length('plan.height', top, raise, 100),
        length('curtain.spacing.u', curtain.spacingU, (spacing) => change(gridChange(guid, { dir: 'u', spacing, m: curtain.mullions }))),
        length('curtain.spacing.v', curtain.spacingV, (spacing) => change(gridChange(guid, { dir: 'v', spacing, m: curtain.mullions }))),
        {
          label: t('curtain.mullion'),
          value: sizeKey(mullion),
          choices: sizes.map((size) => ({ value: sizeKey(size), label: `${lenMark(size.width, units)} × ${lenMark(size.depth, units)}` })),
          edit(size) {
            const [width, depth] = size.split(':').map(Number);
            change(mullionChange(guid, { width, depth }));
          },
        },
        length('curtain.panel', panel.thickness, (thickness) => change(changeCurtain(guid, { panel: { thickness } })), 1),
        {
          label: t('curtain.attach'),
          value: roofs.some((roof) => roof.guid === attachTop) ? attachTop : '',
          choices: [{ value: '', label: t('curtain.attach.none') }, ...roofs.map((roof) => ({ value: roof.guid, label: roof.label }))],
          edit: (roof) => change(attachCurtainTop([guid], roof)),
        },
      ],
    };
  };
}
