/// Saving a file in a later IFC schema than its own. Nothing is ever converted down. The steps follow each
/// other on one file in memory: IFC2X3 becomes IFC4 before it becomes IFC 4.3.

import { IfcFile } from '../model';
import { schemaFor, type SchemaKey } from '../schema';
import { problem, type ConvertProblem } from './fit';
import { tidyForExport } from './tidy';
import { upgradeToIfc4 } from './to-ifc4';
import { upgradeToIfc43 } from './to-ifc43';
import { apart } from './worker-call';

export interface Conversion {
  converted: boolean;
  bytes: Uint8Array; // those given when not converted, or already in the schema
  schema: string;
  problems: ConvertProblem[];
}

const ORDER: SchemaKey[] = ['IFC2X3', 'IFC4', 'IFC4X3'];

export function convertIfc(bytes: Uint8Array, target: string): Conversion {
  let file = new IfcFile(bytes);
  const from = ORDER.indexOf(file.schemaName);
  const to = ORDER.indexOf(schemaFor(target).name);
  const stated = file.fileSchema || file.schemaName;
  if (to === from) return { converted: true, bytes, schema: stated, problems: [] };
  if (to < from) return { converted: false, bytes, schema: stated, problems: [problem('convert.down', 'error', { from: stated, schema: ORDER[to] })] };
  const problems: ConvertProblem[] = [];
  for (let at = from; at < to; at++) {
    const step = ORDER[at + 1] === 'IFC4' ? upgradeToIfc4(file) : upgradeToIfc43(file);
    problems.push(...step.problems);
    if (!step.file) return { converted: false, bytes, schema: stated, problems };
    file = step.file;
  }
  return { converted: true, bytes: file.save(), schema: file.fileSchema, problems };
}

export interface ExportResult {
  text: string;
  schema: string;
  converted: boolean;
  refused: boolean;
  problems: ConvertProblem[];
  errors: number;
  warnings: number;
  n: number; // problems in all
}

/// The same over texts. A text that needs no conversion comes back as it is.
export async function exportInSchema(text: string, target = 'IFC4X3_ADD2'): Promise<ExportResult> {
  const stated = /FILE_SCHEMA\s*\(\s*\(\s*'([^']*)'/i.exec(text.slice(0, 8192))?.[1] ?? 'IFC4';
  const wanted = target.toUpperCase();
  const result = (conversion: Omit<Conversion, 'bytes'>, out: string): ExportResult => {
    const errors = conversion.problems.filter(({ severity }) => severity === 'error').length;
    const n = conversion.problems.length;
    return { ...conversion, text: out, refused: !conversion.converted && n > 0, errors, warnings: n - errors, n };
  };
  const stays = (/^IFC4/i.test(stated) && !wanted.startsWith('IFC4X3')) || !wanted.startsWith('IFC4');
  if (stays) return result({ converted: false, schema: /^IFC4(?!X)/i.test(stated) ? 'IFC4' : stated, problems: [] }, text);
  const { bytes, ...conversion } = await convertApart(new TextEncoder().encode(text), target);
  return result(conversion, conversion.converted ? new TextDecoder().decode(bytes) : text);
}

export interface SchemaChoice {
  key: string;
  family: SchemaKey;
}

const CHOICES: SchemaChoice[] = [
  { key: 'IFC2X3', family: 'IFC2X3' },
  { key: 'IFC4', family: 'IFC4' },
  { key: 'IFC4X3_ADD2', family: 'IFC4X3' },
];

export const LABEL_KEY: Readonly<Record<string, string>> = { IFC2X3: 'ifc.schema.2x3', IFC4: 'ifc.schema.4', IFC4X3_ADD2: 'ifc.schema.4x3' };

/// The schema family of a stated schema name.
export const fileSchemaName = (stated: string): SchemaKey => schemaFor(stated).name;

/// The schemas that a file of a family can be saved in, its own first.
export const choicesFor = (family: string): SchemaChoice[] => CHOICES.slice(ORDER.indexOf(schemaFor(family).name));

export interface SaveConversion {
  ok: boolean;
  bytes: Uint8Array;
  problems: ConvertProblem[];
}

/// A file as it leaves the application: tidied, and in another schema where one is named. Both read all of it, so
/// they are done off the page's thread.
export async function convertForSave(bytes: Uint8Array, key: string): Promise<SaveConversion> {
  const target = key || schemaOfHead(bytes);
  const { converted, bytes: out, problems } = await apart('convert', { bytes, target, tidy: true }, () => convertIfc(tidyForExport(bytes).bytes, target));
  return { ok: converted, bytes: out, problems };
}

/// Converts off the page's thread, but for a file that is in the schema already.
async function convertApart(bytes: Uint8Array, target: string): Promise<Conversion> {
  const here = () => convertIfc(bytes, target);
  return schemaFor(target).name === schemaOfHead(bytes) ? here() : apart('convert', { bytes, target }, here);
}

/// The family that the first part of a file states, without reading the rest.
function schemaOfHead(bytes: Uint8Array): SchemaKey {
  const head = new TextDecoder('latin1').decode(bytes.subarray(0, 8192));
  return schemaFor(/FILE_SCHEMA\s*\(\s*\(\s*'([^']*)'/i.exec(head)?.[1]).name;
}
