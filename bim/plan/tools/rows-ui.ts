/// Rows of the properties panel for elements of one kind. Where several are picked, a row shows what they have in
/// common, and a change reaches all of them as one step.

import { typedNumber } from '../../../base/typed-number';
import type { PropertyRow } from '../../core/state';
import type { DrawKit } from '../draw/kit';
import { together } from '../../write/together';
import { fmtLen, parseLen, unitMark } from '../../core/units';
import type { Operation } from '../../write/operation';
import type { Choices } from './options-ui';

export interface Rows<T, C> {
  length(label: string, value: (one: T) => number, change?: (mm: number) => C, least?: number): PropertyRow;
  number(label: string, value: (one: T) => number, change: (value: number) => C, range: [least: number, most: number], unit?: string): PropertyRow;
  text(label: string, value: (one: T) => string, change?: (text: string) => C): PropertyRow;
  choice(label: string, value: (one: T) => string, choices: Choices, change: (value: string) => C): PropertyRow;
  flag(label: string, value: (one: T) => boolean, change: (on: boolean) => C): PropertyRow;
  /// Commits a change of all elements.
  change(changes: C): void;
}

/// `write` makes the operation that changes one element. Labels are text keys.
export function rowsOf<T extends { id: number }, C>(kit: DrawKit, all: readonly T[], name: string, write: (one: T, changes: C) => Operation): Rows<T, C> {
  return rowsFor(kit, all, (changes) => void changeAll(kit, all, name, together(all.map((one) => write(one, changes)))));
}

/// Commits one operation that changes all of some picked elements, which stay picked.
export const changeAll = (kit: DrawKit, all: readonly { id: number }[], name: string, operation: Operation) =>
  kit.commit(operation, { label: all.length === 1 ? name : kit.t('model.elements', { n: all.length }), verb: kit.t('model.verb.changed'), select: all.map(({ id }) => kit.kb + id) });

/// The same where the elements are changed by one operation of their own.
export function rowsFor<T, C>(kit: DrawKit, all: readonly T[], change: (changes: C) => void): Rows<T, C> {
  const { t, units } = kit;
  const shown = (label: string, value: (one: T) => string): PropertyRow => {
    const values = new Set(all.map(value));
    return { label: t(label), ...(values.size === 1 ? { value: [...values][0] } : { value: '', mixed: true }) };
  };
  const refused = (key: string, values?: Record<string, unknown>) => kit.status(t(key, values), true);
  const yes = (on: boolean) => t(on ? 'prop.yes' : 'prop.no');

  return {
    change,
    length: (label, value, make, least = 1) => ({
      ...shown(label, (one) => fmtLen(value(one), units)),
      unit: units === 'ftin' ? '' : unitMark(units),
      ...(make && {
        edit(text: string) {
          const mm = parseLen(text, units);
          if (mm >= least) change(make(mm));
          else refused('model.err.length');
        },
      }),
    }),
    number: (label, value, make, [least, most], unit = '') => ({
      ...shown(label, (one) => String(Math.round(value(one) * 100) / 100)),
      unit,
      edit(text) {
        const number = typedNumber(text.trim().replace(/\s*(?:°|%|mm)$/, ''));
        if (number >= least && number <= most) change(make(number));
        else refused('building.err.number', { least, most });
      },
    }),
    text: (label, value, make) => ({ ...shown(label, value), ...(make && { edit: (text: string) => change(make(text)) }) }),
    choice: (label, value, choices, make) => ({
      ...shown(label, value),
      choices: choices.map(([each, words]) => ({ value: each, label: words })),
      edit: (each) => change(make(each)),
    }),
    flag: (label, value, make) => ({
      ...shown(label, (one) => yes(value(one))),
      choices: [true, false].map((on) => ({ value: yes(on), label: yes(on) })),
      edit: (text) => change(make(text === yes(true))),
    }),
  };
}
