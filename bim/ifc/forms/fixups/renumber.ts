/// The data lines of a saved file with every line number changed. Texts, binaries and comments are left
/// alone, whatever they hold.

import { joinBytes } from '../../../../base/bytes';
import { findToken, statementEnd } from '../../step';

const [HASH, QUOTE, DOUBLE, SLASH, STAR] = [35, 39, 34, 47, 42];

/// `bytes` is a file as `IfcFile` saves it. A line that `numberOf` gives no number for stays out.
export function renumbered(bytes: Uint8Array, numberOf: (id: number) => number): Uint8Array {
  const data = findToken(bytes, 'DATA', 0, bytes.length);
  let at = statementEnd(bytes, data, bytes.length) + 1;
  const end = bytes.length - CLOSING.length;
  let out = new Uint8Array(Math.ceil(bytes.length * 1.25) + 64);
  let to = 0;
  while (at < end) {
    if (to + 32 > out.length) {
      const wider = new Uint8Array(out.length * 2);
      wider.set(out);
      out = wider;
    }
    const c = bytes[at];
    if (c === HASH) {
      let id = 0;
      for (at++; bytes[at] >= 48 && bytes[at] <= 57; at++) id = id * 10 + bytes[at] - 48;
      out[to++] = HASH;
      for (const digit of String(numberOf(id))) out[to++] = digit.charCodeAt(0);
      continue;
    }
    let stop = at + 1;
    if (c === QUOTE || c === DOUBLE) {
      while (stop < end && bytes[stop] !== c) stop++;
      stop++;
    } else if (c === SLASH && bytes[stop] === STAR) {
      for (stop++; stop < end && !(bytes[stop] === SLASH && bytes[stop - 1] === STAR && stop > at + 2); stop++);
      stop++;
    }
    if (to + stop - at > out.length) {
      const wider = new Uint8Array(out.length * 2 + stop - at);
      wider.set(out);
      out = wider;
    }
    for (; at < stop; at++) out[to++] = bytes[at];
  }
  return out.subarray(0, to);
}

const CLOSING = new TextEncoder().encode('ENDSEC;\nEND-ISO-10303-21;\n');

/// A saved file with further data lines.
export function withLines(bytes: Uint8Array, more: readonly Uint8Array[]): Uint8Array {
  return joinBytes([bytes.subarray(0, bytes.length - CLOSING.length), ...more, CLOSING]);
}
