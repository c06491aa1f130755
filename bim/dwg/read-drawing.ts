/// Reads the bytes of a DWG or DXF file into a drawing model, and says in plain words why it could not.

import { codepageByName } from '../../formats/dwg/bits/codepages';
import type { DrawingModel } from '../../formats/dwg/model';
import type { HostFile } from '../../shell/files/host-file';
import { t } from '../../shell/texts/i18n';

export type DrawingKind = 'dwg' | 'dxf';

const latin1 = (bytes: Uint8Array) => String.fromCharCode(...bytes);

/// The kind of a drawing file by its name, or by its first bytes ("AC1032"); null for other files.
export function drawingKind(name: string, start?: Uint8Array): DrawingKind | null {
  const ending = /\.(dwg|dxf)$/i.exec(name)?.[1].toLowerCase() as DrawingKind | undefined;
  return ending ?? (start && /^AC[12]\d\d\d/.test(latin1(start.subarray(0, 6))) ? 'dwg' : null);
}

class BinaryDxf extends Error {
  readonly binaryDxf = true;
}

export async function readDrawingModel(bytes: Uint8Array, kind: DrawingKind): Promise<DrawingModel> {
  if (latin1(bytes.subarray(0, 18)) === 'AutoCAD Binary DXF') throw new BinaryDxf(t('dwg.binary.dxf'));
  if (kind === 'dxf') {
    const { readDxfModel } = await import('../../formats/dxf/read');
    return readDxfModel(decodeDxf(bytes));
  }
  const { readDwgAsync } = await import('../../shell/drawing/read/read-dwg');
  return readDwgAsync(bytes);
}

/// UTF-8 where the bytes are that; else the code page that the file names.
export function decodeDxf(bytes: Uint8Array): string {
  const text = new TextDecoder().decode(bytes);
  const start = latin1(bytes.subarray(0, 8192));
  // from the 2007 form on it is always UTF-8, a damaged letter or not
  if (!text.includes('\ufffd') || /\$ACADVER\s+1\s+AC10(2[1-9]|3\d)/.test(start)) return text;
  const page = /\$DWGCODEPAGE\s+3\s+(\S+)/.exec(start)?.[1];
  return codepageByName(page).decode(bytes);
}

export interface ParsedDrawing {
  model: DrawingModel;
  tag: string; // version of a DWG file ("AC1027"), else empty
}

/// Fails with a text for the person.
export async function parseDrawing(file: HostFile, kind: DrawingKind): Promise<ParsedDrawing> {
  const bytes = await file.bytes();
  const tag = kind === 'dwg' ? latin1(bytes.subarray(0, 6)) : '';
  try {
    return { model: await readDrawingModel(bytes, kind), tag };
  } catch (error) {
    const meant = error instanceof BinaryDxf;
    if (!meant) console.warn(`${file.name} could not be read.`, error);
    const why = meant ? t('dwg.unreadable.binary', { file: file.name, why: error.message }) : t('dwg.unreadable', { file: file.name, format: /^\w+$/.test(tag) ? tag : kind.toUpperCase() });
    throw Object.assign(new Error(why, { cause: error }), { userFacing: true });
  }
}
