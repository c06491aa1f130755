/// The open models as an OpenUSD file, as the export menu and assistants ask for it.

import { refuse } from '../../../base/refusal';
import { version } from '../../../package.json';
import type { HalvynContext } from '../../core/state';
import { bimUsd, type UsdFormat, type UsdReport } from './bim-usd';

export interface UsdExport {
  data: string | Uint8Array; // text for "usda"
  report: UsdReport;
  base: string; // the file's name without an ending
  type: string; // media type
}

const TYPES: Partial<Record<UsdFormat, string>> = { usda: 'model/vnd.usda', usdz: 'model/vnd.usdz+zip' };

export const baseName = (name: string): string => name.replace(/\.ifc$/i, '') || 'model';

export async function makeUsd({ ST, models }: HalvynContext, format: UsdFormat, progress?: (part: number) => void): Promise<UsdExport> {
  if (models.every(({ visible }) => visible === false)) refuse('usd.why.hidden');
  const name = ST.ifcName || 'model.ifc';
  const { data, report } = await bimUsd(models, { format, name, appVersion: version, matrixOf: (mi) => ST.viewer.modelMatrix(mi), progress });
  return { data, report, base: baseName(name), type: TYPES[format] ?? 'application/octet-stream' };
}
