/// Choosing a coordinate system: by a town or country, a name, a code, a definition, a projection file, or one of the
/// person's own. The list stays a list while one types; nothing has to be known by heart.

import { openDialog } from '../../../shell/dialogs/dialog';
import { icon, iconNames } from '../../../shell/icons/icon';
import { h } from '../../../shell/look/h';
import { t } from '../../../shell/texts/i18n';
import { crsFromEntry, crsProblem, loadCatalog, search, suggest, systemsIn, type CatalogEntry, type Place } from './crs';
import { addMine, mineCrs, parse, readMine, removeMine, type Reading } from './crs-pick';
import type { CrsUnit, SystemRecord } from './system';
import './systems.css';

const [searchIcon, removeIcon] = iconNames('search', 'x');

export interface PickOptions {
  near?: Place | null; // whose systems come first
  /// For a model: its system must be a grid, and in the units of the project if those are clear.
  model?: 'm' | 'ft' | 'any';
  chosen?: SystemRecord | null;
}

export interface PickedSystem {
  crs: SystemRecord;
  place: Place | null; // of the town by which the person found it
}

export const unitLabel = (unit: CrsUnit): string => t(`geo.unit.${unit}`);

/// The system's name with its code.
export const systemLabel = ({ name, code }: Pick<SystemRecord, 'name' | 'code'>): string => (code ? `${name} (EPSG:${code})` : name);

/// The chosen system, or null when the person cancelled.
export async function pickSystem(options: PickOptions = {}): Promise<PickedSystem | null> {
  await loadCatalog();
  const { near = null, model } = options;
  const unit = model === 'any' ? null : (model ?? null);
  // Null means no objection, and without `model` there is none. For `any` the system is checked
  // against its own kind of unit, metres or feet, because the caller has set none.
  const problemOf = (crs: SystemRecord) => (model ? crsProblem(crs, unit ?? (crs.unit === 'm' ? 'm' : 'ft')) : null);
  let selected: SystemRecord | null = null;
  let town: Place | null = null;
  // Counts the readings of the query. Looking up a place takes time, and an answer whose number is
  // no longer the latest is thrown away, so a slow reply for `Os` can't replace the list for
  // `Oslo`.
  let asked = 0;

  const query = h('input', { type: 'search', class: 'input', placeholder: t('geo.pick.hint'), autofocus: true, role: 'combobox', autocomplete: 'off', 'aria-label': t('geo.pick.query'), 'aria-controls': 'crs-hits', 'aria-expanded': 'true' });
  const hits = h('div', { class: 'crs-hits', id: 'crs-hits', role: 'listbox', 'aria-label': t('geo.pick.systems'), 'data-hint': t('geo.pick.start') });
  const line = h('p', { class: 'crs-line', role: 'status' });
  const keep = h('button', { type: 'button', class: 'button small', hidden: true }, t('geo.pick.keep'));
  const mine = h('div', { class: 'crs-mine' });
  const file = h('input', { type: 'file', accept: '.prj,.wkt,.txt', hidden: true });
  const readFile = h('button', { type: 'button', class: 'button small', onclick: () => file.click() }, t('geo.pick.prj'));

  const say = (text: string, bad = false) => {
    line.textContent = text;
    line.classList.toggle('bad', bad);
  };
  const choose = (crs: SystemRecord | null, { custom = false, notes = [] as string[] } = {}) => {
    // A system with a problem is still selected, with the problem in the line; `accept` is what
    // refuses it. Null clears the choice but leaves the line as it was, so the caller has to set
    // the text.
    selected = crs;
    keep.hidden = !custom || !crs;
    if (!crs) return;
    const problem = problemOf(crs);
    say(problem ?? [crs.code ? systemLabel(crs) : t('geo.pick.custom', { name: crs.name, unit: unitLabel(crs.unit) }), ...notes].join(' '), !!problem);
    // Attributes hold text, so the code is compared as text. A system without a code marks no
    // option.
    for (const option of hits.children) option.setAttribute('aria-selected', String(option.getAttribute('data-code') === String(crs.code)));
  };
  const list = (entries: readonly CatalogEntry[]) => {
    hits.replaceChildren(
      ...entries.map((entry) =>
        h(
          'div',
          { class: 'crs-hit', role: 'option', id: `crs-${entry.code}`, 'data-code': entry.code, 'aria-selected': 'false', onclick: () => choose(crsFromEntry(entry)), ondblclick: () => dialog.element.querySelector<HTMLElement>('footer .primary')?.click() },
          h('b', null, entry.name),
          h('em', null, `EPSG:${entry.code}`),
          h('small', null, entry.where),
        ),
      ),
    );
    hits.scrollTop = 0;
  };
  /// What the person gets before typing anything, and for words.
  const offer = (entries: readonly CatalogEntry[], text: string) => {
    // The old choice goes before its option leaves the list; otherwise Choose could return a
    // system that is no longer on show.
    choose(null);
    list(entries);
    say(text);
  };
  // A system without a code is not in the catalogue by number, so the button for keeping it among
  // one's own is offered.
  const take = (reading: Reading) => choose(reading.crs ?? null, { custom: !reading.crs?.code, notes: reading.notes });

  const start = () => {
    town = null;
    if (near) offer(suggest(near, { unit }), t('geo.pick.near'));
    else offer([], '');
  };
  const read = async () => {
    const text = query.value;
    const run = ++asked;
    if (!text.trim()) return start();
    const reading = parse(text, { near, limit: 40 });
    if (reading.kind !== 'words') {
      // a zone typed without its datum may be meant in another one
      const zone = reading.kind === 'utm' ? reading.entry!.name.split(' / ')[1] : '';
      // For `ETRS89 / UTM zone 32N` the part after the slash is searched for, which brings the
      // same zone in other datums. The entry that was read stays first, and the Set drops it if
      // the search returns it again.
      offer([...new Set([...(reading.entry ? [reading.entry] : []), ...(zone ? search(zone, { near }) : [])])], '');
      if (reading.error) say(reading.error, true);
      else take(reading);
      return;
    }
    // a town or a country says more than a name that happens to hold the word
    const found = await systemsIn(text, { unit });
    if (run !== asked) return;
    town = found?.place ?? null;
    // Systems of the place come before those that merely match the word. A model needs a grid, so
    // systems in degrees are left out for it.
    const entries = [...new Set([...(found?.systems ?? []), ...(reading.hits ?? [])])].filter(({ geographic }) => !model || !geographic);
    if (!entries.length) {
      offer([], '');
      return say(reading.error ?? t('crs.pick.none', { text: text.slice(0, 60) }), true);
    }
    offer(entries, found ? t('geo.pick.place', { place: found.name }) : t(entries.length >= 40 ? 'geo.pick.hits.more' : 'geo.pick.hits', { n: entries.length }));
    // For a place the first system is chosen at once. Mere matches of a word leave the choice to
    // the person.
    if (found) choose(crsFromEntry(entries[0]));
  };
  query.oninput = () => void read();
  query.onkeydown = (event) => {
    // Other keys give no direction and keep their usual effect in the field. With nothing marked,
    // either arrow takes the first hit; at the ends the mark stays where it is.
    const way = { ArrowDown: 1, ArrowUp: -1 }[event.key];
    const all = [...hits.children] as HTMLElement[];
    if (!way || !all.length) return;
    event.preventDefault();
    const at = all.findIndex((each) => each.getAttribute('aria-selected') === 'true');
    const next = all[Math.max(0, Math.min(all.length - 1, at < 0 ? 0 : at + way))];
    // The click runs the same path as the mouse, so moving with the arrows also chooses. The focus
    // stays in the field, and `aria-activedescendant` tells a screen reader which option is meant.
    next.click();
    next.scrollIntoView({ block: 'nearest' });
    query.setAttribute('aria-activedescendant', next.id);
  };

  file.onchange = async () => {
    const [given] = file.files ?? [];
    file.value = ''; // so that the same file can be chosen again
    if (!given) return;
    try {
      const reading = parse(await given.text());
      if (!reading.crs) throw new Error(reading.error ?? t('crs.prj.not'));
      query.value = given.name;
      // The list has to be there before `take`, which marks the chosen option among those it
      // finds.
      list(reading.matched ? [reading.matched] : []);
      take(reading);
    } catch (error) {
      say(t('geo.pick.prj.bad', { name: given.name, error: error instanceof Error ? error.message : String(error) }), true);
    }
  };
  keep.onclick = () => {
    if (selected) addMine(undefined, selected);
    keep.hidden = true;
    paintMine();
  };
  // Reads the stored systems afresh each time, so it must run after each one added or removed.
  const paintMine = () => {
    const own = readMine();
    mine.replaceChildren(
      h('span', null, t('geo.pick.mine')),
      ...(own.length
        ? own.map((each) => {
            const use = h('button', { type: 'button', class: 'button small', 'aria-label': t('geo.pick.mine.use', { name: each.name }) }, each.name);
            use.onclick = () => {
              // One's own system need not be in the catalogue, so the query and the hits are
              // emptied and the line alone shows what is chosen.
              query.value = '';
              list([]);
              choose(mineCrs(each));
            };
            const label = t('geo.pick.mine.remove', { name: each.name });
            const remove = h('button', { type: 'button', class: 'icon-button small', 'aria-label': label, 'data-tip': label }, icon(removeIcon, 'small'));
            remove.onclick = () => {
              removeMine(undefined, each.id);
              paintMine();
            };
            return h('span', { class: 'crs-own' }, use, remove);
          })
        : [h('em', null, t('geo.pick.mine.none'))]),
    );
  };

  // The double click on a hit uses `dialog` before it is declared. That holds because hits are
  // first listed by `start`, below this.
  const dialog = openDialog({
    title: t('geo.pick.title'),
    class: 'crs-pick',
    content: [h('div', { class: 'crs-query' }, icon(searchIcon, 'small'), query), hits, h('div', { class: 'crs-said' }, line, keep), h('div', { class: 'crs-foot' }, mine, readFile, file)],
    buttons: [{ id: 'cancel', label: t('shell.cancel') }, { id: 'choose', label: t('geo.pick.choose') }],
    accept(answer) {
      if (answer === 'cancel') return true;
      // If the line already says something, such as why a system does not fit, that text is left
      // in place.
      if (!selected && !line.textContent) say(t('geo.pick.first'), true);
      return !!selected && !problemOf(selected);
    },
  });
  paintMine();
  start();
  // This comes after `start`, which clears the choice. A system with a code goes through the
  // query, so it appears as a hit; one without a code is chosen directly.
  if (options.chosen) {
    query.value = options.chosen.code ? String(options.chosen.code) : '';
    if (options.chosen.code) void read();
    else choose(options.chosen);
    query.select();
  }
  return (await dialog.closed) === 'choose' && selected ? { crs: selected, place: town } : null;
}
