/// What a script says of itself in its first comment lines: the name of its button, that of its command, and what it
/// asks the person before it runs.
///
///     # button: Draw a room
///     # input: width (number 1000 to 20000) = 5000: Width of the room | in millimetres
///     # input: kind (choice door, window) = door: What goes into the first wall
///     # input: floor (bool) = yes: Draw a floor, too

import type { Language } from './tools';

export const HEADER_MAX_LINES = 60;
const MOST_TEXT = 2000; // characters of an answer

export interface HeaderLine {
  index: number;
  text: string; // without the comment's mark
}

export interface Field {
  id: string;
  type: 'bool' | 'text' | 'choice' | 'integer' | 'number';
  def: string | number | boolean;
  choices: string[];
  min: number | null;
  max: number | null;
  label: string;
  hint: string;
}

/// A text of the add-on, by its key and the values in it.
export interface Said {
  key: string;
  values?: Record<string, unknown>;
}
export interface HeaderError extends Said {
  input: boolean; // the script asks for something that can't be read
}

export interface Header {
  button: string;
  command: string;
  inputs: Field[];
  errors: HeaderError[];
}

export type Answers = Record<string, string | number | boolean>;

const markOf = (language: Language) => (language === 'python' ? '#' : '--');

export function headerLines(source: string, language: Language): HeaderLine[] {
  const mark = markOf(language);
  const lines: HeaderLine[] = [];
  for (const [index, line] of source.split(/\r?\n/, HEADER_MAX_LINES).entries()) {
    const text = line.trimStart();
    if (text && !text.startsWith(mark)) break;
    lines.push({ index, text: text.slice(mark.length).replace(/^ /, '') });
  }
  return lines;
}

/// The source with a line of its header set, or without it when the value is null.
export function setHeaderLine(source: string, key: string, value: string | null, language: Language): string {
  const mark = markOf(language);
  const end = source.includes('\r\n') ? '\r\n' : '\n';
  const found = headerLines(source, language).find(({ text }) => text.startsWith(key) && /^\s*:/.test(text.slice(key.length)));
  const line = value === null ? [] : [`${mark} ${key}: ${value.replace(/\s+/g, ' ').trim()}`];
  if (!found) return line.length ? `${line[0]}${end}${source}` : source;
  return source.split(/\r?\n/).toSpliced(found.index, 1, ...line).join(end);
}

export function parseHeader(source: string, language: Language): Header {
  const header: Header = { button: '', command: '', inputs: [], errors: [] };
  for (const { index, text } of headerLines(source, language)) {
    const [, key, value] = /^(button|command|input)\s*:\s*(.*?)\s*$/.exec(text) ?? [];
    if (key === 'input') {
      const field = fieldOf(value);
      if (field && !header.inputs.some(({ id }) => id === field.id)) header.inputs.push(field);
      else header.errors.push({ key: field ? 'header.twice' : 'header.input', values: { line: index + 1, text: value.slice(0, 60) }, input: true });
    } else if (key && !value) header.errors.push({ key: 'header.empty', values: { line: index + 1, text: key }, input: false });
    else if (key) header[key as 'button' | 'command'] ||= value.slice(0, 60);
  }
  return header;
}

const NUMBER = String.raw`-?\d+(?:\.\d+)?`;

function fieldOf(text: string): Field | null {
  const [, id, type, rest = '', written, said = ''] = /^([A-Za-z_]\w*)\s*\(\s*(bool|text|choice|integer|number)\b\s*([^)]*)\)\s*(?:=\s*("[^"]*"|[^:]*?)\s*)?(?::\s*(.*))?$/.exec(text) ?? [];
  if (!id) return null;
  const [label, hint = ''] = said.split('|', 2).map((part) => part.trim());
  const field = { id, type: type as Field['type'], choices: [] as string[], min: null as number | null, max: null as number | null, label: label || id.replaceAll('_', ' '), hint };
  const plain = written?.replace(/^"(.*)"$/, '$1');
  if (type === 'choice') {
    field.choices = rest.split(',').map((word) => word.trim()).filter(Boolean);
    const def = plain ?? field.choices[0];
    return field.choices.includes(def) ? { ...field, def } : null;
  }
  if (type === 'integer' || type === 'number') {
    const [range, min, max] = new RegExp(`^(?:from\\s+)?(${NUMBER})?\\s*(?:to\\s+(${NUMBER}))?$`).exec(rest.trim()) ?? [];
    if (range === undefined) return null;
    if (min !== undefined) field.min = Number(min);
    if (max !== undefined) field.max = Number(max);
    const def = plain ? Number(plain.replace(',', '.')) : (field.min ?? 0);
    return Number.isFinite(def) ? { ...field, def } : null;
  }
  if (rest.trim()) return null;
  return { ...field, def: type === 'bool' ? yes(plain) : (plain ?? '') };
}

const yes = (value: unknown): boolean => value === true || /^(?:true|yes|on|1)$/i.test(String(value ?? '').trim());

/// The answers as the script gets them, and what is wrong with the others: one fault for a field at most.
export function coerceInputs(fields: readonly Field[], answers: Readonly<Record<string, unknown>>): { values: Answers; errors: (Said & { id: string })[] } {
  const values: Answers = {};
  const errors: (Said & { id: string })[] = [];
  for (const { id, type, def, choices, min, max } of fields) {
    const given = answers[id];
    const fault = (key: string, n?: number) => void errors.push({ id, key: `answer.${key}`, values: { n } });
    if (given === undefined || given === null) values[id] = def;
    else if (type === 'bool') values[id] = yes(given);
    else if (type === 'text') values[id] = String(given).slice(0, MOST_TEXT);
    else if (type === 'choice') {
      if (choices.includes(String(given))) values[id] = String(given);
      else fault('choice');
    } else {
      const text = String(given).trim().replace(',', '.');
      const value = text ? Number(text) : NaN;
      if (!Number.isFinite(value)) fault('number');
      else if (type === 'integer' && !Number.isInteger(value)) fault('whole');
      else if (min !== null && value < min) fault('min', min);
      else if (max !== null && value > max) fault('max', max);
      else values[id] = value;
    }
  }
  return { values, errors };
}
