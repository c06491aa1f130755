/// Text in the order in which it stands on paper. Hebrew and Arabic run to the left, and numbers and other scripts within
/// them to the right (Unicode Standard Annex 9).

import bidiFactory from 'bidi-js';
import { shaped } from './arabic';

const bidi = bidiFactory();
const RIGHT_TO_LEFT = /[\u0590-\u08ff\ufb1d-\ufdff\ufe70-\ufefc\u{10800}-\u{10fff}\u{1e800}-\u{1efff}]/u;

export const hasRtl = (text: string): boolean => RIGHT_TO_LEFT.test(text);

export interface LineOptions {
  dir?: 'ltr' | 'rtl'; // of the paragraph; told from the text when absent
  shape?: boolean; // false when its Arabic letters are joined already
  before?: string; // letters around it, which only join
  after?: string;
}

export interface VisualLine {
  text: string;
  rtl: boolean;
  pieces: { text: string; level: number }[];
}

export const isRtl = (text: string): boolean => hasRtl(text) && (bidi.getEmbeddingLevels(text).paragraphs[0]?.level ?? 0) % 2 === 1;

interface Unit {
  text: string;
  level: number;
  at: number; // where it began
}

/// The signs of a line in their order on paper, each with its marks and the place that it had in the text.
export function visualUnits(text: string, dir?: 'ltr' | 'rtl'): { units: Unit[]; rtl: boolean } {
  const { levels, paragraphs } = bidi.getEmbeddingLevels(text, dir);
  const units: Unit[] = [];
  for (let at = 0; at < text.length; ) {
    const char = String.fromCodePoint(text.codePointAt(at)!);
    const type = bidi.getBidiCharTypeName(char);
    if (type === 'NSM' && units.length) units[units.length - 1].text += char;
    else if (type !== 'BN') units.push({ text: (levels[at] % 2 && bidi.getMirroredCharacter(char)) || char, level: levels[at], at });
    at += char.length;
  }
  return { units: reorderByLevel(units), rtl: (paragraphs[0]?.level ?? 0) % 2 === 1 };
}

export function visualLine(given: string, { dir, shape = true, before = '', after = '' }: LineOptions = {}): VisualLine {
  if (!dir && !hasRtl(given)) return { text: given, rtl: false, pieces: given ? [{ text: given, level: 0 }] : [] };
  const { units, rtl } = visualUnits(shape ? shaped(given, before, after) : given, dir);
  const pieces: VisualLine['pieces'] = [];
  for (const { text, level } of units) {
    const last = pieces.at(-1);
    if (last?.level === level) last.text += text;
    else pieces.push({ text, level });
  }
  return { text: units.map(({ text }) => text).join(''), rtl, pieces };
}

/// Rule L2: from the highest level down to the lowest odd one, every run of at least that level is turned round.
export function reorderByLevel<T extends { level: number }>(items: readonly T[]): T[] {
  const out = [...items];
  const levels = out.map(({ level }) => level);
  const lowest = Math.min(99, ...levels.filter((level) => level % 2 === 1));
  for (let level = Math.max(0, ...levels); level >= Math.max(lowest, 1); level--) {
    for (let from = 0; from < out.length; from++) {
      let to = from;
      while (to < out.length && out[to].level >= level) to++;
      if (to > from) out.splice(from, to - from, ...out.slice(from, to).reverse());
      from = to;
    }
  }
  return out;
}
