/// The Design panel: what the checks found, by subject, and the limits that they hold the building against.

import { dispose, type Dispose } from '../../../base/dispose';
import { icon, iconNames } from '../../../shell/icons/icon';
import { h } from '../../../shell/look/h';
import { onUnitsChange } from '../../../shell/units/preferences';
import { soon } from '../../../shell/workspace/soon';
import { lengths } from '../../core/lengths';
import type { HalvynContext } from '../../core/state';
import { watchSight } from '../../core/watch-sight';
import { wordsOf } from '../../core/words-of';
import { writerOf } from '../../core/writer-of';
import { recordOf } from '../../write/rows';
import { createFitSection } from '../fit/fit-ui';
import { collect, keepLimits, onDesignChange, type ShownFinding, storedLimits } from './design-findings';
import { cleanLimits, DESIGN_FIELDS, DESIGN_START, DESIGN_UNITS, type LimitField } from './limits';
import './design.css';

/**
 * Sections are drawn in this order. Findings without a group go under "others", so a new group has
 * to be added here to appear in the panel.
 */
const GROUPS = ['openings', 'rooms', 'living', 'stairs', 'columns', 'edges'] as const;
/**
 * With 75 open findings a section lists 60 cards and a closing line that counts the other 15.
 */
const MOST_CARDS = 60; // of a group
const [showIcon, fineIcon] = iconNames('eye', 'circle-check');

/**
 * Each draw rebuilds the sections and the limits from scratch, so what must outlast it, the folded
 * sections and whether the limits are open, is held out here. The fit section stands beside the
 * part that is replaced and is not rebuilt.
 */
export function createDesignPanel(app: HalvynContext): { element: HTMLElement; dispose: Dispose } {
  const { t } = app;
  const folded = new Set<string>();
  let limitsOpen = false;
  const findings = h('div');
  const fit = createFitSection(app);
  const element = h('div', { class: 'design-checks' }, findings, fit.element);

  const show = (guids: readonly string[]) => {
    const entry = app.cur();
    if (!entry) return;
    const w = writerOf(entry);
    // Findings name products by guid, and a product may be gone since the last draw. Missing ones
    // are dropped; only when none is left does the status line say so.
    const keys = guids.flatMap((guid) => {
      const id = w.productByGuid(guid);
      return id === null ? [] : [entry.model.keyBase + id];
    });
    if (!keys.length) return app.status(t('dc.show.gone'), true);
    app.select(keys, { frame: true });
    app.status(t('dc.shown', { n: keys.length }));
  };
  const card = ({ level, title, why, figures, guids, basis, fix }: ShownFinding) => {
    // The button that calls this exists only when there is a fix, hence the assertion. A failure
    // goes to the status line, and the panel is drawn anew either way.
    const repair = async () => {
      try {
        await fix!.run();
        app.status(t('dc.fixed', { what: fix!.label }), false, true);
      } catch (error) {
        app.status(wordsOf(error), true);
      }
      void draw();
    };
    return h(
      'li',
      { class: 'finding' },
      h('div', { class: 'line' }, h('b', null, title), h('span', { class: `badge${level === 'act' ? ' bad' : ' warn'}` }, t(`dc.level.${level}`))),
      h('p', null, why),
      figures.length > 0 && h('p', { class: 'muted' }, figures.join(' · ')),
      h(
        'div',
        { class: 'line' },
        guids.length > 0 && h('button', { type: 'button', class: 'button small', 'data-tip': t('dc.show.tip'), onclick: () => show(guids) }, icon(showIcon, 'small'), t('dc.show')),
        fix && h('button', { type: 'button', class: 'button small', onclick: () => void repair() }, fix.label),
        h('small', { class: 'muted' }, basis?.text ?? t('dc.basis.none')),
      ),
    );
  };
  const section = (id: string, title: string, all: readonly ShownFinding[]) => {
    // Findings that are ok count neither in the heading nor among the cards, and a group with
    // nothing else gets no section.
    const open = all.filter(({ level }) => level !== 'ok');
    if (!open.length) return null;
    const details = h(
      'details',
      { class: 'section', open: !folded.has(id) },
      h('summary', null, `${title} (${open.length})`),
      h('ul', null, open.slice(0, MOST_CARDS).map(card), open.length > MOST_CARDS && h('li', { class: 'muted' }, t('dc.more', { n: open.length - MOST_CARDS }))),
    );
    details.ontoggle = () => void (details.open ? folded.delete(id) : folded.add(id));
    return details;
  };

  // ---- limits

  const limitRow = (field: LimitField, clean: ReturnType<typeof cleanLimits>) => {
    const unit = DESIGN_UNITS[field];
    const shown = (value: number) => (unit === 'mm' ? lengths.num(value) : String(value));
    const id = `design-${field}`;
    const input = h('input', { id, inputMode: 'decimal', defaultValue: shown(clean.values[field]), autocomplete: 'off' });
    const row = h('div', { class: 'property' }, h('label', { for: id }, t(`dc.limit.${field}`)), h('span', { class: 'unit-input' }, input, h('i', null, unit === 'mm' ? lengths.mark() : unit === 'm2' ? 'm²' : ': 1')));
    input.onchange = () => {
      const text = input.value.trim();
      // An empty field becomes '', which cleanLimits reads as the start value. Areas and ratios
      // take a decimal comma too: "2,5" becomes 2.5.
      const value = !text ? '' : unit === 'mm' ? lengths.parse(text) : Number(text.replace(',', '.'));
      // A value equal to the start is stored as empty, so that it counts as the start value and
      // not as the person's own.
      const next = { ...recordOf(storedLimits()), [field]: value === DESIGN_START[field] ? '' : value };
      // Only a refusal of this field matters here: another stored value out of range must not
      // block the entry.
      const refused = cleanLimits(next).problems.find((each) => each.field === field);
      // cleanLimits passes over null and undefined without a problem, so a length that gives
      // either has to be caught here.
      if (value === null || value === undefined || refused) {
        // Without a refusal at hand, -1 is put in to get the range: it lies below the lower bound
        // of each field, the smallest of which is 0.
        const range = refused ?? cleanLimits({ [field]: -1 }).problems[0];
        app.status(t('dc.limit.bad', { from: shown(range.lo), to: shown(range.hi) }), true);
        input.value = input.defaultValue;
        return;
      }
      keepLimits(next);
    };
    return row;
  };
  const limits = () => {
    const clean = cleanLimits(storedLimits());
    const details = h('details', { class: 'section', open: limitsOpen }, h('summary', null, t('dc.limits')), DESIGN_FIELDS.map((field) => limitRow(field, clean)));
    details.ontoggle = () => void (limitsOpen = details.open);
    return details;
  };

  let turn = 0;
  const draw = async () => {
    if (!element.checkVisibility()) return;
    // Another draw may start while collect is awaited. Only the latest turn may write to the
    // panel, or older findings could replace newer ones.
    const mine = ++turn;
    const found = await collect(app);
    if (!found || mine !== turn) return;
    const open = found.filter(({ level }) => level !== 'ok').length;
    // Replacing the children drops the focus. It is found again by id, which the limit fields
    // have; the buttons of the cards have none and lose it.
    const focus = document.activeElement instanceof HTMLElement && findings.contains(document.activeElement) ? document.activeElement.id : '';
    findings.replaceChildren(
      ...(open ? [] : [h('div', { class: 'empty' }, icon(fineIcon), h('p', null, t(app.cur() ? 'dc.none' : 'dc.nomodel')))]),
      ...GROUPS.flatMap((group) => section(group, t(`dc.group.${group}`), found.filter((each) => each.group === group)) ?? []),
      ...[section('others', t('dc.group.others'), found.filter(({ group }) => !group))].filter((each) => each !== null),
      limits(),
    );
    if (focus) document.getElementById(focus)?.focus({ preventScroll: true });
  };
  const later = soon(() => void draw());
  return {
    element,
    dispose: dispose(fit.dispose, watchSight(element, later), app.on('edit', later), app.on('active', later), onDesignChange(later), onUnitsChange(later)),
  };
}
