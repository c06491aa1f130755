/// The project's own sheet formats and title blocks, beside the built-in ones. Each is a record of the project. A
/// library file carries them to another project.

import { refuse } from '../../base/refusal';
import { op } from '../write/operation';
import { freeName, line, listOf, parsed, readRows, recordOf, rowTexts, writeRows, type Stored } from '../write/rows';
import type { ModelWriter } from '../write/writer';
import { askedBy, cleanSvgBlock, parseTitleSvg, type SvgBlock } from './svg-block';
import type { BandBlock, TitleField } from './title-block';

export interface FormatSpec {
  name: string;
  w: number; // mm, the longer side
  h: number;
  margin: number;
}
export type BlockSpec = { name: string } & (BandBlock | SvgBlock);

export type SheetFormat = FormatSpec & { id: string; builtin: boolean };
export type TitleBlock = BlockSpec & { id: string; builtin: boolean };

export interface SheetFormats {
  formats: SheetFormat[];
  titleBlocks: TitleBlock[];
}

type Cleaned<T> = { ok: true; value: T } | { ok: false; error: 'model.err.sf.name' | 'model.err.sf.size' };

export const FORMATS_PSET = 'Orvane_SheetFormats';
export const STRIP = 'strip'; // the title block of sheets that name none
const LIB = 'orvane-sheetformats';
const OWN = /^(format|titleblock)-\d+$/;
const MOST = { fields: 24, entries: 200, characters: 1_000_000 };

const named = (key: string): TitleField => ({ key, label: '', size: 'normal' });
const usual = ['date', 'revision', 'drawn-by', 'checked-by'].map(named);
export const BUILTIN_FORMATS: readonly SheetFormat[] = [];
/// Their names, and those of their fields, are texts of the application.
export const BUILTIN_TITLEBLOCKS: readonly TitleBlock[] = [
  { id: STRIP, name: '', place: 'bottom', size: 18, fields: usual, builtin: true },
  { id: 'band', name: '', place: 'bottom', size: 28, fields: [...usual, ...['status', 'file'].map(named)], builtin: true },
  { id: 'column', name: '', place: 'right', size: 60, fields: [...usual, ...['status', 'file'].map(named)], builtin: true },
];

const num = (value: unknown, missing: number) => (value === undefined || value === null || value === '' ? missing : Number(value));
const between = (value: number, low: number, high: number) => value >= low && value <= high;

export function cleanFormat(raw: unknown): Cleaned<FormatSpec> {
  const { name, w, h, margin } = recordOf(raw);
  const [a, b, edge] = [num(w, NaN), num(h, NaN), num(margin, 10)];
  if (!line(name)) return { ok: false, error: 'model.err.sf.name' };
  const fits = between(a, 50, 5000) && between(b, 50, 5000) && between(edge, 0, Math.min(a, b) / 4);
  return fits ? { ok: true, value: { name: line(name), w: Math.max(a, b), h: Math.min(a, b), margin: edge } } : { ok: false, error: 'model.err.sf.size' };
}

export function cleanTitleBlock(raw: unknown): Cleaned<BlockSpec> {
  const given = recordOf(raw);
  const name = line(given.name);
  if (!name) return { ok: false, error: 'model.err.sf.name' };
  if (given.place === 'svg') {
    const block = cleanSvgBlock(given);
    return block ? { ok: true, value: { name, ...block } } : { ok: false, error: 'model.err.sf.size' };
  }
  const place = given.place === 'right' ? 'right' : 'bottom';
  const size = num(given.size, place === 'right' ? 70 : 18);
  return between(size, 10, 300) ? { ok: true, value: { name, place, size, fields: cleanFields(given.fields) } } : { ok: false, error: 'model.err.sf.size' };
}

export const fieldKeyOf = (text: string): string =>
  text.trim().slice(0, 30).toLowerCase().replace(/[^a-z0-9]+/g, '-').replace(/^-|-$/g, '');

function cleanFields(raw: unknown): TitleField[] {
  const taken = new Set(['', 'number', 'title']);
  return listOf(raw).slice(0, MOST.fields).flatMap((each) => {
    const { key, label, size } = recordOf(each);
    const own = fieldKeyOf(String(key || label || ''));
    if (taken.has(own)) return [];
    taken.add(own);
    return [{ key: own, label: line(label, 40), size: size === 'large' ? ('large' as const) : ('normal' as const) }];
  });
}

/// What a title block asks of each sheet, by key.
export function askedOf(block: TitleBlock): string[] {
  if (block.place !== 'svg') return block.fields.map(({ key }) => key);
  const design = parseTitleSvg(block.svg);
  return design ? askedBy(design) : [];
}

type Kind = 'format' | 'titleblock';
const clean = (kind: Kind, raw: unknown): Cleaned<FormatSpec | BlockSpec> => (kind === 'titleblock' ? cleanTitleBlock(raw) : cleanFormat(raw));
const kindOf = (id: string): Kind => (id.startsWith('format-') ? 'format' : 'titleblock');

export function readFormats(w: ModelWriter): SheetFormats {
  const own = ownRecords(w);
  return {
    formats: [...BUILTIN_FORMATS, ...own.filter(({ id }) => kindOf(id) === 'format')] as SheetFormat[],
    titleBlocks: [...BUILTIN_TITLEBLOCKS, ...own.filter(({ id }) => kindOf(id) === 'titleblock')] as TitleBlock[],
  };
}

const ownRecords = (w: ModelWriter): (SheetFormat | TitleBlock)[] =>
  [...readRows(w, FORMATS_PSET)].flatMap(([id, row]) => {
    const read = OWN.test(id) ? clean(kindOf(id), row) : null;
    return read?.ok ? [{ id, ...read.value, builtin: false }] : [];
  });

/// Saves one format or title block of the project; without an id it is a new one. A redo writes the same id.
export function saveFormat(spec: { kind?: string; id?: string } & Stored) {
  const { kind: asked, id: given, ...raw } = structuredClone(spec);
  const kind: Kind = asked === 'titleblock' ? 'titleblock' : 'format';
  let id = given;
  return op((w) => {
    const read = clean(kind, raw);
    if (!read.ok) return refuse(read.error);
    const same = ownRecords(w).filter((each) => kindOf(each.id) === kind);
    if (given !== undefined && !same.some((each) => each.id === given)) refuse('model.err.sf.gone');
    if (same.some((each) => each.id !== given && each.name === read.value.name)) refuse('model.err.sf.name');
    // unreadable records and deleted ones keep their numbers: sheets may still name them
    id ??= freeName(kind, rowTexts(w, FORMATS_PSET).keys());
    return { ...writeRows(w, FORMATS_PSET, [[id, read.value]]), format: id };
  });
}

export const deleteFormat = (id: string) =>
  op((w) => {
    if (!OWN.test(id) || !readRows(w, FORMATS_PSET).has(id)) refuse('model.err.sf.gone');
    return writeRows(w, FORMATS_PSET, [[id, null]]);
  });

// The library file

const bare = ({ id: _, builtin: __, ...spec }: SheetFormat | TitleBlock) => spec;

export function libraryText({ formats, titleBlocks }: SheetFormats): string {
  const own = <T extends SheetFormat | TitleBlock>(list: readonly T[]) => list.filter(({ builtin }) => !builtin).map(bare);
  return `${JSON.stringify({ format: LIB, version: 1, formats: own(formats), titleBlocks: own(titleBlocks) }, null, 1)}\n`;
}

export type Library = { formats: FormatSpec[]; titleBlocks: BlockSpec[] };

export function readLibrary(text: string): ({ ok: true } & Library) | { ok: false; error: 'format' | 'version' } {
  const given = recordOf(parsed(text.slice(0, MOST.characters)));
  if (given.format !== LIB) return { ok: false, error: 'format' };
  if (given.version !== 1) return { ok: false, error: 'version' };
  const all = <T>(list: unknown, read: (raw: unknown) => Cleaned<T>) => listOf(list).slice(0, MOST.entries).map(read).flatMap((each) => (each.ok ? [each.value] : []));
  return { ok: true, formats: all(given.formats, cleanFormat), titleBlocks: all(given.titleBlocks, cleanTitleBlock) };
}

/// Writes a library into the project. One of the same name is overwritten under its id.
export function importLibrary(given: Partial<Library>) {
  const { formats = [], titleBlocks = [] } = structuredClone(given);
  return op((w) => {
    const ids = new Map(ownRecords(w).map(({ id, name }) => [`${kindOf(id)} ${name}`, id]));
    const taken = new Set(rowTexts(w, FORMATS_PSET).keys());
    const rows = new Map<string, object>();
    let imported = 0;
    for (const [kind, raw] of [...formats.map((each) => ['format', each] as const), ...titleBlocks.map((each) => ['titleblock', each] as const)]) {
      const read = clean(kind, raw);
      if (!read.ok) continue;
      const name = `${kind} ${read.value.name}`;
      const id = ids.get(name) ?? freeName(kind, taken);
      ids.set(name, id);
      taken.add(id);
      rows.set(id, read.value);
      imported++;
    }
    return { ...writeRows(w, FORMATS_PSET, rows), imported };
  });
}
