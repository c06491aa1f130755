/// The numbers of a line of text, without a string for each of them: a scan has tens of millions.

const EXACT = 2 ** 53;
const POWERS = Array.from({ length: 23 }, (_, n) => 10 ** n);

/// Puts the numbers of a line into `out` and gives how many there are. Blanks, tabs, commas and semicolons part
/// them; with `comma` a comma is the decimal sign. Words count as numbers that aren't any.
export function numbersOf(line: string, out: number[] | Float64Array, comma = false): number {
  const end = line.length;
  let n = 0;
  let at = 0;
  while (n < out.length) {
    let sign = line.charCodeAt(at);
    while (at < end && (sign === 32 || sign === 9 || sign === 59 || sign === 13 || (sign === 44 && !comma))) sign = line.charCodeAt(++at);
    if (at >= end) break;
    const start = at;
    const negative = sign === 45;
    if (negative || sign === 43) at++;
    let digits = 0;
    let value = 0;
    let point = -1;
    let plain = true;
    for (; at < end; at++) {
      const code = line.charCodeAt(at);
      if (code >= 48 && code <= 57) {
        value = value * 10 + code - 48;
        digits++;
      } else if (point < 0 && (code === 46 || (comma && code === 44))) point = digits;
      else if (code === 32 || code === 9 || code === 59 || code === 13 || code === 44) break;
      else plain = false; // an exponent, or a word
    }
    const decimals = point < 0 ? 0 : digits - point;
    if (plain && digits && value < EXACT && decimals < POWERS.length) out[n++] = (negative ? -value : value) / POWERS[decimals];
    else {
      const word = line.slice(start, at);
      out[n++] = Number((comma ? word.replace(',', '.') : word) || NaN);
    }
  }
  return n;
}
