/// Netlists as plain text, one statement a line:
///
///     name Blinker
///     part R1 R0805 10k
///     net LED R1:2 D1:1
///
/// "#" starts a comment. A word in double quotes is taken whole, with a doubled quote for one inside it.

import type { CodeProblem } from '../checks/clean';
import { cleanNetlist, type Netlist } from './netlist';

export function readNetlistText(text: string): { netlist: Netlist | null; problems: CodeProblem[] } {
  const raw: Netlist = { name: 'board', parts: [], nets: [] };
  const lines: CodeProblem[] = [];
  text.split('\n').forEach((line, i) => {
    const [keyword, ...words] = wordsOf(line);
    if (keyword === undefined) return;
    const statement = keyword.toLowerCase();
    if (statement === 'name' && words.length) raw.name = words.join(' ');
    else if (statement === 'part' && words.length > 1) {
      const [ref, footprint, value = '', part = ''] = words;
      raw.parts.push({ ref, footprint, value, part });
    } else if (statement === 'net' && words.length) raw.nets.push({ name: words[0], pins: words.slice(1) });
    else lines.push({ code: 'netlist.line', line: i + 1 });
  });
  const { netlist, problems } = cleanNetlist(raw);
  return { netlist, problems: [...lines, ...problems] };
}

/// The words of a line up to its comment. A quote counts only where a word begins and another one closes it.
function wordsOf(line: string): string[] {
  const words: string[] = [];
  for (const [, quoted, plain, comment] of line.matchAll(/"((?:[^"]|"")*)"(?=[\s#]|$)|([^\s#]+)|(#)/g)) {
    if (comment) break;
    words.push(quoted === undefined ? plain : quoted.replaceAll('""', '"'));
  }
  return words;
}

export function writeNetlistText({ name, parts, nets }: Netlist): string {
  const plainName = name.split(' ').every((word) => quote(word) === word);
  return [
    `name ${plainName ? name : quote(name)}`,
    ...parts.map(({ ref, footprint, value, part }) => {
      const words = [ref, footprint, value, part];
      while (words.at(-1) === '') words.pop();
      return ['part', ...words.map(quote)].join(' ');
    }),
    ...nets.map((net) => ['net', ...[net.name, ...net.pins].map(quote)].join(' ')),
    '',
  ].join('\n');
}

function quote(word: string): string {
  const line = word.replace(/[\r\n]+/g, ' ');
  return /^[^\s#"]+$/.test(line) ? line : `"${line.replaceAll('"', '""')}"`;
}
