/// Reads the bytes of a DWG or DXF file into a drawing model, and says in plain words why it could not.

import type { DrawingModel } from '../../formats/dwg/model';
import { BinaryDxf, type DrawingKind, latin1, readDrawingModel } from '../../shell/drawing/read/read-drawing';
import type { HostFile } from '../../shell/files/host-file';
import { t } from '../../shell/texts/i18n';

/// The kind of a drawing file by its name, or by its first bytes ("AC1032"); null for other files.
export function drawingKind(name: string, start?: Uint8Array): DrawingKind | null {
  const ending = /\.(dwg|dxf)$/i.exec(name)?.[1].toLowerCase() as DrawingKind | undefined;
  return ending ?? (start && /^AC[12]\d\d\d/.test(latin1(start.subarray(0, 6))) ? 'dwg' : null);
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
    const why = meant ? t('dwg.unreadable.binary', { file: file.name, why: t('dwg.binary.dxf') }) : t('dwg.unreadable', { file: file.name, format: /^\w+$/.test(tag) ? tag : kind.toUpperCase() });
    throw Object.assign(new Error(why, { cause: error }), { userFacing: true });
  }
}
