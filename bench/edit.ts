/// What a small edit costs in a model of 100 MB, against the same edit in one of 2 MB.

import * as IfcEngine from '../bim/ifc/engine';
import { IfcEditor, type PropertyRef } from '../bim/model/editor';
import { prepareLineIndex } from '../bim/write/line-index';
import { op } from '../bim/write/operation';

const MB = 1e6;
/**
 * An odd count, so the median is a lap that really ran: index 50 of the 101 sorted ones.
 */
const ROUNDS = 101;

interface Open {
  editor: IfcEditor;
  walls: number[];
}

export default async function edit(): Promise<Record<string, number>> {
  // The small model comes first. The lists in `laps` and the `[small, large]` pair below go by
  // this order.
  const models = [await open(2 * MB), await open(100 * MB)];
  const ratios: Record<string, number> = {};
  for (const [name, work] of Object.entries(EDITS)) {
    // The order of these three keys is the order of `steps`: lap times are filed by position, so a
    // key moved here would put undo times under the wrong name.
    const laps: Record<string, number[][]> = { [name]: [[], []], [`undo: ${name}`]: [[], []], [`redo: ${name}`]: [[], []] };
    for (let round = 0; round < ROUNDS; round++) {
      // by turns, so that both meet the same machine
      models.forEach((model, i) => {
        const { editor, walls } = model;
        // The stride scatters the picks over the file instead of going through neighbours. With
        // 1,500 walls, round 1 takes index 419 and round 2 index 838.
        const wall = walls[(round * 7919) % walls.length];
        // The redo comes last, so each round leaves its edit in the model, and the next kind of
        // edit starts from what the earlier ones left.
        const steps = [() => work(editor, wall, round), () => editor.undo(), () => editor.redo()];
        Object.values(laps).forEach((list, step) => list[i].push(lap(steps[step])));
      });
    }
    // A ratio of 1 means that the edit costs the same whatever the size of the model.
    for (const [each, [small, large]] of Object.entries(laps)) ratios[`${each}, 100 MB against 2 MB`] = median(large) / median(small);
  }
  return ratios;
}

/**
 * The round goes into the values so that successive rounds write something different: round 3
 * gives 'Wall 3 again', 'F30' and a move by 300.
 */
const EDITS: Record<string, (editor: IfcEditor, wall: number, round: number) => unknown> = {
  'rename a wall': (editor, wall, round) => editor.setAttribute(wall, 'Name', `Wall ${round} again`),
  'change a property': (editor, wall, round) => editor.setProperty(wall, ratingOf(wall), `F${round}0`),
  'move an element': (editor, wall, round) =>
    editor.modelChange(op((w) => w.movePlacement(w.read.r(wall, 'ObjectPlacement') ?? 0, round * 100, 0, 0, 30)), { label: 'Move' }),
};

/// As the application has a model open: with the indexes of the property panel, and that of the writer.
async function open(bytes: number): Promise<Open> {
  const api = new IfcEngine.IfcAPI();
  await api.Init({ booleanKernel: false });
  const mid = api.OpenModel(manyWalls(bytes));
  const file = api.file(mid);
  await api.PrepareInverses(mid);
  // Awaited before the editor is handed out, so that building the indexes stays outside the laps.
  await prepareLineIndex(file, async () => {});
  return { editor: new IfcEditor(IfcEngine, { api, modelID: mid }), walls: file.ofType('IFCWALL') };
}

/**
 * Nothing is awaited here: work that returned a promise would be timed only up to that return.
 */
function lap(work: () => unknown): number {
  const start = performance.now();
  work();
  return performance.now() - start;
}

const median = (times: number[]) => times.toSorted((a, b) => a - b)[times.length >> 1];

/// Each wall is written in 20 lines, in this order after its first number.
const LINES = 20;
/**
 * Bound to the offsets that `manyWalls` writes: wall 100 has its property in 101 and its set in
 * 103. Change both together.
 */
const ratingOf = (wall: number): PropertyRef => ({ psetId: wall + 3, propId: wall + 1, setName: 'Pset_WallCommon', propName: 'FireRating' });

/// Walls with shapes and property sets that share an owner history, directions and contexts, in storeys of 500.
export function manyWalls(size: number): Uint8Array {
  const encoder = new TextEncoder();
  // The spare million bytes take what is written after `size` is reached: the rest of the last
  // wall, its storey and the closing lines. `encodeInto` drops what has no room without an error.
  const out = new Uint8Array(size + 1e6);
  let at = 0;
  const add = (text: string) => (at += encoder.encodeInto(text, out.subarray(at)).written);
  const guid = (id: number) => `'${String(id).padStart(22, '0')}'`;
  add(`ISO-10303-21;
HEADER;
FILE_DESCRIPTION((''),'2;1');
FILE_NAME('','',(''),(''),'','','');
FILE_SCHEMA(('IFC4'));
ENDSEC;
DATA;
#1=IFCPROJECT(${guid(1)},#2,'P',$,$,$,$,(#7),#9);
#2=IFCOWNERHISTORY(#3,#4,$,.ADDED.,$,$,$,0);
#3=IFCPERSONANDORGANIZATION(#5,#6,$);
#4=IFCAPPLICATION(#6,'1','A','A');
#5=IFCPERSON($,'P',$,$,$,$,$,$);
#6=IFCORGANIZATION($,'O',$,$,$);
#7=IFCGEOMETRICREPRESENTATIONCONTEXT($,'Model',3,1.E-05,#12,$);
#8=IFCDIRECTION((0.,0.,1.));
#9=IFCUNITASSIGNMENT((#10));
#10=IFCSIUNIT(*,.LENGTHUNIT.,.MILLI.,.METRE.);
#11=IFCCARTESIANPOINT((0.,0.,0.));
#12=IFCAXIS2PLACEMENT3D(#11,#8,$);
#13=IFCLOCALPLACEMENT($,#12);
`);
  let id = 100;
  let walls: number[] = [];
  const storeys: number[] = [];
  // Takes two numbers of its own. The first 500 walls fill 100 to 10099, the storey and its
  // relation take 10100 and 10101, and the next wall starts at 10102, so wall numbers are not
  // evenly spaced throughout.
  const closeStorey = () => {
    if (!walls.length) return;
    add(`#${id}=IFCBUILDINGSTOREY(${guid(id)},#2,'S',$,$,#13,$,$,.ELEMENT.,0.);\n`);
    add(`#${id + 1}=IFCRELCONTAINEDINSPATIALSTRUCTURE(${guid(id + 1)},#2,$,$,(${walls.map((wall) => `#${wall}`).join()}),#${id});\n`);
    storeys.push(id);
    walls = [];
    id += 2;
  };
  while (at < size) {
    const w = id;
    add(`#${w}=IFCWALL(${guid(w)},#2,'Wall ${w}',$,$,#${w + 5},#${w + 17},'${w}',.STANDARD.);
#${w + 1}=IFCPROPERTYSINGLEVALUE('FireRating',$,IFCLABEL('F30'),$);
#${w + 2}=IFCPROPERTYSINGLEVALUE('IsExternal',$,IFCBOOLEAN(.T.),$);
#${w + 3}=IFCPROPERTYSET(${guid(w + 3)},#2,'Pset_WallCommon',$,(#${w + 1},#${w + 2}));
#${w + 4}=IFCRELDEFINESBYPROPERTIES(${guid(w + 4)},#2,$,$,(#${w}),#${w + 3});
#${w + 5}=IFCLOCALPLACEMENT(#13,#${w + 6});
#${w + 6}=IFCAXIS2PLACEMENT3D(#${w + 7},#8,$);
#${w + 7}=IFCCARTESIANPOINT((${w}.,0.,0.));
#${w + 8}=IFCCARTESIANPOINT((0.,0.));
#${w + 9}=IFCCARTESIANPOINT((5000.,0.));
#${w + 10}=IFCCARTESIANPOINT((5000.,200.));
#${w + 11}=IFCCARTESIANPOINT((0.,200.));
#${w + 12}=IFCPOLYLINE((#${w + 8},#${w + 9},#${w + 10},#${w + 11},#${w + 8}));
#${w + 13}=IFCARBITRARYCLOSEDPROFILEDEF(.AREA.,$,#${w + 12});
#${w + 14}=IFCEXTRUDEDAREASOLID(#${w + 13},#12,#8,3000.);
#${w + 15}=IFCSHAPEREPRESENTATION(#7,'Body','SweptSolid',(#${w + 14}));
#${w + 17}=IFCPRODUCTDEFINITIONSHAPE($,$,(#${w + 15}));
`);
    walls.push(w);
    // Offsets 16, 18 and 19 carry no line. A new line for a wall needs an offset below 20, or its
    // number clashes with the next wall.
    id += LINES;
    if (walls.length === 500) closeStorey();
  }
  // Closes the last, partly filled storey. It has to come before the aggregation, which lists the
  // storeys and takes the next free number.
  closeStorey();
  add(`#${id}=IFCRELAGGREGATES(${guid(id)},#2,$,$,#1,(${storeys.map((storey) => `#${storey}`).join()}));\nENDSEC;\nEND-ISO-10303-21;\n`);
  return out.slice(0, at);
}
