/// Reads what a document says of others: the drawings that a drawing shows, the files that a model links, the parts of an
/// assembly with their numbers. The vault does it once for each revision.

import { linkedDrawings } from '../../dwg/linked';
import { decodeString } from '../../ifc/step';
import { decodeDxf, readDrawingModel } from '../../../shell/drawing/read/read-drawing';
import { resolveRef } from './folder';
import { kindOf, type Reference } from './log';

export interface Links {
  uses: Reference[];
  number?: string;
}

export interface Xref {
  name: string;
  path: string;
}

const EXTERNAL = 4; // the flag of a block that is another file

/// The external references of a DXF text: pairs of a group code and its value, each on a line of its own.
export function dxfXrefs(dxf: string | Uint8Array): Xref[] {
  const lines = (typeof dxf === 'string' ? dxf : decodeDxf(dxf)).split(/\r?\n/);
  const found: Xref[] = [];
  let [section, opening] = ['', false];
  let block: (Xref & { flags: number }) | null = null;
  for (let at = 0; at + 1 < lines.length; at += 2) {
    const [code, value] = [lines[at].trim(), lines[at + 1].trim()];
    if (code === '0') {
      if (block && block.flags & EXTERNAL && block.path) found.push({ name: block.name, path: block.path });
      block = section === 'BLOCKS' && value === 'BLOCK' ? { name: '', path: '', flags: 0 } : null;
      opening = value === 'SECTION';
      if (value === 'ENDSEC') section = '';
    } else if (opening && code === '2') {
      [section, opening] = [value, false];
      if (value === 'ENTITIES') break; // the blocks stand before what is drawn
    } else if (block && code === '70') block.flags = Number.parseInt(value, 10) || 0;
    else if (block && code === '1') block.path = value;
    else if (block && code === '2') block.name = value;
  }
  return found;
}

const DOCUMENT = /IFCDOCUMENTREFERENCE\s*\(\s*'((?:[^']|'')*)'/gi;

/// The models that an IFC file links.
function ifcLinks(bytes: Uint8Array): string[] {
  const text = new TextDecoder('latin1').decode(bytes);
  const places = [...text.matchAll(DOCUMENT)].map(({ 0: all, 1: location, index }) => {
    const from = index + all.length - 1 - location.length;
    return decodeString(bytes, from, from + location.length);
  });
  return [...new Set(places)].filter((place) => kindOf(place) === 'ifc');
}

/// An assembly or a part as the parts application keeps them: its number, and the parts that it is made of.
function partsIn(path: string, bytes: Uint8Array): Links {
  const { number, parts } = JSON.parse(new TextDecoder().decode(bytes)) as { number?: unknown; parts?: unknown };
  const uses = (Array.isArray(parts) ? parts : []).map((part): Reference => {
    const { file = '', number: own, name, qty = 1 } = (part ?? {}) as { file?: string; number?: string; name?: string; qty?: number };
    return { kind: 'part', ref: String(file), path: resolveRef(path, String(file)), name, number: own, qty };
  });
  return { uses, ...(typeof number === 'string' && { number }) };
}

/// What a document refers to; null when it can't be read, which is not the same as nothing.
export async function indexLinks(path: string, bytes: Uint8Array): Promise<Links | null> {
  const files = (texts: readonly string[]): Links => ({ uses: texts.map((ref) => ({ kind: 'file', ref, path: resolveRef(path, ref) })) });
  try {
    const kind = kindOf(path);
    if (kind === 'assembly' || kind === 'part') return partsIn(path, bytes);
    if (kind === 'dxf') return files(dxfXrefs(bytes).map((xref) => xref.path));
    if (kind === 'dwg') return files(linkedDrawings(await readDrawingModel(bytes, kind)).map(({ name, xrefPath }) => xrefPath || `${name}.dwg`));
    return files(kind === 'ifc' ? ifcLinks(bytes) : []);
  } catch {
    return null;
  }
}
