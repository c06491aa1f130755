/// The Curtains dialog: room by room, which windows and doors get a curtain or a blind, and the measures that these are
/// sewn and ordered by. Nothing is written before it is saved.

import { typedNumber } from '../../base/typed-number';
import { openDialog } from '../../shell/dialogs/dialog';
import { h } from '../../shell/look/h';
import { fmtLen, getDisplayUnits, lenMark, parseLen, unitMark } from '../core/units';
import { wordsOf } from '../core/words-of';
import { optionField, selectInput } from '../plan/draw/fields';
import type { DrawKit } from '../plan/draw/kit';
import { loopReader } from '../walls/loops/storey-loops';
import { CHOICES, choiceFor, cleanCurtains, curtainRows, ENDS, FITS, LENGTHS, readCurtains, saveCurtainsOp, type CurtainChoice, type CurtainsDoc, type CurtainSettings } from './curtains';
import { dressedRooms } from './room-finish-model';
import './finishes.css';

/// The settings that are typed, in the order in which a fault in them is told. "blind.side" is a member of `blind`.
const BLIND = ['side', 'top', 'inset'] as const;
type TypedKey = 'fullness' | (typeof LENGTHS)[number] | `blind.${(typeof BLIND)[number]}`;
/**
 * The order is also the order of the search for a faulty value, so fullness is told before the
 * lengths and these before the blind's measures.
 */
const TYPED: readonly TypedKey[] = ['fullness', ...LENGTHS, ...BLIND.map((key) => `blind.${key}` as const)];

export function openCurtains(kit: () => DrawKit): Promise<unknown> {
  const { t } = kit();
  const w = kit().writer();
  const data = kit().S.data;
  if (!data) return Promise.resolve();
  const units = getDisplayUnits();
  const doc = readCurtains(w);
  // The checkbox and the two choices write straight into this object. It was built afresh by
  // reading, so the model doesn't change with it.
  const { settings } = doc;
  const windows = { ...doc.windows };
  // Raw text by field, and only for fields that were edited. An untouched measure keeps its exact
  // value and isn't read back from its rounded display.
  const typed = new Map<TypedKey, string>();
  const message = h('p', { class: 'finishes-message', role: 'alert' });
  const rooms = dressedRooms(data, loopReader(w, data.levels));

  // Cutting 6 characters takes off "blind.", so "blind.side" leads to the member side.
  const valueOf = (key: TypedKey, from: CurtainSettings): number => (key.startsWith('blind.') ? from.blind[key.slice(6) as (typeof BLIND)[number]] : from[key as 'fullness']);
  /// What was typed, as settings. The first value that can't be one is told.
  const collect = (): { out: CurtainSettings; bad: string } => {
    // A copy, since the text may be half typed. The settings themselves never take a typed value.
    const out = structuredClone(settings);
    for (const key of TYPED) {
      const text = typed.get(key);
      if (text === undefined) continue;
      // Fullness is a ratio and is read as a plain number. The other fields are lengths in the
      // units on display.
      const value = key === 'fullness' ? typedNumber(text) : parseLen(text, units);
      if (key.startsWith('blind.')) out.blind[key.slice(6) as (typeof BLIND)[number]] = value;
      else out[key as 'fullness'] = value;
    }
    // cleaning puts the usual value in the place of one that is out of range
    const clean = cleanCurtains({ settings: out }).doc.settings;
    // A value that cleaning had to replace is a bad one: a fullness of 25 comes back as 2. Text
    // that yields NaN is caught the same way, as NaN differs from whatever replaces it.
    const bad = TYPED.find((key) => typed.has(key) && valueOf(key, clean) !== valueOf(key, out));
    return { out, bad: bad ? t('cur.err.length', { what: t(`cur.set.${bad}`).toLowerCase() }) : '' };
  };
  const draft = (): CurtainsDoc => ({ ...doc, settings: collect().out, windows });

  const sum = h('p', { class: 'finishes-sum', role: 'status' });
  const total = () => {
    const { out, bad } = collect();
    // While a field is faulty the sum stays blank, so that no amount is shown that rests on a
    // wrong measure.
    const rows = bad ? [] : curtainRows(rooms, { ...draft(), settings: out });
    const curtains = rows.flatMap((row) => (row.kind === 'curtain' ? [row.curtain] : []));
    // A row is either a curtain or a blind, so the rest are blinds. An opening with both counts
    // once in each.
    const blinds = rows.length - curtains.length;
    sum.textContent = [
      curtains.length ? t('cur.sum.curtains', { n: curtains.length, fabric: lenMark(curtains.reduce((all, { fabric }) => all + fabric, 0), units) }) : '',
      blinds ? t('cur.sum.blinds', { n: blinds }) : '',
    ].filter(Boolean).join(' · ');
  };

  const block = ({ name, openings }: (typeof rooms)[number]) => {
    const row = ({ key, door, mark, width, height, sill }: (typeof openings)[number]) => {
      const what = [door ? t('cur.door') : '', mark || t('cur.unmarked')].filter(Boolean).join(' ');
      const choose = selectInput(CHOICES.map((each) => [each, t(`cur.choice.${each}`)]), choiceFor({ windows }, key), 'curtain', (value) => {
        // Goes into the dialog's own copy of the windows, which the model sees only on saving.
        windows[key] = value as CurtainChoice;
        // Setting a value by code fires no change event, so the matching lists don't call back
        // into this handler. The key is escaped because it becomes part of a selector.
        for (const same of document.querySelectorAll<HTMLSelectElement>(`[data-opening="${CSS.escape(key)}"]`)) same.value = value; // a door has a room on either side
        total();
      });
      // This mark is what the search above finds the other lists of the same opening by.
      choose.dataset.opening = key;
      choose.setAttribute('aria-label', `${t('evfin.side.room', { room: name })}, ${what}`);
      return h('tr', null, h('th', { scope: 'row' }, what), h('td', null, `${fmtLen(width, units)} × ${lenMark(height, units)}`), h('td', null, lenMark(sill, units)), h('td', null, choose));
    };
    return [h('h3', null, t('evfin.side.room', { room: name })), h('table', { class: 'finishes-table' }, h('thead', null, h('tr', null, ['window', 'size', 'sill', 'choice'].map((key) => h('th', null, t(`cur.h.${key}`))))), h('tbody', null, openings.map(row)))];
  };

  const box = (key: TypedKey) => {
    const value = valueOf(key, settings);
    const input = h('input', { value: key === 'fullness' ? String(value) : fmtLen(value, units), inputMode: 'decimal', autocomplete: 'off' });
    // Each keystroke replaces the stored text and counts again. Nothing is parsed here; collect
    // does that for all fields at once.
    input.addEventListener('input', () => {
      typed.set(key, input.value);
      total();
    });
    input.setAttribute('data-mp-cur', key);
    input.addEventListener('focus', () => input.select());
    return optionField(t(`cur.set.${key}`), h('span', { class: 'unit-input' }, input, key === 'fullness' ? h('i', null, '×') : units === 'ftin' ? null : h('i', null, unitMark(units))));
  };
  // The handler reads the box by its own name, which is set by the time a click can happen.
  const pair = h('input', { type: 'checkbox', checked: settings.pair, onchange: () => ((settings.pair = pair.checked), total()) });
  // The label serves three ends: the field's title, the texts of its options and the name of the
  // list. A new choice therefore needs texts under both keys.
  const choice = <T extends string>(label: string, all: readonly T[], now: T, take: (value: T) => void) =>
    optionField(t(`cur.set.${label}`), selectInput(all.map((each) => [each, t(`cur.${label}.${each}`)]), now, `cur${label}`, (value) => (take(value as T), total())));
  const part = (title: string, ...fields: HTMLElement[]) => h('div', { class: 'finishes-fields', role: 'group', 'aria-label': t(title) }, h('b', null, t(title)), fields);

  const save = (): boolean => {
    const { out, bad } = collect();
    // The typed values are checked first by collect. This second cleaning is for the document as a
    // whole and yields the errors of its windows.
    const { doc: clean, errors } = cleanCurtains({ ...draft(), settings: out });
    // A faulty measure is told before a faulty window, and only the first of each. An empty
    // message means that saving may go on, and it also clears the message of an earlier try.
    message.textContent = bad || (errors.length ? t(`cur.err.${errors[0].code}`, { at: errors[0].at }) : '');
    if (message.textContent) return false;
    // A refusal while writing, such as a damaged stored document, ends up in the same message
    // line. The result is then empty and save returns false.
    const done = kit().commit(saveCurtainsOp(clean), { label: t('cur.undo'), verb: t('model.verb.changed'), onError: (error) => void (message.textContent = wordsOf(error)) });
    if (done) kit().status(t('cur.saved'));
    return !!done;
  };

  // Fills the sum for the settings as stored, before anything is touched.
  total();
  return openDialog({
    title: t('cur.title'),
    size: 'wide',
    class: 'finishes-dialog',
    content: [
      h('div', { class: 'finishes-rooms' }, rooms.length ? rooms.flatMap(block) : h('p', null, t('cur.none'))),
      ...(rooms.length
        ? [
            part('cur.of.rod', box('past'), box('above'), box('shareGap')),
            part('cur.of.curtain', choice('end', ENDS, settings.end, (end) => void (settings.end = end)), box('floorGap'), box('below'), optionField(t('cur.set.pair'), pair), box('fullness'), box('fabricWidth'), box('hem'), box('heading'), box('sideHem'), box('hookSpacing')),
            part('cur.of.blind', choice('fit', FITS, settings.blind.fit, (fit) => void (settings.blind.fit = fit)), box('blind.inset'), box('blind.side'), box('blind.top')),
          ]
        : []),
      sum, message,
    ],
    buttons: rooms.length ? [{ id: 'save', label: t('fin.save') }] : [],
    // Only the save button has a condition. Any other way out passes and leaves the model as it
    // was.
    accept: (button) => button !== 'save' || save(),
  }).closed;
}
