import { msg } from '../messages';

/// The C text of a double, which reads back as the same double.
export function lit(x: number): string {
  if (!Number.isFinite(x)) throw new Error(msg('blockdiagram.m.cgen.not_a_finite_number'));
  if (Object.is(x, -0)) return '(-0.0)';
  const text = /^-?\d+$/.test(String(x)) ? `${x}.0` : String(x);
  return x < 0 ? `(${text})` : text;
}
