/// Writes open models as one OpenUSD stage, in metres and with Z up, by the suite's convention "orvane-usd-1".
///
/// Meshes keep the 3D view's frame, near whose origin single precision is fine enough. Each site's own transform
/// takes them from there to real coordinates: those of the first model, for all models alike, so that linked
/// ones stand where the view shows them.

import { refuse } from '../../../base/refusal';
import { runInSlices } from '../../../base/slices';
import { UsdBuilder } from '../../../formats/usd/builder';
import { joined, lengthOf } from '../../../formats/usd/bytes';
import { identifier } from '../../../formats/usd/layer';
import { usdaLines } from '../../../formats/usd/write-usda';
import { usdcParts } from '../../../formats/usd/write-usdc';
import { MOST_PACKED, usdzBytes } from '../../../formats/usd/write-usdz';
import { nextTurn } from '../../ifc/api';
import { I4, invert, type Matrix, mul, translation } from '../../ifc/geometry/math';
import type { IfcModel } from '../../model/ifc-model';
import { prepareElementTable } from '../../model/index/element-table';
import type { LoadedModel } from '../../model/types';
import { colorLooks } from './looks';
import { ModelStage, type Placing } from './model-stage';

export type UsdFormat = 'usda' | 'usdc' | 'usdz';

export interface UsdEntry {
  mi: number;
  ifc: IfcModel;
  model: LoadedModel;
  visible?: boolean; // false: left out
}

export interface UsdOptions {
  format: UsdFormat;
  name: string; // of the model's file
  appVersion?: string;
  /// Where the 3D view shows a model: 16 numbers, or nothing where it shows it as it is.
  matrixOf?(mi: number): Matrix | undefined;
  /// Hears how far the export is, from 0 to 1. What it throws ends the export.
  progress?(part: number): void;
}

export interface UsdReport {
  models: number;
  storeys: number;
  elements: number; // with a shape
  triangles: number;
  properties: number;
  materials: number;
}

const FAR = 1000; // m
const SLICE = 5; // ms; what is made on the way has to be cleared away as well
const BUILDING = 0.6; // share of the work that comes before writing

/// The view's Y up turned to Z up, and back.
const Z_UP: Matrix = [1, 0, 0, 0, 0, 0, 1, 0, 0, -1, 0, 0, 0, 0, 0, 1];
const Y_UP: Matrix = [1, 0, 0, 0, 0, 0, -1, 0, 0, 1, 0, 0, 0, 0, 0, 1];

export async function bimUsd(entries: readonly UsdEntry[], options: UsdOptions): Promise<{ data: string | Uint8Array; report: UsdReport }> {
  const { format, name, appVersion, matrixOf = () => undefined, progress = () => {} } = options;
  const shown = entries.filter(({ visible }) => visible !== false);
  const builder = new UsdBuilder({ app: 'Halvyn', appVersion, source: name });
  const report: UsdReport = { models: shown.length, storeys: 0, elements: 0, triangles: 0, properties: 0, materials: 0 };
  const stage = { builder, report, look: colorLooks(builder) };
  const site = shown.length ? siteMatrix(shown[0], matrixOf(shown[0].mi)) : undefined;
  for (const [at, entry] of shown.entries()) {
    const { ifc, mi } = entry;
    await prepareElementTable(ifc.api.file(ifc.mid), nextTurn);
    const { tree } = await ifc.spatial();
    const model = new ModelStage(stage, entry, placingOf(mul(Z_UP, matrixOf(mi) ?? I4), site));
    await runInSlices(model.write(tree, (part) => progress((BUILDING * (at + part)) / shown.length)), nextTurn, SLICE);
  }
  report.materials = builder.materials.length;

  const writing = (part: number) => progress(BUILDING + (1 - BUILDING) * part);
  if (format === 'usda') return { data: whole(await runInSlices(usdaLines(builder.layer, [], writing), nextTurn, SLICE)), report };
  const parts = await runInSlices(usdcParts(builder.layer, writing), nextTurn, SLICE);
  if (format === 'usdz' && lengthOf(parts) > MOST_PACKED) refuse('usd.large');
  const bytes = format === 'usdc' ? joined(parts) : usdzBytes([{ name: `${identifier(name.replace(/\.\w+$/, ''))}.usdc`, parts }]);
  return { data: await runInSlices(bytes, nextTurn, SLICE), report };
}

/// A model that was moved far away keeps its points near its own origin, where single precision is fine enough; its
/// site's transform takes it there.
function placingOf(points: Matrix, site: Matrix | undefined): Placing {
  const [x, y, z] = points.slice(12, 15);
  if (Math.hypot(x, y, z) < FAR) return { points, site };
  return { points: mul(translation(-x, -y, -z), points), site: mul(site ?? I4, translation(x, y, z)) };
}

function whole(lines: readonly string[]): string {
  try {
    return lines.join('\n');
  } catch {
    return refuse('usd.long'); // than a text can be
  }
}

/// A · (P · C)⁻¹ · A⁻¹, with the turn A to Z up, the model's placement P in the view and its coordination matrix C:
/// from the view's frame to the model's own coordinates. Nothing where the two are the same.
function siteMatrix({ ifc }: UsdEntry, placement: Matrix = I4): Matrix | undefined {
  const back = invert(mul(placement, ifc.api.GetCoordinationMatrix(ifc.mid)));
  const matrix = back && mul(Z_UP, mul(back, Y_UP)).map((value) => value + 0); // no -0
  return matrix && !isIdent(matrix) ? matrix : undefined;
}

export const isIdent = (matrix: Matrix): boolean => matrix.every((value, at) => Math.abs(value - I4[at]) <= 1e-12);
