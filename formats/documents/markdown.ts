/// Documents as blocks: headings, paragraphs, lists and tables, with bold, italic and code in their texts. They are
/// written as Markdown, and go out as PDF and as word-processor files.

export interface DocRun {
  s: string;
  b?: boolean;
  i?: boolean;
  code?: boolean;
}

export type DocBlock =
  | { t: 'h'; level: number; runs: DocRun[] }
  | { t: 'p' | 'quote'; runs: DocRun[] }
  | { t: 'hr' }
  | { t: 'ul' | 'ol'; items: DocRun[][] }
  | { t: 'table'; head: DocRun[][]; rows: DocRun[][][]; align: ('r' | '')[] };

export const plainText = (runs: readonly DocRun[]): string => runs.map(({ s }) => s).join('');

/// A text from outside as it has to stand in Markdown, so that no character of it means something there.
export const mdEscape = (text: string): string => text.replace(/\s+/g, ' ').replace(/[\\`*_{}[\]<>#+|~]/g, '\\$&').replace(/^(\d+)([.)])/, '$1\\$2').replace(/^-/, '\\-');

export function mdTable(head: readonly string[], rows: readonly (readonly string[])[], right: readonly boolean[] = []): string {
  const line = (cells: readonly string[]) => `| ${cells.join(' | ')} |`;
  return [line(head.map(mdEscape)), line(head.map((_, i) => (right[i] ? '--:' : '---'))), ...rows.map((cells) => line(head.map((_, i) => mdEscape(cells[i] ?? ''))))].join('\n');
}

/// The cells of a table's line. A bar behind a backslash belongs to its cell.
export function cells(line: string): string[] {
  const inner = line.trim().replace(/^\|/, '').replace(/(?<!\\)\|$/, '');
  return (inner.match(/(?:\\[^]|[^|\\])+|(?<=\||^)(?=\||$)/g) ?? ['']).map((cell) => cell.trim());
}

/// The runs of a text. What is marked and never closed stays as it was typed.
export function runsOf(text: string, look: Omit<DocRun, 's'> = {}): DocRun[] {
  const runs: DocRun[] = [];
  const add = (s: string) => {
    const last = runs.at(-1);
    if (last && !last.b === !look.b && !last.i === !look.i && !last.code) last.s += s;
    else if (s) runs.push({ s, ...look });
  };
  const MARK = /\\([\\`*_{}[\]<>#+|~.)!-])|`([^`]+)`|\*\*((?:\\.|[^\\])+?)\*\*|(?<![\p{L}\p{N}])_((?:\\.|[^\\_])+)_(?![\p{L}\p{N}])|\*((?:\\.|[^\\*])+)\*/gu;
  let end = 0;
  for (const found of text.matchAll(MARK)) {
    add(text.slice(end, found.index));
    end = found.index + found[0].length;
    const [, literal, code, bold, under, star] = found;
    if (literal) add(literal);
    else if (code) runs.push({ s: code, ...look, code: true });
    else if (bold) runs.push(...runsOf(bold, { ...look, b: true }));
    else runs.push(...runsOf(under ?? star, { ...look, i: true }));
  }
  add(text.slice(end));
  return runs;
}

const MOST_BLOCKS = 20_000;

export function blocksOf(markdown: string): DocBlock[] {
  const blocks: DocBlock[] = [];
  const lines = markdown.split(/\r\n?|\n/);
  let text: string[] = []; // of the paragraph being read
  const close = () => {
    if (text.length) blocks.push({ t: 'p', runs: runsOf(text.join(' ')) });
    text = [];
  };
  for (let at = 0; at < lines.length && blocks.length < MOST_BLOCKS; at++) {
    const line = lines[at].trim();
    const heading = /^(#{1,6})\s+(.*?)\s*#*$/.exec(line);
    const item = /^(?:([-*+])|\d{1,4}[.)])\s+(.*)$/.exec(line);
    const last = blocks.at(-1);
    if (!line) close();
    else if (heading) {
      close();
      blocks.push({ t: 'h', level: heading[1].length, runs: runsOf(heading[2]) });
    } else if (/^([-*_])(?:\s*\1){2,}$/.test(line)) {
      close();
      blocks.push({ t: 'hr' });
    } else if (line.startsWith('|') && /^\|?\s*:?-+:?\s*(\|\s*:?-+:?\s*)*\|?$/.test(lines[at + 1]?.trim() ?? '')) {
      close();
      const head = cells(line).map((cell) => runsOf(cell));
      const align = cells(lines[at + 1]).map((cell) => (cell.endsWith(':') && !cell.startsWith(':') ? ('r' as const) : ''));
      const rows: DocRun[][][] = [];
      for (at += 2; lines[at]?.trim().startsWith('|'); at++) rows.push(cells(lines[at]).map((cell) => runsOf(cell)));
      at--;
      blocks.push({ t: 'table', head, rows, align });
    } else if (item) {
      const kind = item[1] ? 'ul' : 'ol';
      const goesOn = !text.length && last?.t === kind && lines[at - 1]?.trim();
      close();
      if (goesOn && last.t === kind) last.items.push(runsOf(item[2]));
      else blocks.push({ t: kind, items: [runsOf(item[2])] });
    } else if (line.startsWith('>')) {
      close();
      blocks.push({ t: 'quote', runs: runsOf(line.replace(/^>\s?/, '')) });
    } else text.push(line);
  }
  close();
  return blocks;
}
