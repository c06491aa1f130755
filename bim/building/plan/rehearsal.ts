/// What runs for the first time in a page is several times slower than later. So the first edit is done ahead, in
/// idle time, on a small house of its own that nobody sees.

import { newBuilding } from '../../write/new-building';
import { touchedBy } from '../../model/touched';
import { readLevels } from '../../model/levels';
import { deriveAfter } from '../rederive';
import * as engine from '../../ifc/engine';
import { IfcEditor } from '../../model/editor';
import { placeOpening, removeFromWalls } from '../../walls/openings/opening-ops';
import { changeWall, drawWalls } from '../../walls/wall-ops';
import { readWalls } from '../../walls/wall-model';
import type { Operation } from '../../write/operation';
import { ModelWriter } from '../../write/writer';

const CORNERS = [[0, 0], [4000, 0], [4000, 3000], [0, 3000]] as [number, number][];

let done = false;

/// The steps of the rehearsal, each short enough for one pause; none when it was held already.
export function rehearsal(): (() => unknown)[] {
  if (done) return [];
  done = true;
  const api = new engine.IfcAPI();
  let mid = 0;
  let editor: IfcEditor;
  const w = () => new ModelWriter(engine, api, mid);
  const change = (operation: Operation) => {
    editor.modelChange(operation);
    touchedBy(api, mid, editor.changes.at(-1)!);
  };
  const wall = (i: number) => readWalls(w())[i];
  return [
    async () => {
      await api.Init();
      mid = api.OpenModel(new TextEncoder().encode(newBuilding({ name: '', levels: [{ name: '', elevation: 0, height: 3000 }] })));
      editor = new IfcEditor(engine, { api, modelID: mid });
      editor.derive = deriveAfter;
    },
    () => change(drawWalls({ storey: readLevels(w())[0].guid, typeKey: 'generic-100', segs: CORNERS.map((a, i) => ({ a, b: CORNERS[(i + 1) % 4] })) })),
    () => change(placeOpening({ wall: wall(0).guid, typeKey: 'door-single', offset: 1000, width: 900, height: 2100, sill: 0 })),
    () => change(changeWall(wall(1).guid, { b: [4000, 3500] })),
    () => {
      for (const { id } of readWalls(w())) for (const { geomId } of api.geometry(mid).pieces(id)) api.geometry(mid).mesh(geomId)?.interleaved();
    },
    () => change(removeFromWalls({ walls: [wall(0).guid] })),
    () => api.CloseModel(mid),
  ];
}
