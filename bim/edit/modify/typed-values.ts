/// Angles, factors and array spacings as people type them.

import { turned, type Point } from '../../../base/plane';
import { parseLen, parseTyped } from '../../core/units';

const number = (text: string): number => {
  const typed = text.trim().replace(',', '.');
  return typed ? Number(typed) : NaN;
};

/// Degrees from "45", "-12,5" or "30°"; not-a-number for anything else.
export const parseAngle = (text: string): number => number(text.replace(/\s*°\s*$/, ''));

/// A factor from "2", "1,5", "3/4", "3:4" or "150 %"; not-a-number for anything else.
export function parseFactor(text: string): number {
  const share = /^(.+)%\s*$/.exec(text);
  if (share) return number(share[1]) / 100;
  const [above, below, more] = text.split(/[/:]/);
  if (below === undefined) return number(above);
  return more === undefined ? number(above) / number(below) : NaN;
}

/// What a typed scale means: a new length for the reference distance where there is one, else the factor itself.
export function typedScale(text: string, unit: string, reference: number | null): { k: number } | { refused: string } {
  if (reference === null) {
    const k = parseFactor(text);
    return k > 0 && Number.isFinite(k) ? { k } : { refused: 'model.scale.err.factor' };
  }
  const typed = parseTyped(text, unit);
  const length = typed?.kind === 'len' || typed?.kind === 'polar' ? typed.len : NaN;
  return length > 0 && Number.isFinite(length) && reference > 0 ? { k: length / reference } : { refused: 'model.scale.err.length' };
}

/// The step of a linear array, typed as a vector, a length with an angle, or a length along the page. The page may
/// show the plan turned, by degrees.
export function typedSpacing(text: string, unit: string, turn = 0): Point | null {
  const typed = parseTyped(text, unit);
  const below = typed ? null : parseLen(text, unit); // a length may run backwards
  const page: Point | null = !typed
    ? below !== null && below < 0 ? [below, 0] : null
    : typed.kind === 'rel' ? [typed.dx, typed.dy]
    : typed.kind === 'abs' ? [typed.x, typed.y]
    : typed.kind === 'polar' ? turned([typed.len, 0], (typed.angle * Math.PI) / 180)
    : [typed.len, 0];
  return page && turned(page, (-turn * Math.PI) / 180);
}
