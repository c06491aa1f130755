/// The View range dialog: how high a plan is cut and how far it sees, what it hides or fades, its scale, detail and turn.
/// A plan can follow a template, whose settings show then, or lend its settings to a new one.

import { typedNumber } from '../../../base/typed-number';
import { openDialog } from '../../../shell/dialogs/dialog';
import { h } from '../../../shell/look/h';
import type { HalvynContext } from '../../core/state';
import type { Operation } from '../../write/operation';
import { fmtLen, getDisplayUnits, parseLen, unitMark } from '../../core/units';
import type { Run } from '../browser/folders-ui';
import { phaseOf } from '../looks/view-looks';
import type { PlanTarget, ProjectViews } from '../project-views';
import { saveCopy } from '../records/copies';
import { deleteTemplate } from '../records/delete-template';
import { MOST_THROUGH, setCategory, type Display } from '../../plan/scene/display';
import { normHand, VIEWPENS_PSET } from '../records/hands';
import { cleanTurn, PLAN_DETAILS, type Detail, type PlanSettings, type PlanTurn } from '../records/plan-settings';
import { cleanStairs, type StairSettings } from '../../stairs/stair-settings';
import { effectiveView, setPlanView, UNCHANGED, type EffectiveView, type ViewSource } from '../records/plan-views';
import { unchanged } from '../records/shown';
import { readRows } from '../../write/rows';
import { readUnderlay, underlayText } from './underlay';
import { saveTemplate, type Template } from '../records/templates';
import { scalesFor, scaleText } from '../records/scales';

/// The element categories of the dialog, each with the key of its words.
export const CATEGORIES: readonly (readonly [cls: string, words: string])[] = [
  ['IfcSlab', 'model.pv.cat.slabs'],
  ['IfcRoof', 'model.pv.cat.roofs'],
  ['IfcColumn', 'model.pv.cat.columns'],
  ['IfcBeam', 'model.pv.cat.beams'],
  ['IfcStair', 'model.pv.cat.stairs'],
  ['IfcRamp', 'model.pv.cat.ramps'],
  ['IfcRailing', 'model.pv.cat.railings'],
  ['IfcFurniture', 'model.pv.cat.furniture'],
  ['IfcFurnishingElement', 'model.pv.cat.furnishing'],
  ['IfcFlowTerminal', 'model.pv.cat.fixtures'],
  ['IfcLightFixture', 'model.pv.cat.lights'],
  ['IfcPipeSegment', 'model.pv.cat.pipes'],
  ['IfcDuctSegment', 'model.pv.cat.ducts'],
  ['IfcSpace', 'model.pv.cat.rooms'],
  ['IfcAnnotation', 'model.pv.cat.annotations'],
];

export interface RangeUi {
  open(target: PlanTarget): void;
}

/**
 * The settings that the fields and the category table can change. The template's name and the
 * underlay are not among them, so `accept` adds those two itself.
 */
type Shown = Pick<PlanSettings, 'cut' | 'top' | 'bottom' | 'depth' | 'scale' | 'detail' | 'stairs' | 'display' | 'hiddenClasses'> & PlanTurn;

/**
 * The dialog writes nothing but through `run`, whose answer is the refusal in words, or null or
 * undefined when the operation went through.
 */
export function createRangeUi(app: HalvynContext, views: ProjectViews, run: Run): RangeUi {
  const { t } = app;

  // Builds all controls anew at each call, so nothing typed in an earlier dialog is carried over.
  // When the level or its settings are not found, no dialog opens.
  const open = (target: PlanTarget) => {
    // A copy goes by its own id whatever its level and kind; otherwise a plan of level X reads
    // `plan:X` and its ceiling plan `rcp:X`.
    const key = target.copy ? `callout:${target.copy}` : `${target.kind}:${target.level}`;
    const level = views.levelOf(target.level);
    const effective = views.planSettings(key);
    if (!level || !effective) return;
    const units = getDisplayUnits();
    // Where the view's own record lies: a copy carries it as `range`, levels have one map for
    // ceiling plans and one for plans. A view that was not changed yet may have no record, and
    // `unchanged` stands in for it below.
    const record = target.copy ? views.now.copies.find(({ id }) => id === target.copy)?.range : (target.kind === 'rcp' ? views.now.rcps : views.now.views).get(level.id);
    const alone = effectiveView((record ?? unchanged(views.now, level.id, target.kind)) as ViewSource, [], 0, target.kind); // without its template
    const own = shownOf(alone);
    // Settings of single elements have no field here. They are held aside and handed back by
    // `rangeFields`, or applying the dialog would drop them.
    const byElement = own.display.byElement;
    // The turn is kept beside its field, because the field shows two decimals only. A turn of
    // 12.3456 shows as 12.35, yet 12.3456 is what gets saved as long as nobody types there.
    let { turnBy, turnDeg } = own;

    const length = () => h('input', { class: 'input', inputMode: 'decimal', autocomplete: 'off' });
    const [cut, top, bottom, depth] = [length(), length(), length(), length()];
    const scale = h('select', { class: 'select' }, scalesFor(units).map((each) => new Option(each ? scaleText(each, units) : t('model.pv.scale.fit'), String(each))));
    const detail = h('select', { class: 'select' }, PLAN_DETAILS.map((each) => new Option(t(`model.pv.detail.${each}`), each)));
    const turn = h('input', { class: 'input', inputMode: 'decimal', autocomplete: 'off' });
    // Runs on typing, not when `show` sets the value, so a turn taken from a wall keeps its
    // `turnBy` until someone types. Zero, or a text that is no number, gives an empty `turnBy` and
    // 0 degrees; `rangeFields` refuses the unreadable text later.
    turn.oninput = () => {
      const angle = typedNumber(turn.value) || 0;
      [turnBy, turnDeg] = [angle ? 'angle' : '', angle];
    };
    const stairs = h('select', { class: 'select' }, (['scale', 'outline', 'simple', 'full'] as const).map((each) => new Option(t(`model.pv.stairs.${each}`), each)));
    const numbers = h('select', { class: 'select' }, (['all', 'ends', 'none'] as const).map((each) => new Option(t(`model.pv.numbers.${each}`), each)));
    const check = () => h('input', { type: 'checkbox' });
    const [text, breakLine, above] = [check(), check(), check()];
    const categories = CATEGORIES.map(([cls, words]) => ({
      cls,
      words,
      shown: h('input', { type: 'checkbox', 'aria-label': t('model.pv.cat.shown', { what: t(words) }) }),
      halftone: h('input', { type: 'checkbox', 'aria-label': t('model.pv.cat.halftone', { what: t(words) }) }),
      through: h('input', { class: 'input', type: 'number', min: '0', max: String(MOST_THROUGH), step: '10', 'aria-label': t('model.pv.cat.through', { what: t(words) }) }),
    }));
    const follows = h('select', { class: 'select' });
    // Taken from the effective settings, and edited outside the fieldset, so the underlay can
    // still be changed while a template locks the other fields.
    const below = readUnderlay(effective.underlay);
    // Copies stand among the callouts, as both have keys that begin with `callout:`.
    const offered = { plan: views.now.levels.map(({ guid }) => `plan:${guid}`), rcp: views.now.levels.map(({ guid }) => `rcp:${guid}`), callout: [...views.now.callouts, ...views.now.copies].map(({ id }) => `callout:${id}`) };
    // A view can't lie under itself, and a callout is offered only when the view at its root is a
    // plan or a ceiling plan.
    const fits = (view: string) => view !== key && ['plan', 'rcp'].includes(views.rootOf(view)?.kind ?? '');
    const under = h('select', { class: 'select' }, new Option(t('model.pv.underlay.none'), ''));
    for (const [kind, all] of Object.entries(offered)) {
      const options = all.filter(fits).map((view) => new Option(views.anyName(view), view));
      if (options.length) under.append(h('optgroup', { label: t(`model.vs.kind.${kind}`) }, options));
    }
    // When the stored view is not among the options, the select goes blank and reads as empty, so
    // applying then stores no underlay.
    under.value = below.view;
    // The first two are lengths in the units of display, the third is plain degrees.
    const [underX, underY, underTurn] = [below.dx, below.dy, below.turn].map((value, i) => h('input', { class: 'input', inputMode: 'decimal', autocomplete: 'off', value: i < 2 ? fmtLen(value, units) : String(value) }));
    const whereUnder = h('div', { class: 'fields' });
    under.onchange = () => (whereUnder.hidden = !under.value);
    const note = h('p', { class: 'notice small', hidden: true });
    const error = h('p', { class: 'bad', role: 'alert' });

    const show = (settings: Shown) => {
      // `zero` is only tested for being there: with it a 0 leaves the field blank, so that the
      // placeholder shows. That holds for the top alone; a cut, bottom or depth of 0 is written
      // out as a length.
      const put = (input: HTMLInputElement, mm: number, zero = '') => (input.value = mm || !zero ? fmtLen(mm, units) : '');
      put(cut, settings.cut);
      put(top, settings.top, 'level');
      put(bottom, settings.bottom);
      put(depth, settings.depth);
      // A select can't show a value it has no option for, and would read as empty, which
      // `rangeFields` turns into 0. So a stored scale outside the usual list gets an option of its
      // own first.
      if (![...scale.options].some(({ value }) => value === String(settings.scale))) scale.add(new Option(scaleText(settings.scale, units), String(settings.scale)));
      scale.value = String(settings.scale);
      detail.value = settings.detail;
      ({ turnBy, turnDeg } = settings);
      turn.value = String(Math.round(turnDeg * 100) / 100);
      stairs.value = settings.stairs.detail;
      numbers.value = settings.stairs.numbers;
      [text.checked, breakLine.checked, above.checked] = [settings.stairs.text, settings.stairs.breakLine, settings.stairs.above];
      // A category without a stored setting shows as neither faded nor seen through. The tick
      // means shown, the reverse of `hiddenClasses`.
      for (const { cls, shown, halftone, through } of categories) {
        const setting = settings.display.byCategory[cls];
        shown.checked = !settings.hiddenClasses.includes(cls);
        halftone.checked = !!setting?.halftone;
        through.value = String(setting?.seeThrough ?? 0);
      }
    };
    /// The settings that the fields give, or nothing when a length does not read.
    const rangeFields = (): Shown | null => {
      // An empty length counts as 0, which `put` relies on for a blank top. One text that does not
      // read makes the whole result null, so half of the fields are not saved without the rest.
      const lengths = [cut, top, bottom, depth].map(({ value }) => (value.trim() ? parseLen(value, units) : 0));
      // Only checked here. The turn that is returned comes from `turnBy` and `turnDeg`, which have
      // not been rounded.
      const angle = turn.value.trim() ? typedNumber(turn.value) : 0;
      if (!lengths.every(Number.isFinite) || !Number.isFinite(angle)) return null;
      // Starts from the view's own categories and lays the rows over them one by one. The
      // see-through value is rounded and held between 0 and `MOST_THROUGH`: 12.6 becomes 13, -5
      // becomes 0, and an empty field, whose number is NaN, becomes 0 as well.
      const display = categories.reduce(
        (all: Display, { cls, halftone, through }) => setCategory(all, cls, { halftone: halftone.checked, seeThrough: Math.min(MOST_THROUGH, Math.max(0, Math.round(through.valueAsNumber) || 0)) }),
        { byElement, byCategory: own.display.byCategory },
      );
      // Classes that are hidden but have no row in the table are carried over, since no tick here
      // could stand for them. For those with a row, the ticks alone decide.
      return {
        cut: lengths[0], top: lengths[1], bottom: lengths[2], depth: lengths[3],
        scale: Number(scale.value) || 0,
        detail: detail.value as Detail,
        stairs: cleanStairs({ detail: stairs.value, numbers: numbers.value, text: text.checked, breakLine: breakLine.checked, above: above.checked } satisfies Record<keyof StairSettings, unknown>),
        hiddenClasses: [...own.hiddenClasses.filter((cls) => !CATEGORIES.some(([each]) => each === cls)), ...categories.filter(({ shown }) => !shown.checked).map(({ cls }) => cls)],
        display,
        ...cleanTurn({ turnBy, turnDeg }),
      };
    };

    // One switch for every field inside: disabling the fieldset locks them all, yet their values
    // can still be read, which saving a template needs.
    const controls = h('fieldset', { class: 'bare view-range' });
    /// Shows what a template gives, or the view's own settings.
    const openRange = (name: string) => {
      // A name that finds no template falls back to the view's own settings. Both ways overwrite
      // the fields, so what was typed and not applied is gone after a switch.
      const template = views.now.templates.find((each) => each.name === name);
      show(template ? ofTemplate(template, byElement) : own);
      controls.disabled = !!template;
      tplDelete.disabled = !template;
      note.hidden = !template;
      note.textContent = template ? t('model.pv.tpl.note', { name }) : '';
    };
    // Reads the templates afresh, so it has to run after an operation has changed them. Setting
    // the value of a select fires no change event, hence the direct call of `openRange`.
    const fillTemplates = (name: string) => {
      follows.replaceChildren(new Option(t('model.pv.tpl.none'), ''), ...views.now.templates.map((each) => new Option(each.name, each.name)));
      follows.value = name;
      openRange(name);
    };
    follows.onchange = () => openRange(follows.value);

    const handOf = (view: string) => normHand(readRows(views.writer()!, VIEWPENS_PSET).get(view)?.hand);
    const tplName = h('input', { class: 'input', maxLength: 80, placeholder: t('model.pv.tpl.name'), 'aria-label': t('model.pv.tpl.name') });
    const tplSave = h('button', { type: 'button', class: 'button' }, t('model.pv.tpl.save'));
    const tplDelete = h('button', { type: 'button', class: 'button' }, t('model.pv.tpl.delete'));
    // Saves what the fields show, also while they are locked by a template; under another name
    // this gives a template with the same fields. It does not touch the view, which follows the
    // new template only once the dialog is applied.
    tplSave.onclick = () => {
      const settings = rangeFields();
      const name = tplName.value.trim();
      // what the view bar sets goes with it
      const source = views.now.templates.find((each) => each.name === follows.value) ?? { ...alone, hand: handOf(key) };
      // Phase and hand have no field here and come from the followed template, or else from the
      // view. An empty error text means that it worked, and only then is the list filled again
      // with the new name chosen.
      error.textContent = !settings ? t('model.err.length') : (run(saveTemplate(name, { ...settings, ...phaseOf(source), hand: source.hand }), name, 'model.verb.made') ?? '');
      if (!error.textContent) fillTemplates(name);
    };
    tplDelete.onclick = () => {
      const { value } = follows;
      if (value) error.textContent = run(deleteTemplate(value), value, 'model.verb.deleted') ?? '';
      fillTemplates('');
    };

    // In feet and inches the label goes without a unit; with other units it ends in the mark in
    // brackets.
    const mm = (label: string, input: HTMLInputElement, placeholder = '') => {
      input.placeholder = placeholder;
      return h('label', { class: 'field' }, h('span', null, units === 'ftin' ? t(label) : `${t(label)} (${unitMark(units)})`), input);
    };
    const field = (label: string, control: HTMLElement) => h('label', { class: 'field' }, h('span', null, t(label)), control);
    const tick = (label: string, control: HTMLElement) => h('label', { class: 'field check' }, control, h('span', null, t(label)));
    controls.append(
      h('div', null, h('div', { class: 'fields' }, mm('model.pv.cut', cut), mm('model.pv.top', top, t('model.pv.top.level')), mm('model.pv.bottom', bottom), mm('model.pv.depth', depth), field('model.pv.scale', scale), field('model.pv.detail', detail), field('model.pv.turn', turn), field('model.pv.stairs', stairs), field('model.pv.numbers', numbers)), h('div', { class: 'ticks' }, tick('model.pv.stairs.text', text), tick('model.pv.stairs.break', breakLine), tick('model.pv.stairs.above', above))),
      h(
        'table',
        { class: 'table' },
        h('thead', null, h('tr', null, ['model.pv.cat', 'model.pv.shown', 'model.pv.halftone', 'model.pv.through'].map((head) => h('th', null, t(head))))),
        h('tbody', null, categories.map(({ words, shown, halftone, through }) => h('tr', null, h('td', null, t(words)), h('td', null, shown), h('td', null, halftone), h('td', null, through)))),
      ),
    );
    whereUnder.append(mm('model.pv.underlay.dx', underX), mm('model.pv.underlay.dy', underY), field('model.pv.underlay.turn', underTurn));
    // The handler above has not run yet, so the first state is set by hand.
    whereUnder.hidden = !under.value;
    // Only plans follow templates. A ceiling plan gets neither the list nor the line of template
    // buttons, and shows its own settings at once.
    const isPlan = target.kind === 'plan';
    if (isPlan) fillTemplates(effective.template);
    else show(own);
    openDialog({
      title: t('model.pv.range.title', { name: views.anyName(key) }),
      class: 'range-dialog',
      size: 'wide',
      content: h(
        'div',
        { class: 'stack' },
        h('div', { class: 'fields' }, isPlan && field('model.pv.tpl', follows), field('model.pv.underlay', under)),
        whereUnder,
        note,
        controls,
        isPlan && h('div', { class: 'line tpl' }, tplName, tplSave, tplDelete),
        error,
      ),
      buttons: [{ id: '', label: t('model.gp.cancel') }, { id: 'yes', label: t('model.pv.apply') }],
      // False keeps the dialog open. Cancel has an empty id and so closes without reading any
      // field.
      accept(button) {
        if (!button) return true;
        // A view that follows a template saves none of the fields, as they show the template's
        // values. Its own settings stay in its record and show again when it is set free. The
        // empty object still passes the check below, where null does not.
        const settings = follows.value ? {} : rangeFields();
        const [dx, dy] = [underX, underY].map(({ value }) => (value.trim() ? parseLen(value, units) : 0));
        const underlay = { view: under.value, dx, dy, turn: underTurn.value.trim() ? typedNumber(underTurn.value) : 0 };
        if (!settings || ![dx, dy, underlay.turn].every(Number.isFinite)) {
          error.textContent = t('model.err.length');
          return false;
        }
        // Choosing a template named A sends just the underlay and `template: 'A'`; choosing none
        // sends all fields and an empty name, which ends the following. For a ceiling plan the
        // spread of `false` adds nothing.
        const change = { ...settings, underlay: underlayText(underlay), ...(isPlan && { template: follows.value }) };
        const operation = target.copy ? saveCopy(target.copy, { range: change }) : setPlanView(target.level, change, target.kind, UNCHANGED);
        const refusal = run(operation as Operation, t(isPlan ? 'model.pv.what' : 'model.pv.rcpwhat', { level: level.name }), 'model.verb.changed');
        error.textContent = refusal ?? '';
        return !refusal;
      },
    });
  };

  return { open };
}

/**
 * The list of hidden classes is copied, so the dialog holds an array of its own.
 */
const shownOf = (view: EffectiveView): Shown => ({ ...view, hiddenClasses: [...view.hiddenClasses] });

/**
 * A template decides by category only; what was set for single elements stays that of the view.
 */
const ofTemplate = (template: Template, byElement: Display['byElement']): Shown => ({ ...template, display: { byElement, byCategory: template.display.byCategory } });
