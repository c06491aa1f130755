/// Reads the bytes of a DWG or DXF file into a drawing model.

import { codepageByName } from '../../../formats/dwg/bits/codepages';
import type { DrawingModel } from '../../../formats/dwg/model';

export type DrawingKind = 'dwg' | 'dxf';

export const latin1 = (bytes: Uint8Array): string => String.fromCharCode(...bytes);

/// A DXF file in its rare binary form.
export class BinaryDxf extends Error {}

export async function readDrawingModel(bytes: Uint8Array, kind: DrawingKind): Promise<DrawingModel> {
  if (latin1(bytes.subarray(0, 18)) === 'AutoCAD Binary DXF') throw new BinaryDxf('A binary DXF');
  if (kind === 'dxf') {
    const { readDxfModel } = await import('../../../formats/dxf/read');
    return readDxfModel(decodeDxf(bytes));
  }
  const { readDwgAsync } = await import('./read-dwg');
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
