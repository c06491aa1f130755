/// What it takes to make an open model of a file, beside meshing its elements: filling display batches, and
/// building ahead the indexes that the first click and the first edit ask for.

import Module from 'manifold-3d';
import * as IfcEngine from '../bim/ifc/engine';
import { streamPieces } from '../bim/ifc/worker/open-async';
import { BatchBuilder } from '../bim/model/batches';
import { IfcModel } from '../bim/model/ifc-model';
import { rooms } from './tools/rooms';

const ROUNDS = 3;

export default async function openModel(): Promise<Record<string, number>> {
  const kernel = await Module();
  kernel.setup();
  const bytes = rooms(50);
  const model = await IfcModel.create(IfcEngine, undefined, { booleanKernel: kernel });
  const laps = { scan: [] as number[], mesh: [] as number[], batches: [] as number[], load: [] as number[] };
  // Awaiting takes plain results and promises alike, and the result is passed on so that a lap can
  // also open a model. If the work throws, no time is noted.
  const lap = async <T>(name: keyof typeof laps, work: () => T | Promise<T>): Promise<T> => {
    const start = performance.now();
    const result = await work();
    laps[name].push(performance.now() - start);
    return result;
  };
  for (let round = 0; round < ROUNDS; round++) {
    let mid = await lap('scan', () => model.api.OpenModel(bytes));
    // The pieces are dropped as they come, which leaves the time of meshing alone.
    await lap('mesh', () => streamPieces(model.api, mid, { onPieces: () => {} }));
    model.api.CloseModel(mid);

    // Opened anew and outside a lap, so that this lap starts from an opened model as the one for
    // meshing does, and neither contains the scan.
    mid = model.api.OpenModel(bytes);
    const builder = new BatchBuilder(0, new Map());
    await lap('batches', async () => {
      await streamPieces(model.api, mid, { onPieces: (pieces) => pieces.forEach((piece) => builder.add(piece)) });
      builder.finish();
    });
    model.api.CloseModel(mid);

    // Loading opens the file itself, so its time includes a scan. That is why the best scan is
    // taken off at the end: with 900 ms for loading, 100 for the scan and 400 for meshing, the
    // result is 2.
    await lap('load', () => model.load(bytes));
    model.close();
  }
  // Other work on the machine can only lengthen a lap, so the shortest is nearest to the real
  // cost.
  const best = (name: keyof typeof laps) => Math.min(...laps[name]);
  return {
    'meshing into batches, against meshing alone': best('batches') / best('mesh'),
    'the same with all indexes': (best('load') - best('scan')) / best('mesh'),
  };
}
