/// What the analysis assumes, carries and combines, as the panel's left side shows and changes it.

import { typedNumber } from '../../../base/typed-number';
import { BOLT_TABLE, BOLTS, designValues, FORM, generateCombos, gradesOf, RISKS, SEISMIC_SYSTEMS, SITE_CLASSES, SLAB_LAYERS, usualConcrete, type Design, type RcForm } from '../../../engines/structure';
import { busy } from '../../../shell/busy/busy';
import { icon, iconNames } from '../../../shell/icons/icon';
import { h } from '../../../shell/look/h';
import { keepTyping } from '../../core/keep-typing';
import { lengths } from '../../core/lengths';
import type { HalvynContext } from '../../core/state';
import { writerOf } from '../../core/writer-of';
import { siteOf } from '../../model/site';
import { freeName } from '../../write/rows';
import { number } from './figures';
import { groundsOf, withLateralCases } from './lateral';
import { changeCase, comboOf, comboText, DIRECTIONS, loadRows, newLoads, resized, wayOf, type LoadForm, type LoadRow, type Way } from './loads';
import type { FrameElement } from './read-elements';
import type { AnalysisSession } from './session';
import { askService, serviceAddress, setServiceAddress } from './site-values';
import { CASE_KINDS, withMadeCombos, type AnalysisSettings, type CaseKind, type Lateral, type Link } from './settings';

/**
 * Builds one column of folding sections in which loads, lateral actions, assumptions, design
 * checks, cases and combinations are shown and edited. Each section reads the session's current
 * settings when it is drawn and sends changes back as functions from old settings to new ones, so
 * settings are replaced and not edited in place. Two things live outside the settings and outlast
 * a redraw: the load being composed and the set of unfolded sections. The caller draws once to
 * fill the element and again after settings, model or selection change. Handlers here redraw by
 * themselves just where the change is not part of the settings.
 */
const [removeIcon, addIcon] = iconNames('x', 'plus');
/**
 * The first letter of a new case's id. Combination texts refer to cases by id, so a second case of
 * a kind needs a different id, which addCase makes.
 */
const LETTER: Record<CaseKind, string> = { dead: 'D', live: 'L', roof: 'R', snow: 'S', wind: 'W', seismic: 'E', other: 'X' };
/**
 * The unit beside a value, looked up both by the type of a stored load and by the kind chosen in
 * the form. The form does not offer 'node', which is needed for listed loads alone.
 */
const UNIT = { udl: 'kN/m', floor: 'kN/m²', point: 'kN', total: 'kN', node: 'kN', settle: 'mm' } as const;
const HOLDS = ['fixed', 'pinned', 'free'] as const;

/**
 * Pairs of id and shown text, in that order: the id is what a select hands to its handler.
 */
type Choices = readonly (readonly [string, string])[];

/**
 * Returns one lasting element and the function that fills it. The element stays empty until draw
 * is first called, and later draws swap its children, so the caller can keep it mounted.
 */
export function createSettingsSide(app: HalvynContext, session: AnalysisSession): { element: HTMLElement; draw(): void } {
  const { t } = app;
  // The load being composed, which is not saved until it is placed. A null 'at' means the distance
  // box is empty, and the empty case id is replaced by a real one when the loads section is drawn.
  const form: LoadForm & { case: string } = { kind: 'udl', way: 'down', value: 5, at: null, case: '' };
  // Ids of the unfolded sections, with loads open at the start. A redraw makes new details
  // elements, which would all fold up if their state were not kept here.
  const open = new Set(['loads']);

  // A function and not a constant, because a save puts a new settings object in place and handlers
  // must not go on reading an earlier one.
  const settings = () => session.now.settings;
  // The change gets the old settings and returns new ones without touching the old. The label is
  // passed on as a text key, not as translated text. The result of the save is dropped, so
  // handlers here do not wait for it.
  const save = (change: (old: AnalysisSettings) => AnalysisSettings, label: string) => void session.save(change, label);

  // ---- controls

  const select = (field: string, label: string, choices: Choices, value: string, take: (value: string) => void, plain = false) => {
    // A plain select has no visible caption, so its name goes into aria-label; otherwise the label
    // element around it names it.
    const control = h('select', { class: 'select', 'data-field': field, 'aria-label': plain ? label : null }, choices.map(([id, text]) => h('option', { value: id, selected: id === value }, text)));
    control.onchange = () => take(control.value);
    return plain ? control : h('label', { class: 'field' }, h('span', null, label), control);
  };
  const input = (field: string, label: string, value: string, take: (text: string) => boolean, unit = '') => {
    // A unit also switches the box to the decimal keyboard and the framed look. A single blank
    // counts as a unit, so callers pass ' ' for numbers that have none to show.
    const control = h('input', { class: unit ? '' : 'input', 'data-field': field, 'aria-label': label, defaultValue: value, inputMode: unit ? 'decimal' : 'text', autocomplete: 'off' });
    control.onchange = () => {
      // The handler returns false to refuse the text, and the box then goes back to what it held
      // when it was drawn. A handler must therefore return true for whatever it has stored.
      if (!take(control.value.trim())) control.value = control.defaultValue;
    };
    return unit ? h('span', { class: 'unit-input' }, control, h('i', null, unit)) : control;
  };
  const remove = (label: string, run: () => void) => h('button', { type: 'button', class: 'icon-button small', 'aria-label': label, 'data-tip': label, onclick: run }, icon(removeIcon, 'small'));
  const add = (label: string, run: () => void) => h('button', { type: 'button', class: 'button quiet small add', onclick: run }, icon(addIcon, 'small'), label);
  const section = (id: string, title: string, ...content: (HTMLElement | null | false)[]) => {
    const details = h('details', { class: 'section', open: open.has(id) }, h('summary', null, title), h('div', { class: 'frame-section' }, content));
    // Keeps the open set in step with what the user folds. Adding or deleting an id twice does no
    // harm, so repeated toggle events are fine.
    details.ontoggle = () => void (details.open ? open.add(id) : open.delete(id));
    return details;
  };

  // ---- the elements that an action is for

  const picked = (): FrameElement[] => {
    const entry = app.cur();
    const { read } = session.now;
    // Without a current model, a finished reading of its elements or a selection there is nothing
    // to match, and the callers fall back to their own defaults.
    if (!entry || !read || !app.ST.viewer.selection.size) return [];
    // Selection keys run across all loaded models, so keys of other models are dropped first.
    // Taking off the model's key base leaves its own id: with base 1000, key 1042 is element 42.
    const ids = new Set([...app.ST.viewer.selection].filter((key) => app.entryOf(key) === entry).map((key) => key - entry.model.keyBase));
    // The elements that were read are known by their global id and not by the viewer's number, so
    // each number is translated before the comparison.
    const guids = new Set([...ids].map((id) => writerOf(entry).guidOf(id)));
    return read.elements.filter(({ gid }) => guids.has(gid));
  };
  /// What is selected, or else the beams: purlins and wall rails only where nothing else lies.
  const targets = (): FrameElement[] => {
    const chosen = picked();
    if (chosen.length) return chosen;
    const lying = (session.now.read?.elements ?? []).filter(({ type }) => type === 'beam');
    const beams = lying.filter(({ cls }) => cls === 'IFCBEAM');
    return beams.length ? beams : lying;
  };

  // ---- loads

  const wayText = (way: string) => t(way === 'down' ? 'frame.ui.dir-down' : `frame.ui.dir-${/[XYZ]/.test(way) ? 'g' : ''}${way.toLowerCase()}`);
  // One listed row can stand for several equal loads of a case, and 'at' holds their positions in
  // that case's list. A change that gives null removes the load, as flatMap drops an empty array:
  // with three loads, 'at' of 0 and 2 and a null change, the middle one remains. The positions
  // belong to the list as it was drawn, so rows must be drawn anew after the loads change.
  const setLoad = ({ case: id, at }: LoadRow, change: (load: AnalysisSettings['cases'][number]['loads'][number]) => ReturnType<typeof resized> | null, label: string) =>
    save((old) => changeCase(old, id, (loads) => loads.flatMap((load, k) => (at.includes(k) ? (change(load) ?? []) : load))), label);
  const loadItem = (row: LoadRow, index: number) => {
    const { load, members } = row;
    // Direction and size are derived from the stored load for display; resized takes an edited
    // size back into the load's own form.
    const { way, value } = wayOf(load);
    const unit = UNIT[load.type];
    // Says where the load acts: slabs, a foot, a node, the one member by its label, or the number
    // of members that share the row.
    const on = load.type === 'floor' ? t('frame.ui.load-floor') : load.type === 'settle' ? t('frame.ui.load-at-foot') : load.type === 'node' ? t('frame.ui.load-at-node') : members.length === 1 ? session.labelOf(members[0]) : t('frame.ui.load-members', { n: members.length });
    const extra = load.type === 'point' ? t('frame.ui.load-point-at', { a: lengths.text(load.a) }) : load.type === 'total' ? t('frame.ui.load-shared') : '';
    const text = [wayText(way), extra, on].filter(Boolean).join(', ');
    return h(
      'li',
      { class: 'frame-load' },
      input(`load.${row.case}.${index}`, t('frame.ui.load-size', { load: text }), number(value, 3), (typed) => {
        const next = typedNumber(typed);
        // Zero is refused like text that is not a number, so a load is taken away with its button
        // and not by emptying its size.
        if (!Number.isFinite(next) || !next) {
          app.status(t('frame.ui.load-bad-value'), true);
          return false;
        }
        // Each load behind the row gets the new size, not just the first of them.
        setLoad(row, (each) => resized(each, next), 'frame.total.undo-edit');
        return true;
      }, unit),
      h('span', { title: text }, text),
      remove(t('frame.ui.load-remove', { load: text }), () => setLoad(row, () => null, 'frame.ui.undo-load-remove')),
    );
  };
  const loadsSection = () => {
    const { cases } = settings();
    const rows = loadRows(settings());
    // The chosen case may have been removed since the last draw. The choice then falls to the
    // first live case, or else the last case in the list, or else an empty id if there are no
    // cases.
    if (!cases.some(({ id }) => id === form.case)) form.case = (cases.find(({ kind }) => kind === 'live') ?? cases[cases.length - 1])?.id ?? '';
    const chosen = picked();
    const all = targets();
    const place = () => {
      // A floor load goes on the slabs and needs no members, so it passes even when there is
      // neither a selection nor a beam.
      if (!all.length && form.kind !== 'floor') return void app.status(t('frame.ui.load-none-selected'), true);
      // The value box accepts any text, so the value is checked here, before a load is made of it.
      // Zero is refused as well.
      if (!Number.isFinite(form.value) || !form.value) return void app.status(t('frame.ui.load-bad-value'), true);
      // Settlement belongs to column feet, so it takes the selected columns and does not use the
      // fallback to all beams. With no column selected the next line stops it.
      const on = form.kind === 'settle' ? picked().filter(({ type }) => type === 'column') : all;
      if (form.kind === 'settle' && !on.length) return void app.status(t('frame.ui.load-no-column'), true);
      // The length is the straight distance between the two ends: from (0, 0, 0) to (3, 4, 0) it
      // is 5. The foot is the lower end, and end a when both lie equally high.
      const members = on.map(({ gid, a, b }) => ({ gid, long: Math.hypot(a[0] - b[0], a[1] - b[1], a[2] - b[2]), foot: a[2] <= b[2] ? a : b }));
      // New loads are put after the existing ones, so the positions of loads already in the case
      // do not shift.
      save((old) => changeCase(old, form.case, (loads) => [...loads, ...newLoads(form, members)]), 'frame.total.undo-add');
    };
    return section(
      'loads',
      t('frame.ui.h-loads'),
      ...cases.flatMap(({ id, name, selfWeight, made }) => {
        const own = rows.filter((row) => row.case === id);
        // A made case without loads is left out of this list; the cases section still shows it.
        if (made && !own.length) return [];
        // The hint that a case has no loads appears just where it has no self-weight either, since
        // a case that carries self-weight is not empty.
        return [
          h('p', { class: 'frame-case' }, h('b', null, name), selfWeight !== 0 && h('span', { class: 'muted' }, t('frame.ui.selfweight', { f: number(selfWeight) }))),
          own.length ? h('ul', null, own.map(loadItem)) : !selfWeight && h('p', { class: 'muted' }, t('frame.ui.no-loads')),
        ];
      }),
      cases.some(({ made }) => made) && h('p', { class: 'muted' }, t('frame.lat.made')),
      h('fieldset', { class: 'bare frame-form' },
        h('legend', null, form.kind === 'settle' ? t('frame.ui.load-on-feet') : form.kind === 'floor' ? t('frame.ui.load-on-slabs') : chosen.length ? t('frame.ui.load-on-selected', { n: chosen.length }) : t('frame.ui.load-on-beams', { n: all.length })),
        h('div', { class: 'fields' },
          select('form.kind', t('frame.ui.load-kind'), (['udl', 'point', 'total', ...(settings().slabs ? (['floor'] as const) : []), 'settle'] as const).map((kind) => [kind, t(`frame.ui.kind-${kind}`)]), form.kind, (kind) => {
            // The kind decides the unit, the legend and whether the distance box is there, so the
            // section is redrawn at once. It is not a setting, so no save takes place that could
            // lead to a redraw.
            form.kind = kind as LoadForm['kind'];
            draw();
          }),
          h('label', { class: 'field' }, h('span', null, t('frame.ui.load-value')), input('form.value', t('frame.ui.load-value'), number(form.value, 3), (typed) => {
            // Stored without a check, even when it is not a number; the add button refuses such a
            // value with a message.
            form.value = typedNumber(typed);
            return true;
          }, UNIT[form.kind])),
          select('form.way', t('frame.ui.load-way'), DIRECTIONS.map((way) => [way, wayText(way)]), form.way, (way) => (form.way = way as Way)),
          select('form.case', t('frame.ui.col-case'), cases.map(({ id, name }) => [id, name]), form.case, (id) => (form.case = id)),
          form.kind === 'point' && h('label', { class: 'field' }, h('span', null, t('frame.ui.load-from-start')), input('form.at', t('frame.ui.load-from-start'), form.at === null ? '' : lengths.num(form.at), (typed) => {
            form.at = typed ? lengths.parse(typed) : null;
            return form.at === null || form.at >= 0;
          }, lengths.mark() || ' ')),
        ),
        h('button', { type: 'button', class: 'button small', disabled: !all.length && form.kind !== 'floor', onclick: place }, icon(addIcon, 'small'), t('frame.ui.load-add')),
      ),
    );
  };

  // ---- cases and combinations

  const casesSection = () => {
    const { cases, combos, design } = settings();
    // Combinations with a limit come from the generator and are listed read-only below. Those
    // without one are the user's own and can be edited.
    const own = combos.filter(({ limit }) => !limit);
    const made = combos.filter(({ limit }) => limit);
    const ids = cases.map(({ id }) => id);
    // Merges a partial change into the one case with this id. The id itself stays as it is, since
    // combinations point to it.
    const setCase = (id: string, change: Partial<AnalysisSettings['cases'][number]>) => save((old) => ({ ...old, cases: old.cases.map((each) => (each.id === id ? { ...each, ...change } : each)) }), 'frame.ui.undo-cases');
    const addCase = () => {
      // Offers the first of wind, snow and other that is not there yet. With all three present
      // another 'other' case is made.
      const kind: CaseKind = (['wind', 'snow', 'other'] as const).find((each) => !cases.some((known) => known.kind === each)) ?? 'other';
      // The bare letter is used while it is free. Otherwise freeName finds an unused name and its
      // hyphen is taken out, to keep ids short enough to type in a combination.
      const id = ids.includes(LETTER[kind]) ? freeName(LETTER[kind], ids).replace('-', '') : LETTER[kind];
      save((old) => ({ ...old, cases: [...old.cases, { id, name: t(`frame.kind.${kind}`), kind, selfWeight: 0, loads: [] }] }), 'frame.ui.undo-cases');
    };
    const removeCase = (id: string) =>
      save((old) => ({
        ...old,
        cases: old.cases.filter((each) => each.id !== id),
        combos: old.combos.map((each) => ({ ...each, factors: each.factors.filter((factor) => factor.case !== id) })).filter(({ factors }) => factors.length),
      }), 'frame.ui.undo-cases');
    const comboInput = (id: string, text: string) =>
      input(`combo.${id}`, t('frame.ui.combo-factors'), text, (typed) => {
        // The text is read against the ids of the present cases. Text that cannot be read is
        // refused, and the message lists the ids that can be used.
        const factors = comboOf(typed, ids);
        if (!factors) {
          app.status(t('frame.ui.combo-bad', { cases: ids.join(', ') }), true);
          return false;
        }
        // The combination is rebuilt from its id, its name and the new factors alone, at its old
        // place in the list.
        save((old) => ({ ...old, combos: old.combos.map((each) => (each.id === id ? { id, name: each.name, factors } : each)) }), 'frame.ui.undo-combos');
        return true;
      });
    const addCombo = () => {
      // Ids such as C1 are turned into C-1 for freeName, and the hyphen is taken out of the result
      // again. Generated combinations are in the list too, so a new id does not clash with theirs.
      const id = freeName('C', combos.map((each) => each.id.replace(/^C(?=\d)/, 'C-'))).replace('-', '');
      // A new combination starts with each case at factor 1, which gives the user a complete text
      // to edit.
      save((old) => ({ ...old, combos: [...old.combos, { id, name: id, factors: old.cases.map((each) => ({ case: each.id, f: 1 })) }] }), 'frame.ui.undo-combos');
    };
    return section(
      'cases',
      t('frame.ui.h-cases'),
      h('ul', null, cases.map(({ id, name, kind, selfWeight }) =>
        h('li', { class: 'frame-row case' },
          h('b', null, id),
          input(`case.${id}.name`, t('frame.ui.case-name'), name, (typed) => {
            if (typed) setCase(id, { name: typed });
            // An empty name is refused, and the old one comes back into the box.
            return !!typed;
          }),
          select(`case.${id}.kind`, t('frame.ui.case-kind'), CASE_KINDS.map((each) => [each, t(`frame.kind.${each}`)]), kind, (next) => setCase(id, { kind: next as CaseKind }), true),
          h('label', { class: 'frame-own', 'data-tip': t('frame.ui.case-weight-tip') }, h('input', {
            type: 'checkbox', checked: selfWeight !== 0, 'data-field': `case.${id}.weight`, onchange: ({ target }: Event) => setCase(id, { selfWeight: (target as HTMLInputElement).checked ? 1 : 0 }),
          }), t('frame.ui.case-weight')),
          cases.length > 1 && remove(t('frame.ui.case-remove', { name }), () => removeCase(id)),
        ))),
      add(t('frame.ui.case-add'), addCase),
      h('p', { class: 'frame-case' }, h('b', null, t('frame.ui.h-combos'))),
      h('ul', null, own.map(({ id, name, factors }) =>
        h('li', { class: 'frame-row combo' },
          input(`combo.${id}.name`, t('frame.ui.combo-name'), name, (typed) => {
            if (typed) save((old) => ({ ...old, combos: old.combos.map((each) => (each.id === id ? { ...each, name: typed } : each)) }), 'frame.ui.undo-combos');
            return !!typed;
          }),
          comboInput(id, comboText(factors)),
          remove(t('frame.ui.combo-remove', { name }), () => save((old) => ({ ...old, combos: old.combos.filter((each) => each.id !== id) }), 'frame.ui.undo-combos')),
        ))),
      add(t('frame.ui.combo-add'), addCombo),
      made.length > 0 && h('details', { class: 'frame-made', open: open.has('made'), ontoggle: ({ target }: Event) => void ((target as HTMLDetailsElement).open ? open.add('made') : open.delete('made')) },
        h('summary', null, t('frame.ui.combos-made', { n: made.length, code: t(`frame.des.code-${design.code}`) })),
        h('ul', { class: 'muted' }, made.map(({ name, limit }) => h('li', null, `${name} · ${t(`frame.ui.limit-${limit}`)}`)))),
      design.code !== 'none' && !made.length && add(t('frame.des.make'), makeCombos),
    );
  };

  const makeCombos = () => {
    // This run supplies the count and the warnings for the message, while withMadeCombos in the
    // save below puts the combinations into the settings. SDS goes along because the generator
    // takes it as an input.
    const { combos, warnings } = generateCombos(settings().design.code, settings().cases, { SDS: settings().lateral.SDS });
    // If no combination results, nothing is saved and the existing ones stay untouched.
    if (!combos.length) return void app.status(t('frame.des.err.no-made'), true);
    save(withMadeCombos, 'frame.des.undo-gen');
    app.status(t('frame.des.made', { n: combos.length, clause: settings().design.code === 'en' ? 'EN 1990' : 'ASCE 7' }) + (warnings.includes('other-skipped') ? ` ${t('frame.des.other-skipped')}` : ''));
  };

  // ---- the steel check

  const designSection = () => {
    const { design } = settings();
    // Merges a change into the design settings. A change of code does more: usual concrete
    // strengths follow the new code, and combinations are generated if there are none yet.
    const set = (change: Partial<Design>) =>
      save((old) => {
        const next = { ...old, design: { ...old.design, ...change } };
        // what the other code has for concrete, unless it was changed
        if (change.code) {
          const [was, is] = [usualConcrete(old.design.code), usualConcrete(change.code)];
          // Strengths count as unchanged when both fc and fy still equal the usual ones of the old
          // code. If the user altered just one of them, both are kept.
          const follow = <S extends { fc: number; fy: number }>(own: S): S => (own.fc === was.fc && own.fy === was.fy ? { ...own, ...is } : own);
          Object.assign(next.design, { concrete: follow(old.design.concrete), slab: follow(old.design.slab) });
        }
        // Generation needs the new code, so it works on the already changed settings. Settings
        // that already hold combinations with a limit do not go through it here.
        return change.code && !old.combos.some(({ limit }) => limit) ? withMadeCombos(next) : next;
      }, 'frame.des.undo');
    const chosen = picked();
    // With several members selected the fields show what the first one has, while a change goes to
    // all of them.
    const own = chosen.length ? design.overrides[chosen[0].gid] : undefined;
    // Each selected member keeps its other overrides, as just the given field is replaced. A field
    // set to undefined counts as not overridden.
    const override = (change: Design['overrides'][string]) =>
      set({ overrides: { ...design.overrides, ...Object.fromEntries(chosen.map(({ gid }) => [gid, { ...design.overrides[gid], ...change }])) } });
    const typed = (field: string, label: string, value: string, unit: string, take: (value: number | undefined) => void) =>
      h('label', { class: 'field' }, h('span', null, label), input(field, label, value, (text) => {
        const next = text ? (unit === lengths.mark() && unit ? lengths.parse(text) : typedNumber(text)) : undefined;
        // Undefined stands for an empty box and is let through: the caller then clears an override
        // or takes its default, such as 360 for the deflection limit. Null and NaN are unreadable
        // text and are refused.
        if (next === null || Number.isNaN(next)) return false;
        take(next);
        return true;
      }, unit || ' '));
    return section(
      'design',
      t('frame.des.h'),
      h('div', { class: 'fields' },
        select('code', t('frame.des.code'), (['en', 'asce-aisc', 'none'] as const).map((code) => [code, t(`frame.des.code-${code}`)]), design.code, (code) => set({ code: code as Design['code'], grade: '' })),
        design.code !== 'none' && select('grade', t('frame.des.grade'), gradesOf(design.code).map((grade) => [grade, grade]), design.grade, (grade) => set({ grade })),
        design.code !== 'none' && typed('defl', t('frame.des.defl'), number(design.deflLimit, 0), 'L/', (value) => set({ deflLimit: value ?? 360 })),
        design.code !== 'none' && h('label', { class: 'field' }, h('span', null, t('frame.des.sway')), input('sway', t('frame.des.sway'), number(design.sway), (text) => {
          const sway = typedNumber(text);
          // The range is tested in the positive and then negated, because comparisons with NaN are
          // false: unreadable text fails here together with values below 1 or above 10. The other
          // range checks in these sections work the same way.
          if (!(sway >= 1 && sway <= 10)) return false;
          set({ sway });
          return true;
        }, '× L')),
        design.code === 'en' && select('eq', t('frame.des.eq'), [['6.10', '(6.10)'], ['6.10ab', '(6.10a/b)']], design.eq, (eq) => set({ eq: eq as Design['eq'] })),
      ),
      design.code !== 'none' && h('p', { class: 'muted' }, t(settings().secondOrder ? 'frame.des.sway-second' : design.sway > 1 ? 'frame.des.sway-note' : 'frame.des.sway-braced', { k: number(design.sway) })),
      design.code !== 'none' && chosen.length > 0 && h('fieldset', { class: 'bare frame-form' },
        h('legend', null, t('frame.ui.selected', { n: chosen.length })),
        h('div', { class: 'fields' },
          typed('lb', t('frame.des.lb'), own?.lb ? lengths.num(own.lb) : '', lengths.mark(), (lb) => override({ lb })),
          select('own.grade', t('frame.des.grade'), [['', t('frame.ui.opt-assumed')], ...gradesOf(design.code).map((grade) => [grade, grade] as const)], own?.grade ?? '', (grade) => override({ grade: grade || undefined })),
          typed('ky', t('frame.des.ky'), own?.ky ? number(own.ky) : '', '× L', (ky) => override({ ky })),
          typed('kz', t('frame.des.kz'), own?.kz ? number(own.kz) : '', '× L', (kz) => override({ kz })),
        ),
      ),
    );
  };

  // ---- the concrete check

  const concreteSection = () => {
    const { design } = settings();
    const { model } = session.now.frame ?? {};
    // Sections that at least one concrete member uses; the others get no fields for bars.
    const used = new Set(model?.members.flatMap(({ material, section: id }) => (material === 'concrete' ? [id] : [])));
    // Bars are kept by section name, so sections of the same name share one set of fields.
    const names = [...new Set(model?.sections.flatMap(({ id, name }) => (used.has(id) ? [name] : [])))];
    if (!names.length || design.code === 'none') return '';
    const { concrete } = design;
    // Takes a function of the old concrete settings, so that a change to one section's bars builds
    // on the latest forms and does not undo those of other sections.
    const set = (change: (old: Design['concrete']) => Partial<Design['concrete']>) =>
      save((old) => ({ ...old, design: { ...old.design, concrete: { ...old.design.concrete, ...change(old.design.concrete) } } }), 'frame.rc.h');
    // The European code marks characteristic strengths with a k, so fc reads fck there. Cover has
    // the same name in both.
    const called = (field: 'fc' | 'fy' | 'cover') => t(`frame.rc.${field}${design.code === 'en' && field !== 'cover' ? 'k' : ''}`);
    const value = (field: 'fc' | 'fy' | 'cover', low: number, high: number) =>
      h('label', { class: 'field' }, h('span', null, called(field)), input(`rc.${field}`, called(field), number(concrete[field]), (text) => {
        const next = typedNumber(text);
        if (!(next >= low && next <= high)) return false;
        set(() => ({ [field]: next }));
        return true;
      }, field === 'cover' ? 'mm' : 'N/mm²'));
    // Sections without an entry get the default form. The check for an own property matters
    // because the keys are names from the model, which could otherwise hit something inherited
    // from Object.
    const formOf = ({ forms }: Design['concrete'], key: string): RcForm => (Object.hasOwn(forms, key) ? forms[key] : FORM);
    // The first change to a section copies the default form and puts the changed field over it;
    // later ones build on the stored entry.
    const change = (key: string, next: Partial<RcForm>) => set((old) => ({ forms: { ...old.forms, [key]: { ...formOf(old, key), ...next } } }));
    /// A section's own strength; empty: that of all.
    const strength = (name: string, field: 'fc' | 'fy', low: number, high: number) => {
      // Keys are upper-case names, so spellings that differ just in case lead to the same entry.
      const own = formOf(concrete, name.toUpperCase())[field];
      return h('label', { class: 'field' }, h('span', null, called(field)), input(`rc.${name.toUpperCase()}.${field}`, `${called(field)}, ${name}`, own ? number(own) : '', (text) => {
        // An empty box gives undefined, which passes the range check and takes the section's own
        // strength away.
        const next = text ? typedNumber(text) : undefined;
        if (next !== undefined && !(next >= low && next <= high)) return false;
        change(name.toUpperCase(), { [field]: next });
        return true;
      }, 'N/mm²'));
    };
    const bars = (name: string, field: 'bottom' | 'top' | 'side' | 'tie') => {
      const key = name.toUpperCase();
      const form = formOf(concrete, key);
      // Writes bars as number × diameter and ties as legs × diameter / spacing, such as 4 × 20 and
      // 2 × 8 / 200. A count of zero shows as an empty box.
      const text = field === 'tie' ? (form.tie.legs ? `${form.tie.legs} × ${form.tie.d} / ${form.tie.s}` : '') : form[field].n ? `${form[field].n} × ${form[field].d}` : '';
      const label = t(`frame.rc.${field}`);
      return h('label', { class: 'field' }, h('span', null, label), input(`rc.${key}.${field}`, `${label}, ${name}`, text, (typed) => {
        // Takes x, × or * between number and diameter, and / or @ before the spacing, with or
        // without blanks. '2x8/200' gives 2, 8 and 200. The pattern must keep accepting what the
        // line for the shown text writes, or an unchanged entry would be refused.
        const found = (field === 'tie' ? /^(\d+)\s*[x×*]\s*(\d+)\s*[/@]\s*(\d+)$/i : /^(\d+)\s*[x×*]\s*(\d+)$/i).exec(typed);
        if (typed && !found) return false;
        // Emptying the box sets the count to zero but keeps the diameter and the tie spacing, so
        // the form still has usable sizes.
        const [n, d, s] = found ? found.slice(1).map(Number) : [0, field === 'tie' ? form.tie.d : form[field].d, form.tie.s];
        change(key, { [field]: field === 'tie' ? { legs: n, d, s } : { n, d } });
        return true;
      }));
    };
    return section(
      'concrete',
      t('frame.rc.h'),
      h('p', { class: 'muted' }, t(design.code === 'en' ? 'frame.rc.about-en' : 'frame.rc.about')),
      h('div', { class: 'fields' }, value('fc', 12, 100), value('fy', 200, 690), value('cover', 10, 150)),
      ...names.map((name) => h('fieldset', { class: 'bare frame-form' }, h('legend', null, name), h('div', { class: 'fields' }, (['bottom', 'top', 'side', 'tie'] as const).map((field) => bars(name, field)), strength(name, 'fc', 12, 100), strength(name, 'fy', 200, 690)))),
    );
  };

  // ---- the bars of slabs

  const slabSection = () => {
    const { design } = settings();
    // Without slabs in the analysed frame or without a design code there is nothing to set. The
    // empty string takes the section's place among the children and shows nothing.
    if (!session.now.frame?.slabs.length || design.code === 'none') return '';
    const { slab } = design;
    const set = (change: Partial<Design['slab']>) => save((old) => ({ ...old, design: { ...old.design, slab: { ...old.design.slab, ...change } } }), 'frame.slab.h');
    const european = design.code === 'en' ? 'k' : '';
    const value = (field: 'h' | 'cover' | 'fc' | 'fy', label: string, low: number, high: number, unit: string) =>
      h('label', { class: 'field' }, h('span', null, label), input(`slab.${field}`, label, slab[field] ? number(slab[field]) : '', (text) => {
        // Thickness may be left empty and is then stored as 0, which shows as an empty box again.
        // For the other fields an empty box becomes NaN and fails the range check, so they cannot
        // be cleared.
        const next = text ? typedNumber(text) : field === 'h' ? 0 : NaN;
        if (!(next >= low && next <= high)) return false;
        set({ [field]: next });
        return true;
      }, unit));
    return section(
      'slab',
      t('frame.slab.h'),
      h('p', { class: 'muted' }, t('frame.slab.about')),
      h('div', { class: 'fields' },
        SLAB_LAYERS.map((layer) => {
          const label = t(`frame.slab.${layer.toLowerCase()}`);
          return h('label', { class: 'field' }, h('span', null, label), input(`slab.${layer}`, label, `${slab[layer].d} / ${slab[layer].s}`, (text) => {
            // Reads diameter and spacing: '10/150' and '10 @ 150' both give 10 and 150. Text that
            // does not match becomes two zeros, which the range check below refuses.
            const found = /^(\d+)\s*[/@]\s*(\d+)$/.exec(text);
            const [d, s] = found ? found.slice(1).map(Number) : [0, 0];
            if (!(d >= 6 && d <= 40 && s >= 50 && s <= 600)) return false;
            set({ [layer]: { d, s } });
            return true;
          }));
        }),
        value('cover', t('frame.slab.cover'), 10, 100, 'mm'), value('h', t('frame.slab.thick'), 0, 2000, 'mm'), value('fc', t(`frame.rc.fc${european}`), 10, 120, 'N/mm²'), value('fy', t(`frame.rc.fy${european}`), 200, 700, 'N/mm²'),
      ),
    );
  };

  // ---- joints of steel members

  const jointSection = () => {
    const { design } = settings();
    // Joints are offered as soon as one member of the frame is steel.
    if (design.code === 'none' || !session.now.frame?.model.members.some(({ material }) => material === 'steel')) return '';
    const { joints } = design;
    const set = (change: Partial<Design['joints']>) => save((old) => ({ ...old, design: { ...old.design, joints: { ...old.design.joints, ...change } } }), 'frame.joint.h');
    // Sorted by number, because as text 10.9 would come before 8.8.
    const classes = Object.keys(BOLT_TABLE).sort((a, b) => Number(a) - Number(b)).map((each) => [each, each] as const);
    return section(
      'joints',
      t('frame.joint.h'),
      h('p', { class: 'muted' }, t(design.code === 'en' ? 'frame.joint.about' : 'frame.joint.about-aisc')),
      design.code === 'en' && h('div', { class: 'fields' },
        select('joint.bolt', t('frame.joint.bolt'), BOLTS.map(([d]) => [String(d), `M${d}`]), String(joints.bolt), (bolt) => set({ bolt: Number(bolt) })),
        select('joint.cls', t('frame.joint.cls'), classes, joints.cls, (cls) => set({ cls })),
        select('joint.anchor', t('frame.joint.anchor'), classes, joints.anchor, (anchor) => set({ anchor })),
        h('label', { class: 'field' }, h('span', null, t('frame.joint.plate')), input('joint.plate', t('frame.joint.plate'), number(joints.plate), (text) => {
          const plate = typedNumber(text);
          // Plates from 4 to 60 mm are accepted; anything else, text included, brings the old
          // value back.
          if (!(plate >= 4 && plate <= 60)) return false;
          set({ plate });
          return true;
        }, 'mm')),
      ),
    );
  };

  // ---- wind and earthquake

  const lateralSection = () => {
    const now = settings();
    const { lateral } = now;
    // Lateral changes go through withLateralCases, which gets the old and the changed settings
    // together with a function that names made cases in the user's language.
    const set = (change: Partial<Lateral>) =>
      save((old) => {
        const next = withLateralCases(old, { ...old, lateral: { ...old.lateral, ...change } }, (made) => t(`frame.lat.case-${made.toLowerCase()}`));
        // the slabs that are drawn hold the building together
        const first = next.cases.some(({ made }) => made) && !old.cases.some(({ made }) => made);
        return first && session.now.read?.slabs.length ? { ...next, lateral: { ...next.lateral, rigid: true } } : next;
      }, 'frame.lat.h');
    const value = (field: 'speed' | 'SDS' | 'SD1' | 'R' | 'Cd' | 'Tx' | 'Ty', low: number, high: number, unit = ' ') =>
      h('label', { class: 'field' }, h('span', null, t(`frame.lat.${field.toLowerCase()}`)), input(`lateral.${field}`, t(`frame.lat.${field.toLowerCase()}`), lateral[field] ? number(lateral[field], 3) : '', (text) => {
        // An empty box stands for the lowest value allowed: 0 for speed, 1 for R and Cd. Zeros are
        // shown as an empty box.
        const next = text ? typedNumber(text) : low;
        if (!(next >= low && next <= high)) return false;
        set({ [field]: next });
        return true;
      }, unit));
    const rigid = h('input', { type: 'checkbox', checked: lateral.rigid, 'data-field': 'rigid', onchange: () => set({ rigid: rigid.checked }) });
    /// SDS and SD1 follow from the values of the site.
    const setSite = (change: Partial<Lateral['site']> & { S1?: number }) => {
      // S1 is stored directly in the lateral settings and the other site values in their own
      // object, so the change is split here and S1 falls back to the stored one.
      const { S1 = lateral.S1, ...own } = change;
      const site = { ...lateral.site, ...own };
      // Design values need both Ss and S1 above zero. Fa and Fv are passed on just where the user
      // gave them; a zero means not given.
      const found = site.Ss > 0 && S1 > 0 ? designValues({ edition: '7-16', Ss: site.Ss, S1, siteClass: site.cls, ...(site.Fa && { Fa: site.Fa }), ...(site.Fv && { Fv: site.Fv }), d1exception: true }) : null;
      if (found?.error) app.status(t(`frame.site.err.${found.error}`), true);
      // The typed site values are saved even if the calculation fails, so the input is not lost.
      // SDS and SD1 then keep their former values.
      set({ S1, site, ...(found && !found.error && { SDS: round(found.SDS), SD1: round(found.SD1) }) });
      if (found && !found.error && found.warnings.length) app.status(t('frame.site.d-exception'));
    };
    // Four decimals: 0.66667 becomes 0.6667.
    const round = (value: number) => Math.round(value * 1e4) / 1e4;
    const round3 = (value: number) => Math.round(value * 1e3) / 1e3;
    const siteValue = (field: 'Ss' | 'S1' | 'Fa' | 'Fv', most: number, unit = ' ') => {
      // Follows the same split as setSite: S1 comes from the lateral settings, the rest from the
      // site.
      const at = field === 'S1' ? lateral.S1 : lateral.site[field];
      const label = t(`frame.site.${field.toLowerCase()}`);
      return h('label', { class: 'field' }, h('span', null, label), input(`site.${field}`, label, at ? number(at, 3) : '', (text) => {
        // An empty box is stored as 0, which for Fa and Fv means that none is given, and for Ss or
        // S1 that no design values are calculated.
        const next = text ? typedNumber(text) : 0;
        if (!(next >= 0 && next <= most)) return false;
        setSite({ [field]: next });
        return true;
      }, unit));
    };
    const entry = app.cur();
    // The place comes from the model's own site data. Without it the button is disabled, which is
    // why the handler may rely on a place being there.
    const place = entry ? siteOf(entry.ifc.api, entry.ifc.mid) : null;
    const ask = h('button', {
      type: 'button', class: 'button quiet small', disabled: !place, 'data-tip': place ? t('frame.site.ask-tip', { host: new URL(serviceAddress()).host }) : t('frame.site.no-place'),
      onclick: () => void app.guard(async () => {
        // Sends latitude, longitude, risk category and site class to the service address, and
        // shows the busy notice until the answer is there.
        const found = await busy({ title: t('frame.site.asking') }, () => askService({ latitude: place!.lat, longitude: place!.lon, riskCategory: lateral.risk, siteClass: lateral.site.cls }));
        // The answer's SDS and SD1 are taken as they come and do not go through setSite, which
        // would calculate them. Where the service gives none, the present ones stay.
        set({ S1: found.S1!, site: { ...lateral.site, Ss: found.Ss! }, ...(found.SDS && { SDS: found.SDS }), ...(found.SD1 && { SD1: found.SD1 }) });
      }),
    }, t('frame.site.ask'));
    // The ground categories depend on the current settings. If the stored one is not among them,
    // the box shows II where that is offered and C otherwise.
    const grounds = groundsOf(now);
    return section(
      'lateral',
      t('frame.lat.h'),
      h('label', { class: 'field check', 'data-tip': t('frame.lat.rigid-tip') }, rigid, h('span', null, t('frame.lat.rigid'))),
      h('p', { class: 'muted' }, t(now.design.code === 'asce-aisc' ? 'frame.lat.wind-asce' : 'frame.lat.wind-en')),
      h('div', { class: 'fields' },
        value('speed', 0, 150, 'm/s'),
        select('lateral.ground', t('frame.lat.ground'), grounds.map((each) => [each, each]), grounds.includes(lateral.ground) ? lateral.ground : grounds.includes('II') ? 'II' : 'C', (ground) => set({ ground })),
      ),
      h('p', { class: 'muted' }, t('frame.lat.quake-note')),
      h('div', { class: 'fields' },
        value('SDS', 0, 5, 'g'), value('SD1', 0, 5, 'g'), value('R', 1, 10), value('Cd', 1, 10), value('Tx', 0, 20, 's'), value('Ty', 0, 20, 's'),
        select('lateral.risk', t('frame.lat.risk'), RISKS.map((each) => [each, each]), lateral.risk, (risk) => set({ risk: risk as Lateral['risk'] })),
        select('lateral.system', t('frame.lat.system'), SEISMIC_SYSTEMS.map((each) => [each, t(`frame.lat.system-${each}`)]), lateral.system, (system) => set({ system: system as Lateral['system'] })),
      ),
      h('button', {
        type: 'button', class: 'button quiet small add', 'data-tip': t('frame.lat.periods-tip'), disabled: session.running, onclick: async () => {
          // Periods need the vibration modes, so these are calculated first if there are none yet.
          // The button is disabled while the session is running.
          if (!session.swing) await session.runModes();
          // Read again after the run, because it may have ended without a result; the periods are
          // then left alone.
          const { swing } = session;
          if (!swing) return;
          // the mode that moves most of the mass in each direction
          const along = (axis: 0 | 1) => swing.rows.reduce((a, b) => (b.mass[axis] > a.mass[axis] ? b : a)).period;
          // Both periods go into one save, rounded to three decimals: 0.48372 becomes 0.484.
          set({ Tx: round3(along(0)), Ty: round3(along(1)) });
        },
      }, t('frame.lat.periods')),
      h('details', { class: 'frame-made', open: open.has('site'), ontoggle: ({ target }: Event) => void ((target as HTMLDetailsElement).open ? open.add('site') : open.delete('site')) },
        h('summary', null, t('frame.site.h')),
        h('p', { class: 'muted' }, t('frame.site.about')),
        h('div', { class: 'fields' },
          siteValue('Ss', 5, 'g'), siteValue('S1', 5, 'g'),
          select('site.cls', t('frame.site.cls'), SITE_CLASSES.map((each) => [each, t(`frame.site.cls-${each.toLowerCase()}`)]), lateral.site.cls, (cls) => setSite({ cls })),
          siteValue('Fa', 10), siteValue('Fv', 10),
          h('label', { class: 'field' }, h('span', null, t('frame.site.service')), input('site.service', t('frame.site.service'), serviceAddress(), (text) => {
            if (!setServiceAddress(text)) return false;
            // The address is not part of the settings, so this redraw is what brings the new host
            // into the tip of the ask button.
            draw();
            return true;
          })),
        ),
        ask),
    );
  };

  // ---- assumptions

  const footOf = ({ a, b }: FrameElement) => (a[2] <= b[2] ? a : b);
  // Gives the feet of these columns a support of their own, or with an empty choice takes it away,
  // so that the general assumption for bases holds again.
  const setFeet = (columns: readonly FrameElement[], choice: string) =>
    save((old) => {
      const feet = columns.map(footOf);
      // Supports are stored by position and not by column, so those within a distance of 1 from a
      // foot are taken as belonging to it. They go first, or a foot would end up with two.
      const others = old.supports.filter(({ at }) => !feet.some((foot) => Math.hypot(at[0] - foot[0], at[1] - foot[1], at[2] - foot[2]) <= 1));
      // Six flags, where true means held. Fixed holds all six, pinned holds 0, 1, 2 and 5 and
      // releases 3 and 4, and free holds none.
      const fix = [0, 1, 2, 3, 4, 5].map((k) => choice === 'fixed' || (choice === 'pinned' && (k < 3 || k === 5))) as unknown as AnalysisSettings['supports'][number]['fix'];
      // A free foot is stored with six false flags, which differs from an empty choice, where no
      // entry is stored at all.
      return { ...old, supports: choice ? [...others, ...feet.map((at) => ({ at, fix }))] : others };
    }, 'frame.ui.undo-settings');
  // Sets one end of each given member. An empty link removes that end's own setting and leaves the
  // other end as it was.
  const setEnds = (members: readonly FrameElement[], end: 'i' | 'j', link: string) =>
    save((old) => {
      const ids = new Set(members.map(({ gid }) => gid));
      const known = new Map(old.ends.map((each) => [each.member, each]));
      // Starts from the member's known entry so that the other end survives: a member with i
      // pinned that gets j rigid ends up with both.
      const next = [...ids].map((member): AnalysisSettings['ends'][number] => ({ ...known.get(member), member, [end]: link ? (link as Link) : undefined }));
      // The old entries of these members are replaced, and an entry with neither end set is
      // dropped, so the list holds real exceptions alone.
      return { ...old, ends: [...old.ends.filter(({ member }) => !ids.has(member)), ...next.filter(({ i, j }) => i || j)] };
    }, 'frame.ui.undo-settings');
  const assumeSection = () => {
    const now = settings();
    const field = (name: 'bases' | 'beamEnds' | 'braces', options: readonly string[]) =>
      select(name, t(`frame.ui.f-${name.toLowerCase()}`), options.map((each) => [each, t(`frame.ui.opt-${each}`)]), now[name], (value) => save((old) => ({ ...old, [name]: value }), 'frame.ui.undo-settings'));
    const chosen = picked();
    const columns = chosen.filter(({ type }) => type === 'column');
    const asAssumed = ['', t('frame.ui.opt-assumed')] as const;
    const links: Choices = [asAssumed, ['rigid', t('frame.ui.opt-rigid')], ['pinned', t('frame.ui.opt-pinned')]];
    const held = (column: FrameElement) => {
      const foot = footOf(column);
      // Uses the same distance of 1 as setFeet. The two must agree, or the box would not show the
      // support that was just set.
      const own = now.supports.find(({ at }) => Math.hypot(at[0] - foot[0], at[1] - foot[1], at[2] - foot[2]) <= 1);
      // All flags held reads as fixed, some as pinned and none as free. Without an own support the
      // result is empty, which selects the entry for the assumption.
      return own ? (own.fix.every(Boolean) ? 'fixed' : own.fix.some(Boolean) ? 'pinned' : 'free') : '';
    };
    // Gives the value that all selected members share, or an empty one if they differ, so a mixed
    // selection looks like the assumed state. The list needs at least one value; both uses are
    // behind a check that there is one.
    const same = (values: readonly string[]) => (values.every((value) => value === values[0]) ? values[0] : '');
    const endsNow = (end: 'i' | 'j') => same(chosen.map(({ gid }) => now.ends.find(({ member }) => member === gid)?.[end] ?? ''));
    // The handler reads the box itself, so the saved value is what the user sees at the time of
    // the change.
    const slabs = h('input', { type: 'checkbox', checked: now.slabs, 'data-field': 'slabs', onchange: () => save((old) => ({ ...old, slabs: slabs.checked }), 'frame.ui.undo-settings') });
    const second = h('input', { type: 'checkbox', checked: now.secondOrder, 'data-field': 'second', onchange: () => save((old) => ({ ...old, secondOrder: second.checked }), 'frame.ui.undo-settings') });
    return section(
      'assume',
      t('frame.ui.h-assume'),
      h('p', { class: 'muted' }, t('frame.ui.assume-note')),
      h('div', { class: 'fields' }, field('bases', ['fixed', 'pinned']), field('beamEnds', ['rigid', 'pinned']), field('braces', ['pinned', 'rigid'])),
      !!session.now.read?.slabs.length && h('label', { class: 'field check', 'data-tip': t('frame.ui.slabs-tip') }, slabs, h('span', null, t('frame.ui.slabs'))),
      h('label', { class: 'field check', 'data-tip': t('frame.ui.second-tip') }, second, h('span', null, t('frame.ui.second'))),
      chosen.length > 0 && h('fieldset', { class: 'bare frame-form' },
        h('legend', null, t('frame.ui.selected', { n: chosen.length })),
        h('div', { class: 'fields' },
          columns.length > 0 && select('feet', t('frame.ui.feet'), [asAssumed, ...HOLDS.map((each) => [each, t(`frame.ui.opt-${each}`)] as const)], same(columns.map(held)), (choice) => setFeet(columns, choice)),
          select('end.i', t('frame.ui.end-i'), links, endsNow('i'), (link) => setEnds(chosen, 'i', link)),
          select('end.j', t('frame.ui.end-j'), links, endsNow('j'), (link) => setEnds(chosen, 'j', link)),
        ),
      ),
    );
  };

  const element = h('div', { class: 'frame-side' });
  const draw = () => {
    // Must run before the children are replaced, while the boxes being typed in still exist; what
    // it returns is called at the very end, on the new ones.
    const restore = keepTyping(element);
    // Replacing the children can move the scroll position, so it is noted here and set again once
    // the new content is in place.
    const top = element.scrollTop;
    // All sections are built anew, in the order in which they appear. Those that do not apply to
    // the model or the code give an empty string.
    element.replaceChildren(loadsSection(), lateralSection(), assumeSection(), designSection(), jointSection(), concreteSection(), slabSection(), casesSection());
    element.scrollTop = top;
    restore();
  };
  return { element, draw };
}
