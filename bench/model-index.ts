/// What the property index costs in a model of 100 MB: building it, the page's longest wait meanwhile, and
/// bringing it up to date after an edit, against the same in a model of 2 MB. Other programs on a busy machine
/// don't count.

import { nextTurn } from '../bim/ifc/api';
import * as IfcEngine from '../bim/ifc/engine';
import { scanStep } from '../bim/ifc/step';
import { IfcEditor, type PropertyRef } from '../bim/model/editor';
import { prepareElementTable } from '../bim/model/index/element-table';
import { propertyIndex } from '../bim/model/index/property-index';
import type { LoadedModel } from '../bim/model/types';
import { prepareLineIndex } from '../bim/write/line-index';

const MB = 1e6;
const SLICE = 12; // ms
const ROUNDS = 101;
const FIELD = 'p:Pset_DoorCommon.FireRating';

export default async function modelIndex(): Promise<Record<string, number>> {
  const bytes = manyDoors(100 * MB);
  const scan = Math.min(...[1, 2, 3].map(() => lap(() => scanStep(bytes))));

  const api = new IfcEngine.IfcAPI();
  await api.Init({ booleanKernel: false });
  const large = api.OpenModel(bytes);
  let passed = stopwatch();
  let working = 0;
  const slices: number[] = [];
  await prepareElementTable(api.file(large), async () => {
    slices.push(passed());
    working += slices.at(-1)!;
    await nextTurn();
    passed = stopwatch();
  });
  slices.sort((a, b) => b - a);

  const models = [api.OpenModel(manyDoors(2 * MB)), large].map((mid) => {
    const file = api.file(mid);
    const doors = file.ofType('IFCDOOR');
    const model: LoadedModel = { modelID: mid, keyBase: 0, storeys: [], storeyOf: new Map(), batches: [], classOf: new Map(), types: [] };
    return { file, doors, editor: new IfcEditor(IfcEngine, { api, modelID: mid }), index: propertyIndex(IfcEngine, api, mid, model) };
  });
  const laps: number[][] = [[], []];
  for (const { file, index } of models) {
    await prepareLineIndex(file, async () => {});
    index.values(FIELD);
  }
  for (let round = 0; round < ROUNDS; round++) {
    models.forEach(({ editor, doors, index }, at) => {
      const door = doors[(round * 7919) % doors.length];
      editor.setProperty(door, ratingOf(door), `T${round}`);
      laps[at].push(lap(() => index.values(FIELD).get(door)));
    });
  }
  const [small, big] = laps.map((list) => list.toSorted((a, b) => a - b)[list.length >> 1]);
  return {
    'building the index of 100 MB, against finding its lines': working / scan,
    'longest wait of the page while it is built, against 12 ms': slices[0] / SLICE,
    'the same, without the 5 longest': slices[5] / SLICE,
    'index after an edit, 100 MB against 2 MB': big / small,
  };
}

function lap(work: () => unknown): number {
  const passed = stopwatch();
  work();
  return passed();
}

/// Milliseconds of work since now. The clock runs on while other programs have the processor, and the
/// processor time counts V8's helper threads too: the lower of both is nearest to what this thread did.
function stopwatch(): () => number {
  const start = performance.now();
  const used = process.cpuUsage();
  return () => {
    const { user, system } = process.cpuUsage(used);
    return Math.min(performance.now() - start, (user + system) / 1000);
  };
}

const ratingOf = (door: number): PropertyRef => ({ psetId: door + 3, propId: door + 1, setName: 'Pset_DoorCommon', propName: 'FireRating' });

/// Doors with two sets of properties each, between lines of geometry as every file has them.
function manyDoors(size: number): Uint8Array {
  const encoder = new TextEncoder();
  const out = new Uint8Array(size + 1e4);
  let at = 0;
  const add = (text: string) => (at += encoder.encodeInto(text, out.subarray(at)).written);
  const guid = (id: number) => `'${String(id).padStart(22, '0')}'`;
  add("ISO-10303-21;\nHEADER;\nFILE_DESCRIPTION((''),'2;1');\nFILE_NAME('','',(''),(''),'','','');\nFILE_SCHEMA(('IFC4'));\nENDSEC;\nDATA;\n");
  for (let id = 1; at < size; id += 20) {
    add(`#${id}=IFCDOOR(${guid(id)},$,'Door ${id}',$,$,$,$,'${id}',2100.,900.,.DOOR.,.NOTDEFINED.,$);
#${id + 1}=IFCPROPERTYSINGLEVALUE('FireRating',$,IFCLABEL('${id % 7 ? '' : 'T30'}'),$);
#${id + 2}=IFCPROPERTYSINGLEVALUE('IsExternal',$,IFCBOOLEAN(.T.),$);
#${id + 3}=IFCPROPERTYSET(${guid(id + 3)},$,'Pset_DoorCommon',$,(#${id + 1},#${id + 2}));
#${id + 4}=IFCRELDEFINESBYPROPERTIES(${guid(id + 4)},$,$,$,(#${id}),#${id + 3});
#${id + 5}=IFCQUANTITYAREA('Area',$,$,${id}.5,$);
#${id + 6}=IFCELEMENTQUANTITY(${guid(id + 6)},$,'Qto_DoorBaseQuantities',$,$,(#${id + 5}));
#${id + 7}=IFCRELDEFINESBYPROPERTIES(${guid(id + 7)},$,$,$,(#${id}),#${id + 6});
`);
    for (let point = 8; point < 20; point++) add(`#${id + point}=IFCCARTESIANPOINT((${id}.25,${point}.125,0.));\n`);
  }
  add('ENDSEC;\nEND-ISO-10303-21;\n');
  return out.slice(0, at);
}
