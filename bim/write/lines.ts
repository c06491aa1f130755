/// Small functions over the lines of an open model: listing, plain values, and the writes that everything
/// else is built on. They keep the file's line index in step, so writing through them stays cheap.

import type { IfcAPI } from '../ifc/api';
import type { IfcFile } from '../ifc/model';
import type { Handle, LineObject, LineValue, StepValue } from '../ifc/types';
import { lineIndex } from './line-index';

export type Plain = string | number | boolean | null | Plain[];

/// The ids of the lines of a class (upper case), of its subclasses too when asked. It throws for a class
/// that the file's schema does not have.
export function ids(api: IfcAPI, mid: number, className: string, withSubclasses = false): number[] {
  const file = api.file(mid);
  if (!file.schema.has(className)) throw new Error(`${file.schemaName} has no class ${className}.`);
  return file.ofType(className, withSubclasses);
}

/// The plain value of an attribute: the text, number or truth value inside a record, the name of an
/// enumeration item, the id behind a reference; null for nothing.
export function val(value: LineValue): Plain {
  if (Array.isArray(value)) return value.map(val);
  if (value === null || value === undefined || typeof value !== 'object') return value ?? null;
  if ('expressID' in value) return value.expressID;
  const inner = value.value;
  return Array.isArray(inner) ? inner.map((member) => member ?? null) : (inner ?? null);
}

export function isHandle(value: LineValue): value is Handle {
  return typeof value === 'object' && value !== null && !Array.isArray(value) && value.type === 5 && typeof value.value === 'number';
}

/// The line an attribute refers to, or null.
export function refOf(value: LineValue): number | null {
  return isHandle(value) ? value.value : null;
}

/// The lines that a list attribute refers to.
export function refsOf(value: LineValue): number[] {
  return Array.isArray(value) ? value.filter(isHandle).map((handle) => handle.value) : [];
}

/// Writes a line object; the class of an existing line may change. It gives the ids of all lines written,
/// its own first: new line objects inside it become lines of their own.
export function writeLine(api: IfcAPI, mid: number, line: LineObject): number[] {
  const file = api.file(mid);
  const { version, maxId } = file;
  const wasType = line.expressID > 0 ? file.type(line.expressID) : undefined;
  api.WriteLine(mid, line);
  const written = [line.expressID];
  for (let id = maxId + 1; id <= file.maxId; id++) if (id !== line.expressID && file.has(id)) written.push(id);
  lineIndex(file).wrote(written, wasType, version);
  return written;
}

export function setLine(file: IfcFile, id: number, type: string, params: StepValue[]): void {
  const { version } = file;
  const wasType = file.type(id);
  file.set(id, type, params);
  lineIndex(file).wrote([id], wasType, version);
}

export function removeLine(file: IfcFile, id: number): void {
  const { version } = file;
  const wasType = file.type(id);
  file.remove(id);
  lineIndex(file).wrote([id], wasType, version);
}

/// Gives a scanned line back as it was read, so that saving copies its own bytes again.
export function restoreLine(file: IfcFile, id: number): void {
  const { version, ix } = file;
  const type = ix.names[ix.types[file.record(id)]]; // a line that was gone has no other
  file.restore(id);
  lineIndex(file).wrote([id], type, version);
}

/// Deletes one line, which must be there. Whoever deletes inside a run records the line first.
export function deleteLine(api: IfcAPI, mid: number, id: number): void {
  const file = api.file(mid);
  if (!file.has(id)) throw new Error(`There is no line #${id} to delete.`);
  removeLine(file, id);
}
