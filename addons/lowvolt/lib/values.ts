/// How records from outside are read: whatever comes, a value of the right kind goes on.

export type Fields = Record<string, unknown>;

export const fieldsOf = (value: unknown): Fields => (typeof value === 'object' && value !== null && !Array.isArray(value) ? (value as Fields) : {});
export const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);
export const num = <D>(value: unknown, missing: D): number | D => (typeof value === 'number' && Number.isFinite(value) ? value : missing);
export const positive = <D>(value: unknown, missing: D): number | D => (typeof value === 'number' && Number.isFinite(value) && value > 0 ? value : missing);
export const atLeast0 = (value: unknown, missing = 0): number => Math.max(0, num(value, missing));
export const text = (value: unknown, most = 200): string => (value === undefined || value === null || typeof value === 'object' ? '' : String(value).slice(0, most));
export const oneOf = <T extends string>(value: unknown, all: readonly T[], missing: T): T => all.find((each) => each === value) ?? missing;

export interface LineFault {
  line: number; // from 1
  text: string;
}

/// Goes through a typed table. What follows a "#" is a remark, unless it is the number of a gauge. `read` says what is
/// wrong by giving false; a first line that it calls a heading is passed over.
export function eachLine(text_: string, { gauges = false }, read: (used: string, first: boolean) => boolean): LineFault[] {
  const errors: LineFault[] = [];
  text_.split(/\r\n?|\n/).forEach((line, at) => {
    const used = line.replace(gauges ? /#(?!\d).*/ : /#.*/, '').trim();
    if (used && !read(used, at === 0)) errors.push({ line: at + 1, text: line.trim().slice(0, 60) });
  });
  return errors;
}

/// The cells of a line of numbers. Where a semicolon or a tab parts them, a comma is a decimal mark.
export function numbersOf(line: string): number[] {
  const cells = /[;\t]/.test(line) ? line.split(/[;\t]/).map((cell) => cell.trim().replace(/(\d),(\d)/, '$1.$2')) : line.split(/[,\s]+/);
  return cells.filter(Boolean).map(Number);
}
