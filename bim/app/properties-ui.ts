/// The properties panel: what is selected, and all that features have to say of it, in sections of rows.
/// A row that can be changed commits with Enter or on leaving it; Escape brings the old value back.

import { dispose, type Dispose } from '../../base/dispose';
import { say } from '../../shell/dialogs/message';
import { sizeText } from '../../shell/files/file-browser';
import { icon, iconNames } from '../../shell/icons/icon';
import { h } from '../../shell/look/h';
import { dayText } from '../../shell/texts/dates';
import { formatLocale, t } from '../../shell/texts/i18n';
import { unitName } from '../../shell/units/table';
import { onUnitsChange } from '../../shell/units/preferences';
import { soon } from '../../shell/workspace/soon';
import { classIcon, classLabel } from '../core/class-names';
import { elementSections, lengthRows, MOST_READ } from '../core/element-rows';
import { readElement } from '../core/element-data';
import { lengthUnitOf, unitsOfModel } from '../model/length-unit';
import type { HalvynContext, ModelEntry, Picked, PropertyRow, PropertySection, SectionContent } from '../core/state';

/**
 * Turns the viewer's selection into a panel of folding sections, rebuilt as a whole when the
 * selection, an edit, the active model, the list of models or the unit preferences change. Each
 * draw takes one of three paths: a hint with facts on the current model, a read-only look at
 * another model's element, or the full rows merged with the sections that features supply. As
 * every draw replaces the inputs, what must outlive them is kept outside: `folded` holds the fold
 * states, `data-row` keys let focusIn find a row again, and `drawing` keeps a vanishing field from
 * committing. focusIn has to run before the old nodes go, and the function it returns after the
 * new ones are in.
 */
const [selectIcon, manyIcon] = iconNames('pointer', 'box-multiple');

export interface PropertiesPanel {
  element: HTMLElement;
  dispose: Dispose;
}

export function createPropertiesPanel(app: HalvynContext, sections: readonly PropertySection[], makeActive: (entry: ModelEntry) => void): PropertiesPanel {
  const element = h('div', { class: 'properties' });
  const folded = new Map<string, boolean>(); // what the person folded or opened

  // The first selected key decides whose model is shown; keys of other models are dropped from
  // `own`. The scroll position belongs to the parent, so it is read before the content is swapped
  // and put back afterwards.
  const draw = () => {
    const keys = [...app.ST.viewer.selection];
    const entry = keys.length ? app.entryOf(keys[0]) : null;
    const focus = focusIn(element);
    const top = element.parentElement?.scrollTop ?? 0;
    const own = keys.filter((key) => app.entryOf(key) === entry);
    drawing = true;
    // nothingSelected mixes finished elements with plain section content, and only the latter
    // still has to go through section.
    if (!entry) element.replaceChildren(...nothingSelected(app).flatMap((part) => (part instanceof Node ? [part] : [section(part)])));
    else if (entry !== app.cur()) element.replaceChildren(...showForeign(entry, own));
    else element.replaceChildren(...selected(pickedOf(entry, own)));
    drawing = false;
    if (element.parentElement) element.parentElement.scrollTop = top;
    focus?.();
  };

  // Sections are placed by number: materials 30, identity 40, property sets 60, quantities 80. A
  // feature with order 50 therefore lands between identity and the sets.
  const selected = (picked: Picked): HTMLElement[] => {
    const built = elementSections(app, picked);
    const content: [order: number, SectionContent][] = [[40, built.identity], ...built.sets.map((set): [number, SectionContent] => [60, set]), ...built.quantities.map((set): [number, SectionContent] => [80, set])];
    if (built.materials) content.push([30, built.materials]);
    for (const source of sections) {
      // Each source has its own try, so a feature that throws loses its own section and the rest
      // of the panel is still drawn.
      try {
        // A source may give nothing, one section or a list; wrapping and flattening makes a list
        // of all three, empty for nothing.
        for (const each of [source.content(picked) ?? []].flat()) content.push([source.order, each]);
      } catch (error) {
        console.error(`The properties section "${source.id}" failed.`, error);
      }
    }
    // a feature that shows a set in its own way takes the plain one's place
    const named = new Map(content.map((each) => [each[1].id ?? each[1].title, each]));
    // The later entry with the same id or title has won in the map, and it brings its own order.
    // If a feature of order 35 reuses the id of a plain set at 60, that section shows once,
    // between materials and identity.
    const shown = [...named.values()].sort((a, b) => a[0] - b[0]);
    const partly = picked.ids.length > MOST_READ && h('div', { class: 'notice' }, h('div', null, h('span', null, t('prop.partly', { n: MOST_READ }))));
    return [heading(picked, built.data), ...(partly ? [partly] : []), ...shown.map(([, each]) => section(each))];
  };

  const heading = ({ ids, cls, keys }: Picked, data: ReturnType<typeof elementSections>['data']) => {
    const [first] = data;
    if (ids.length === 1) {
      const under = [classLabel(first.cls), first.storey?.name].filter(Boolean).join(' · ');
      return what(classIcon(first.cls), app.nameOf(keys[0]), under);
    }
    // classes that only differ in how they are stored are one kind
    const counts = new Map<string, { each: string; n: number }>();
    // Counts go by label, not by class, so two classes with the same label add up; the class seen
    // last stands for them when the plural is made.
    for (const key of keys) {
      const entry = app.entryOf(key);
      const each = entry?.model.classOf.get(key - entry.model.keyBase) ?? '';
      const label = classLabel(each);
      counts.set(label, { each, n: (counts.get(label)?.n ?? 0) + 1 });
    }
    // The commonest kinds come first and three at most are named: counts of 5, 3, 2 and 1 show the
    // first three, followed by ", …".
    const kinds = [...counts.values()].sort((x, y) => y.n - x.n).map(({ each, n }) => `${n} ${classLabel(each, n).toLowerCase()}`);
    const rest = kinds.length > 3 ? ', …' : '';
    return what(cls ? classIcon(cls) : manyIcon, t('prop.several', { n: ids.length }), kinds.slice(0, 3).join(', ') + rest);
  };

  /// An element of a model that isn't active can be read, not changed.
  const showForeign = (entry: ModelEntry, keys: number[]): HTMLElement[] => {
    // Only the first of the keys is read here, but all of them are selected again once the model
    // has been made active.
    const data = readElement(entry, keys[0] - entry.model.keyBase);
    const units = unitsOfModel(entry.ifc.api, entry.ifc.mid);
    const activate = () => {
      makeActive(entry);
      app.select(keys);
    };
    const line = `#${data.id}`;
    // Rows without a value drop out, and each one that stays can be copied.
    const rows: PropertyRow[] = [
      { label: t('prop.type'), value: data.type?.name ?? '' },
      { label: t('prop.tag'), value: data.attributes.Tag ?? '' },
      { label: t('prop.guid'), value: data.guid },
      { label: t('prop.line'), value: line },
    ].filter((row) => row.value).map((row) => ({ ...row, copy: row.value }));
    // The first three sets start open and later ones folded, until the person's own choice for
    // that title takes over.
    const sets = data.sets.map((set, at): SectionContent => ({
      title: set.name || t('prop.set'),
      folded: at >= 3,
      rows: lengthRows(set.rows, units),
    }));
    // Label and value are parted by a tab and each row has its own line, so the text pastes into a
    // table as two columns.
    const all = [data.attributes.Name, ...rows.map((row) => `${row.label}\t${row.value}`), ...sets.flatMap((set) => [set.title, ...set.rows!.map((row) => `${row.label}\t${row.value}`)])];
    return [
      what(classIcon(data.cls), data.attributes.Name || `${classLabel(data.cls)} ${line}`, classLabel(data.cls)),
      h(
        'div',
        { class: 'notice foreign' },
        h('div', null, h('span', null, t('fed.foreign', { file: entry.name }))),
        !entry.link && h('button', { type: 'button', class: 'button small', onclick: activate }, t('fed.make.active')),
      ),
      section({ id: 'foreign', title: t('prop.identity'), rows }),
      ...sets.map(section),
      h('div', { class: 'copy-all' }, h('button', { type: 'button', class: 'button small quiet', onclick: () => copy(all.join('\n')) }, icon('copy', 'small'), t('prop.copy.all'))),
    ];
  };

  const section = (content: SectionContent): HTMLElement => {
    const { title, rows = [], element: inner } = content;
    const id = content.id ?? title;
    // The person's choice goes before the section's own default, and with neither it is open. The
    // choice is kept by id, so a set opened on one element is also open on the next element that
    // has it.
    const open = !(folded.get(id) ?? content.folded ?? false);
    const details = h('details', { class: 'section', open, 'data-section': id }, h('summary', null, title), inner, rows.map((row) => rowOf(row, id)));
    // the event also comes for the state that it is made with
    details.ontoggle = () => void (details.open !== open || folded.has(id) ? folded.set(id, !details.open) : 0);
    return details;
  };

  // The one function that comes back ends all five subscriptions; the panel's owner has to call
  // it, or draws go on for an element nobody sees.
  const offEvents = dispose(
    ...(['selection', 'edit', 'active', 'models'] as const).map((event) => app.on(event, soon(draw))),
    onUnitsChange(soon(draw)),
  );
  draw();
  return { element, dispose: offEvents };
}

/// What features are told of a selection.
export function pickedOf(entry: ModelEntry, keys: number[]): Picked {
  // Keys are ids shifted by the model's keyBase, which tells models apart: with a keyBase of 5000,
  // key 5042 is id 42.
  const ids = keys.map((key) => key - entry.model.keyBase);
  // Classes are looked up for the first MOST_READ ids only, which bounds the work on a huge
  // selection. `cls` is empty when they differ or when there are no keys.
  const classes = new Set(ids.slice(0, MOST_READ).map((id) => entry.ifc.className(id)));
  return { entry, keys, ids, cls: classes.size === 1 ? [...classes][0] : '' };
}

function what(name: string, title: string, under: string): HTMLElement {
  return h('div', { class: 'what' }, icon(name), h('div', null, h('b', { title }, title), h('span', { title: under }, under)));
}

function nothingSelected(app: HalvynContext): (HTMLElement | SectionContent)[] {
  const entry = app.cur();
  const hint = h('div', { class: 'empty' }, icon(selectIcon), h('p', null, t('prop.none')));
  if (!entry) return [hint];
  const locale = formatLocale();
  const info = entry.ifc.projectInfo();
  const { stated, mm } = lengthUnitOf(entry.ifc.api, entry.ifc.mid);
  // Rounding to six places takes off floating-point noise, so 25.400000000000002 still finds 25.4.
  // A unit that isn't listed, or that the file doesn't state, gives an empty text, and its row is
  // left out below.
  const unit = stated ? ({ 1: 'mm', 10: 'cm', 1000: 'm', 25.4: 'in', 304.8: 'ft' }[Number(mm.toFixed(6))] ?? '') : '';
  const rows = [
    ['prop.info.file', entry.name],
    ['prop.info.size', entry.size ? sizeText(entry.size, locale) : ''],
    ['prop.info.schema', entry.ifc.api.GetModelSchema(entry.ifc.mid)],
    ['prop.info.elements', new Intl.NumberFormat(locale).format(entry.model.classOf.size)],
    ['prop.info.unit', unit && unitName(unit)],
    ['prop.info.project', info.longName ?? info.name ?? ''],
    ['prop.info.phase', info.phase ?? ''],
    ['prop.info.author', info.author ?? ''],
    ['prop.info.application', info.application ?? ''],
    ['prop.info.saved', dayText(entry.savedAt ?? info.timestamp ?? '')],
  ].filter(([, value]) => value);
  return [hint, { id: 'info', title: t('prop.info.title'), rows: rows.map(([label, value]) => ({ label: t(label), value })) }];
}

// ---- rows

/// Long numbers in threes, "12 400", as they are read. What is typed may have them or not.
const grouped = (text: string, unit?: string) => (unit && /^-?\d{4,}(\.\d+)?$/.test(text) ? text.replace(/\d(?=(\d{3})+(\.|$))/g, '$&\u202f') : text);
/**
 * A space goes only when exactly three digits follow it: "12 400" becomes "12400", while "12 40"
 * stays as typed.
 */
const ungrouped = (text: string) => text.replace(/(\d)[\s\u00a0\u202f](?=\d{3}(?!\d))/g, '$1');

let made = 0;
/// While the panel is drawn anew, the browser takes the focus from the field that goes. The person didn't leave it.
let drawing = false;

function rowOf(row: PropertyRow, section: string): HTMLElement {
  const { label, value, unit, mixed, edit, tip, copy: copied } = row;
  const id = `prop-${++made}`;
  // The id is new on every draw, but this key stays the same, which is how focusIn finds the row
  // again.
  const key = `${section}|${label}`;
  const name = edit ? h('label', { for: id, title: tip ?? label }, label) : h('span', { title: tip ?? label }, label);
  if (!edit) {
    const text = mixed ? t('prop.mixed') : grouped(value, unit);
    const shown = h('span', { class: mixed ? 'value muted' : 'value', title: text }, text, unit && !mixed && h('i', null, ` ${unit}`));
    const button = copied
      ? h('button', { type: 'button', class: 'icon-button small', 'aria-label': t('prop.copy', { name: label }), 'data-tip': t('prop.copy', { name: label }), onclick: () => copy(copied) }, icon('copy', 'small'))
      : null;
    return h('div', { class: 'property' }, name, h('div', { class: 'line' }, shown, button));
  }
  return h('div', { class: 'property' }, name, row.choices ? choice(row, id, key) : field(row, id, key, edit));
}

function choice({ choices = [], value, mixed, edit }: PropertyRow, id: string, key: string): HTMLElement {
  // A mixed or unlisted value gets a hidden, disabled option of its own, so the list can show it
  // without offering it as a choice.
  const known = choices.some((each) => each.value === value);
  const select = h(
    'select',
    { class: 'select', id, 'data-row': key },
    (!known || mixed) && h('option', { value: '', selected: true, disabled: true, hidden: true }, mixed ? t('prop.mixed') : value),
    choices.map((each) => h('option', { value: each.value, selected: known && !mixed && each.value === value }, each.label)),
  );
  const shown = select.value;
  select.onchange = async () => {
    await edit?.(select.value);
    // a change has the panel drawn anew by then; a refused choice leaves it as it was
    requestAnimationFrame(() => {
      if (select.isConnected) select.value = shown;
    });
  };
  return select;
}

function field({ value, unit, mixed }: PropertyRow, id: string, key: string, edit: (text: string) => unknown): HTMLElement {
  const shown = grouped(value, unit);
  const input = h('input', { id, defaultValue: shown, placeholder: mixed ? t('prop.mixed') : '', 'data-row': key, autocomplete: 'off', spellcheck: false });
  // The text last handed to `edit`. Enter commits, and the change event that follows finds the
  // same text and does nothing, so one entry makes one edit.
  let committed = shown;
  const commit = async () => {
    const text = input.value;
    if (text === committed || drawing) return;
    // With the default equal to the text, focusIn no longer takes it for half typed and won't
    // write it over the value in the redrawn field.
    committed = input.defaultValue = text; // no longer half typed
    await edit(unit ? ungrouped(text) : text);
    // a refused value leaves the panel as it was drawn
    if (input.isConnected) input.value = input.defaultValue = committed = shown;
  };
  input.onchange = () => void commit();
  input.onkeydown = (event) => {
    if (event.key === 'Enter') void commit();
    if (event.key !== 'Escape') return;
    event.stopPropagation();
    // The old value has to be back before the blur, or leaving the field would commit what was
    // just given up.
    input.value = committed = shown;
    input.blur();
  };
  input.onfocus = () => input.select();
  if (!unit) {
    input.className = 'input';
    return input;
  }
  return h('span', { class: 'unit-input' }, input, h('i', null, unit));
}

/// Gives what puts the focus back on the same row after the panel was drawn anew, with the selection and the text that is half typed.
function focusIn(element: HTMLElement): (() => void) | null {
  const active = document.activeElement;
  if (!(active instanceof HTMLElement) || !element.contains(active) || !active.dataset.row) return null;
  const { row } = active.dataset;
  const input = active instanceof HTMLInputElement ? active : null;
  // A text that differs from the field's default is half typed and must survive the redraw;
  // otherwise the new field keeps its fresh value.
  const typed = input && input.value !== input.defaultValue ? input.value : null;
  const [start, end] = [input?.selectionStart ?? null, input?.selectionEnd ?? null];
  return () => {
    // Comparing in code rather than in the selector means that quotes or brackets in a section
    // title or label need no escaping.
    const next = [...element.querySelectorAll<HTMLElement>('[data-row]')].find((each) => each.dataset.row === row);
    // The scroll position has been restored by now, so focusing mustn't move it. Focusing also
    // runs the field's onfocus, which selects everything, hence the text and the selection are set
    // after it.
    next?.focus({ preventScroll: true });
    if (!(next instanceof HTMLInputElement)) return;
    // Only `value` is set, not the default, so the text still counts as half typed at the next
    // redraw and is still committed on leaving.
    if (typed !== null) next.value = typed;
    // also when nothing is typed yet: the next letter replaces what was selected
    if (start !== null) next.setSelectionRange(start, end);
    // A value set from code fires no input event, so one is sent for whatever listens to the
    // field.
    if (typed !== null) next.dispatchEvent(new Event('input'));
  };
}

/**
 * Writing to the clipboard can be refused, in which case the reason is shown. A text of several
 * lines is announced as "…" rather than in full.
 */
function copy(text: string): void {
  void navigator.clipboard.writeText(text).then(
    () => say(t('prop.copied', { value: text.includes('\n') ? '…' : text }), 'done'),
    (error: Error) => say(error.message, 'bad'),
  );
}
