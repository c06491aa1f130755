/// Drawing curtain systems along a line in the plan, and the properties of one that is picked.

import { angleOf, direction, distance, dot, sub, type Point } from '../../../base/plane';
import { iconNames } from '../../../shell/icons/icon';
import { h } from '../../../shell/look/h';
import type { HalvynContext, Picked, PropertyRow, SectionContent } from '../../app/state';
import { lengthInput, optionField } from '../../plan/draw/fields';
import type { DrawExtension, DrawKit } from '../../plan/draw/kit';
import { fmtLen, lenMark, parseLen, unitMark } from '../../plan/units/lengths';
import type { OpResult, Operation } from '../../write/operation';
import { readCurtains } from '../curtain/curtain-model';
import { attachCurtainTop, changeCurtain, gridChange, mullionChange, placeCurtain } from '../curtain/curtain-ops';
import { CURTAIN_DEFAULTS, linesAtSpacing, MULLION_PROFILES, wallCurtain } from '../curtain/layout';
import { attachChoices } from '../shapes/surfaces';

const [curtainIcon] = iconNames('layout-grid');
const STRAIGHT = Math.PI / 4;

export function curtainTool(kit: () => DrawKit): DrawExtension {
  const settings = { spacingU: CURTAIN_DEFAULTS.spacingU, spacingV: 0, height: 0 }; // 0 for the storey's height
  let from: Point | null = null;
  let at: Point | null = null;
  let options: HTMLElement | null = null;

  const height = () => settings.height || kit().level?.height || 3000;
  const fill = () => {
    const { t, status } = kit();
    options ??= h('div', { class: 'plan-options' });
    const refused = () => status(t('model.err.length'), true);
    const field = (key: keyof typeof settings, label: string, value: number) =>
      optionField(t(label), lengthInput(value, `cw${key}`, (mm) => void (settings[key] = mm), { zero: key !== 'height', refused }));
    options.replaceChildren(field('height', 'plan.height', height()), field('spacingU', 'curtain.spacing.u', settings.spacingU), field('spacingV', 'curtain.spacing.v', settings.spacingV));
    return options;
  };
  const aim = (p: Point, event: MouseEvent): Point => {
    const { snapAt, snapFrom } = kit();
    const snap = from ? snapFrom(p, event, from) : snapAt(p, event);
    if (!from || snap.kind !== 'free' || !event.shiftKey) return snap.p;
    // Shift keeps it level, upright or at 45 degrees
    const u = direction(Math.round(angleOf(sub(snap.p, from)) / STRAIGHT) * STRAIGHT);
    const along = dot(sub(snap.p, from), u);
    return [from[0] + u[0] * along, from[1] + u[1] * along];
  };
  const forget = () => {
    from = null;
    kit().faceChanged();
  };

  return {
    tools: ['curtain'],
    face: () => ({ label: kit().t('curtain.system'), icon: curtainIcon, options: options ?? fill(), hint: kit().t(`curtain.hint.${from ? 1 : 0}`) }),
    toolChanged(name) {
      from = null;
      if (name === 'curtain') fill();
    },
    move(p, event) {
      at = aim(p, event);
      kit().redrawOverlay();
    },
    click(p, event) {
      const { level, writer, commit, status, t, faceChanged } = kit();
      const to = aim(p, event);
      if (!from) {
        from = to;
        return faceChanged();
      }
      if (!level) return;
      // the plane stands in the model's own axes
      const m = writer().storeyWorld(level.id);
      const [a, b] = [from, to].map(([x, y]): Point => [m[0] * x + m[4] * y + m[12], m[1] * x + m[5] * y + m[13]]);
      const plane = wallCurtain({ a, b, z: m[14], height: height() });
      if (!plane) return status(t('model.err.cw.outline'), true);
      const { spacingU, spacingV } = settings;
      if (commit(placeCurtain({ storey: level.guid, ...plane, spacingU, spacingV }), { label: t('curtain.system'), verb: t('model.verb.drew') })) forget();
    },
    escape() {
      if (!from) return false;
      forget();
      return true;
    },
    overlay(overlay) {
      if (kit().S.tool !== 'curtain' || !from || !at) return;
      const length = distance(from, at);
      if (length < 1) return;
      const n: Point = [(-(at[1] - from[1]) / length) * (CURTAIN_DEFAULTS.mullion.depth / 2), ((at[0] - from[0]) / length) * (CURTAIN_DEFAULTS.mullion.depth / 2)];
      overlay.walls.push([[from[0] + n[0], from[1] + n[1]], [from[0] - n[0], from[1] - n[1]], [at[0] - n[0], at[1] - n[1]], [at[0] + n[0], at[1] + n[1]]]);
      overlay.dims.push({ a: from, b: at, text: lenMark(length, kit().units), offPx: 22 });
    },
  };
}

export function curtainSection(app: HalvynContext, kit: () => DrawKit): (picked: Picked) => SectionContent | null {
  const { t } = app;
  return ({ entry, ids, keys, cls }) => {
    if (entry !== app.cur() || ids.length !== 1 || cls !== 'IfcCurtainWall') return null;
    const { units, commit, writer } = kit();
    const w = writer();
    const curtain = readCurtains(w).find(({ id }) => id === ids[0]);
    if (!curtain) return null;
    const { guid, outline, mullion, attachTop } = curtain;
    const change = (operation: Operation<OpResult>) => commit(operation, { label: t('curtain.system'), verb: t('model.verb.changed'), select: keys });
    const length = (label: string, value: number, edit: (mm: number) => unknown): PropertyRow => ({
      label: t(label),
      value: fmtLen(value, units),
      unit: units === 'ftin' ? '' : unitMark(units),
      edit(text) {
        const mm = parseLen(text, units);
        if (mm >= 0) edit(mm);
        else app.status(t('model.err.length'), true);
      },
    });
    const top = Math.max(...outline.map(([, v]) => v));
    const raise = (height: number) => {
      const { spacingV, linesV, mullions } = curtain;
      const raised = outline.map(([u, v]): Point => [u, v === top ? height : v]);
      return change(changeCurtain(guid, { outline: raised, linesV: spacingV ? linesAtSpacing(0, height, spacingV, mullions) : linesV.filter(({ at }) => at < height - 1) }));
    };
    const sizes = [...MULLION_PROFILES, ...(MULLION_PROFILES.some(({ width, depth }) => width === mullion.width && depth === mullion.depth) ? [] : [mullion])];
    const name = ({ width, depth }: typeof mullion) => `${width}:${depth}`;
    const roofs = attachChoices(w).filter(({ kind }) => kind === 'roof');
    return {
      id: 'Orvane_Curtain',
      title: t('curtain.system'),
      rows: [
        length('plan.height', top, (height) => height >= 100 && raise(height)),
        length('curtain.spacing.u', curtain.spacingU, (spacing) => change(gridChange(guid, { dir: 'u', spacing }))),
        length('curtain.spacing.v', curtain.spacingV, (spacing) => change(gridChange(guid, { dir: 'v', spacing }))),
        {
          label: t('curtain.mullion'),
          value: name(mullion),
          choices: sizes.map((size) => ({ value: name(size), label: `${lenMark(size.width, units)} × ${lenMark(size.depth, units)}` })),
          edit(size) {
            const [width, depth] = size.split(':').map(Number);
            change(mullionChange(guid, { width, depth }));
          },
        },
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
