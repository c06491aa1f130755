/// From a written pattern and the found elements to the marks that each would get.
///
/// A pattern is text with pieces in braces: {level} {room} {to} {type} {grid}, a property as {Set.Property}, a
/// counter as its first number with the digits it shall have ({001}), letters as the first of them ({A}). A step
/// follows a plus sign: {10+10}.

import { letterNumber } from './letters';
import { cleanRule, indexOfOld, isCounting, orderElements, PROP_RE, render, type FoundElement, type NumberRule, type PatternPiece } from './number-rules';

export interface PlanError {
  key: string;
  fill?: Record<string, unknown>;
}

const WORDS: Record<string, 'level' | 'room' | 'roomTo' | 'type' | 'grid' | undefined> = { level: 'level', room: 'room', to: 'roomTo', type: 'type', grid: 'grid' };

export function parsePattern(pattern: string): { pieces: PatternPiece[]; errors: PlanError[] } {
  const pieces: PatternPiece[] = [];
  const errors: PlanError[] = [];
  for (const part of pattern.match(/\{[^{}]*\}|[^{}]+|[{}]/g) ?? []) {
    if (part === '{' || part === '}') errors.push({ key: 'nr.err.brace' });
    else if (!part.startsWith('{')) pieces.push({ kind: 'text', text: part });
    else {
      const piece = pieceOf(part.slice(1, -1).trim());
      if (piece) pieces.push(piece);
      else errors.push({ key: 'nr.err.piece', fill: { piece: part } });
    }
  }
  if (!pattern.trim()) errors.push({ key: 'nr.err.empty' });
  return { pieces, errors };
}

function pieceOf(text: string): PatternPiece | null {
  const word = WORDS[text.toLowerCase()];
  if (word) return { kind: word };
  const [, first, by = '1'] = /^(\d{1,9}|[A-Z]{1,3}|[a-z]{1,3})(?:\s*\+\s*(\d{1,6}))?$/.exec(text) ?? [];
  const step = Number(by);
  if (first && step > 0) {
    if (/\d/.test(first)) return { kind: 'counter', start: Number(first), step, digits: first.length };
    return { kind: 'letter', start: letterNumber(first), step, upper: first === first.toUpperCase() };
  }
  const field = `p:${text}`;
  return PROP_RE.test(field) ? { kind: 'prop', field } : null;
}

export interface PlanRow {
  guid: string;
  mark: string;
  old: string;
  changed: boolean;
}

export interface MarkPlan {
  rows: PlanRow[];
  dups: string[]; // marks that several elements would have
  errors: PlanError[];
  counts: { total: number; changed: number; dup: number; kept: number };
}

export const noPlan = (errors: PlanError[] = []): MarkPlan => ({ rows: [], dups: [], errors, counts: { total: 0, changed: 0, dup: 0, kept: 0 } });

/// `taken` holds the marks of the class's other elements. Elements that share a mark on purpose, being of one
/// type, count as one.
export function planMarks(given: Partial<NumberRule>, elements: readonly FoundElement[], taken: ReadonlySet<string> = new Set()): MarkPlan {
  const rule = cleanRule(given);
  const { pieces, errors } = parsePattern(rule.pattern);
  if (errors.length) return noPlan(errors);
  const ordered = orderElements(elements, { by: rule.order, prop: rule.orderProp, rowTol: rule.rowTol });
  const groupOf = (each: FoundElement) => (rule.restart === 'level' ? String(each.levelId) : rule.restart === 'text' ? render(pieces, each) : '');
  const sharing = (each: FoundElement) => (rule.sameForLike && each.typeName ? JSON.stringify([groupOf(each), each.typeName, render(pieces, each)]) : each.guid);

  const indexes = new Map<string, number>(); // by what shares a mark
  const used = new Map<string, Set<number>>(); // by group
  const usedIn = (group: string) => used.get(group) ?? used.set(group, new Set()).get(group)!;
  if (rule.keepExisting) {
    for (const each of ordered) {
      const index = indexOfOld(pieces, each, each.mark);
      const numbers = usedIn(groupOf(each));
      if (index < 0 || indexes.has(sharing(each)) || numbers.has(index) || taken.has(each.mark)) continue;
      indexes.set(sharing(each), index);
      numbers.add(index);
    }
  }
  const counts = pieces.some(isCounting);
  const next = new Map<string, number>();
  for (const each of ordered) {
    const like = sharing(each);
    if (indexes.has(like)) continue;
    const group = groupOf(each);
    const numbers = usedIn(group);
    let index = next.get(group) ?? 0;
    while (numbers.has(index)) index++;
    // marks that stay elsewhere are passed over; a mark cut to its greatest length may never change
    for (let tries = taken.size; rule.keepExisting && counts && tries > 0 && taken.has(render(pieces, each, index)); tries--) do index++; while (numbers.has(index));
    indexes.set(like, index);
    next.set(group, index + 1);
  }

  const holders = new Map<string, Set<string>>();
  const rows = ordered.map((each): PlanRow => {
    const like = sharing(each);
    const mark = render(pieces, each, indexes.get(like));
    if (mark) holders.set(mark, (holders.get(mark) ?? new Set()).add(like));
    return { guid: each.guid, mark, old: each.mark, changed: mark !== each.mark };
  });
  const dups = new Set([...holders].flatMap(([mark, { size }]) => (size > 1 || taken.has(mark) ? [mark] : [])));
  const changed = rows.filter((row) => row.changed).length;
  return { rows, dups: [...dups], errors: [], counts: { total: rows.length, changed, dup: rows.filter(({ mark }) => dups.has(mark)).length, kept: rows.length - changed } };
}
