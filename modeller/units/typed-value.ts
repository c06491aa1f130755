/// What a person types while a tool runs: a length or a calculation, copies like 3x, parts like /3, an angle.

import { t } from '../../shell/texts/i18n';
import { calculate, type Calculated, type NameLookup } from './lencalc';
import { clean, dms } from './unit-table';
import { distance, nameKey } from './variables';

export type TypedValue =
  | { kind: 'len'; v: number; num?: number } // metres, and the bare number as typed
  | { kind: 'num'; v: number }
  | { kind: 'array'; n: number }
  | { kind: 'divide'; n: number }
  | { kind: 'error'; message: string };

const MOST_COPIES = 10_000;

export function parseValue(text: string, units: string, lookup?: NameLookup): TypedValue | null {
  const typed = clean(text);
  if (!typed) return null;
  const count = (digits: string) => Math.min(MOST_COPIES, Number(digits));
  const copies = /^(?:(\d+)\s*[x*×]|[x*×]\s*(\d+))$/i.exec(typed);
  if (copies) return count(copies[1] ?? copies[2]) > 0 ? { kind: 'array', n: count(copies[1] ?? copies[2]) } : null;
  const parts = /^(?:[/÷]\s*(\d+)|(\d+)\s*[/÷])$/.exec(typed);
  if (parts) return count(parts[1] ?? parts[2]) > 0 ? { kind: 'divide', n: count(parts[1] ?? parts[2]) } : null;
  const degrees = dms(typed.replace(/^[-+]\s*/, ''));
  if (degrees !== null) return { kind: 'num', v: typed.startsWith('-') ? -degrees : degrees };
  const result = calculate(text, units, lookup);
  if (result.ok) return { kind: 'len', v: result.v, ...(result.num !== undefined && { num: result.num }) };
  // a text without a digit that names nothing was no value at all
  if (result.code === 'name' && !/\d/.test(typed) && !lookup?.names?.length) return null;
  return { kind: 'error', message: calcMessage(result, lookup) };
}

/// The words for a calculator's error, with its place counted from 1.
export function calcMessage({ code, pos, text }: Omit<Extract<Calculated, { ok: false }>, 'ok'>, name?: { names?: readonly string[] } | null): string {
  const values = { pos: pos + 1, text };
  if (code === 'broken') return t('m3d.vars.err.broken', values);
  if (code !== 'name') return t(`calc.err.${code}`, values);
  const likely = (name?.names ?? []).map((known) => ({ known, away: distance(nameKey(known), nameKey(text)) })).sort((a, b) => a.away - b.away)[0];
  return likely && likely.away <= (text.length > 4 ? 2 : 1) ? t('m3d.vars.err.name_near', { ...values, near: likely.known }) : t('m3d.vars.err.name', values);
}
