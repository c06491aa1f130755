/// The model as an IFC file: every group becomes an element of the class that it was given, closed shapes as solids. A
/// group without a class that holds classed ones is only a way to them.

import { type Def, loopPoints } from '../geometry/def';
import { plainPaint } from '../geometry/paint';
import { solidInfo } from '../geometry/surface';
import { apply, det3, IDENT, length, type Matrix, mmul, translation, type Vec3 } from '../geometry/vec';
import { IFC_CLASSES, localBox } from '../model/building-class';
import type { Model } from '../model/model';
import { storeyAt } from '../model/storeys';
import type { Placement } from '../geometry/def';

const ALPHABET = '0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz_$';

/// The same seed always gives the same GlobalId, so a second report names its elements as the first did.
export function ifcGuid(seed: string): string {
  // Four rounds of 32 bits make 128. They are written as 22 signs of 6 bits, which is 132, so the
  // first sign carries only the top two bits and is one of 0 to 3.
  let whole = 0n;
  for (let r = 0; r < 4; r++) {
    let h = (0x811c9dc5 ^ Math.imul(r, 0x9e3779b9)) >>> 0;
    // The round is in the starting value and in the text, so the four parts differ for one seed.
    // Math.imul keeps the product to 32 bits, and the shift by 0 makes it unsigned, as the joining
    // with BigInt needs.
    for (const unit of `${r}:${seed}`.split('')) h = Math.imul(h ^ unit.charCodeAt(0), 0x01000193) >>> 0;
    h = Math.imul(h ^ (h >>> 15), 0x2c1b3c6d) >>> 0;
    h = (h ^ (h >>> 12)) >>> 0;
    whole = (whole << 32n) | BigInt(h);
  }
  return Array.from({ length: 22 }, (_, i) => ALPHABET[Number((whole >> BigInt(126 - 6 * i)) & 63n)]).join('');
}

/**
 * Missing text becomes an empty string in quotes, and control characters become spaces. A sign
 * beyond ASCII is written as its UTF-16 codes, so one that takes two of them stands as eight hex
 * digits in a single \X2\ group.
 */
export function stepString(text: string | undefined): string {
  let out = '';
  // eslint-disable-next-line no-control-regex
  for (const sign of (text ?? '').replace(/[\u0000-\u001f\u007f]/g, ' ')) {
    if (sign === "'" || sign === '\\') out += sign + sign;
    else if (sign.codePointAt(0)! < 128) out += sign;
    else out += `\\X2\\${Array.from({ length: sign.length }, (_, i) => sign.charCodeAt(i).toString(16).toUpperCase().padStart(4, '0')).join('')}\\X0\\`;
  }
  return `'${out}'`;
}

/// Whether a matrix only turns and moves.
export function rigid(m: Matrix): boolean {
  // Matrices are stored column by column, so these four are the bottom row, which is 0, 0, 0, 1
  // unless there is perspective or a common scale.
  if (Math.abs(m[3]) + Math.abs(m[7]) + Math.abs(m[11]) > 1e-12 || Math.abs(m[15] - 1) > 1e-12) return false;
  const columns = [0, 4, 8].map((i): Vec3 => [m[i], m[i + 1], m[i + 2]]);
  const square = columns.every((a, i) => columns.slice(i + 1).every((b) => Math.abs(a[0] * b[0] + a[1] * b[1] + a[2] * b[2]) <= 1e-9));
  // A mirrored matrix has square columns of length 1 too; only its negative determinant gives it
  // away.
  return square && columns.every((column) => Math.abs(length(column) - 1) <= 1e-9) && det3(m) > 0;
}

interface Element {
  /**
   * Ids of the placements from the root down, joined by dots, such as 3.7. GlobalIds are made from
   * it, so it has to be unique and stay the same between reports.
   */
  key: string;
  name: string;
  /**
   * Faces, then their loops with the outer one first, then points.
   */
  faces: Vec3[][][];
  closed: boolean;
  /**
   * Where the element stands; null when its points are in the model's axes already.
   */
  at: Matrix | null;
  cls: string;
  status?: string;
  color?: string;
  volume: number | null;
  sizes: Vec3 | null; // along the axes of the group
}

/// The lengths that each class is measured by.
function lengthsOf(cls: string, [x, y, z]: Vec3): [name: string, value: number][] {
  // Which way a group lies in plan doesn't matter: 0.2 by 4 by 3 as a wall gives Length 4, Width
  // 0.2 and Height 3.
  const [long, short] = [Math.max(x, y), Math.min(x, y)];
  if (cls === 'IfcWall' || cls === 'IfcFooting') return [['Length', long], ['Width', short], ['Height', z]];
  if (cls === 'IfcSlab') return [['Length', long], ['Width', short], ['Depth', z]];
  if (cls === 'IfcColumn') return [['Length', z]];
  if (cls === 'IfcBeam') return [['Length', Math.max(long, z)]];
  return OPENINGS.has(cls) ? [['Height', z], ['Width', long]] : [];
}

/// Elements that tell their height and width themselves.
const OPENINGS = new Set(['IfcDoor', 'IfcWindow']);
/**
 * Lengths and volume are attached only for classes named here. A roof has no lengths, so its set
 * holds the volume alone.
 */
const QUANTITIES: Readonly<Record<string, string>> = { IfcWall: 'Qto_WallBaseQuantities', IfcSlab: 'Qto_SlabBaseQuantities', IfcRoof: 'Qto_RoofBaseQuantities', IfcColumn: 'Qto_ColumnBaseQuantities', IfcBeam: 'Qto_BeamBaseQuantities', IfcFooting: 'Qto_FootingBaseQuantities', IfcDoor: 'Qto_DoorBaseQuantities', IfcWindow: 'Qto_WindowBaseQuantities' };

function shapeOf(model: Model, def: Def, m: Matrix): Vec3[][][] {
  const faces: Vec3[][][] = [];
  model.walk((each, at) => {
    // Mirroring reverses the sense of a loop, and the face would look inwards; turning the order
    // of its points round makes it look out again.
    const mirrored = det3(at) < 0;
    for (const face of each.faces.values()) {
      faces.push(face.loops.map((loop) => {
        const points = loopPoints(each, loop).map((p) => apply(at, p));
        return mirrored ? points.reverse() : points;
      }));
    }
  }, def, m);
  return faces;
}

function elements(model: Model): Element[] {
  const found: Element[] = [];
  // Remembers the answer by definition, since many placements can share one.
  const classed = new Map<string, boolean>();
  const holdsClassed = (def: Def, depth = 0): boolean => {
    if (depth > 12) return false;
    if (!classed.has(def.id)) {
      classed.set(def.id, [...def.insts.values()].some((inst) => !!inst.ifcClass || (!!model.def(inst.def) && holdsClassed(model.def(inst.def)!, depth + 1))));
    }
    return classed.get(def.id)!;
  };
  // Carries the matrix and the paint down from the groups above; a colour of the placement itself
  // goes before the inherited one. Hidden placements are left out with all that they hold.
  const take = (inst: Placement, key: string, above: Matrix, paint: string | undefined, depth: number) => {
    const def = model.def(inst.def);
    if (!def || inst.hidden) return;
    const m = mmul(above, inst.m);
    const color = inst.color ?? paint;
    // Only a group without faces of its own is opened. One that has some becomes a single element,
    // together with the groups inside it.
    if (!inst.ifcClass && !def.faces.size && def.insts.size && depth < 8 && holdsClassed(def)) {
      for (const [id, each] of def.insts) take(each, `${key}.${id}`, m, color, depth + 1);
      return;
    }
    // An IFC placement has an origin and axes but no scale, so a matrix that stretches or mirrors
    // is worked into the points instead.
    const keeps = rigid(m);
    const faces = shapeOf(model, def, keeps ? IDENT : m);
    if (!faces.length) return;
    const { closed, volume } = solidInfo(def);
    const box = localBox(model, def);
    // solidInfo is asked about the group's own definition, so one with groups inside isn't taken
    // as closed. A mirrored group goes out as surfaces and without a volume.
    const solid = closed && !def.insts.size && (keeps || det3(m) > 0);
    const own = [...def.faces.values()].map((face) => plainPaint(face.color));
    // Volume grows by the determinant and each size by the length of its column: a cube of 1 m
    // scaled by 0.9, 0.1 and 2.1 has 0.189 m³. The faces' own colour counts only when all of them
    // have the same one.
    found.push({
      key,
      name: inst.name ?? def.name,
      faces,
      closed: solid,
      at: keeps ? m : null,
      cls: IFC_CLASSES.find((each) => each === inst.ifcClass) ?? 'IfcBuildingElementProxy',
      status: inst.ifcStatus,
      color: own.length && own.every((each) => each && each === own[0]) ? own[0] : color,
      volume: solid && volume !== null ? Math.abs(volume * det3(m)) : null,
      sizes: box && ([0, 1, 2].map((k) => (box.max[k] - box.min[k]) * Math.hypot(m[k * 4], m[k * 4 + 1], m[k * 4 + 2])) as unknown as Vec3),
    });
  };
  const { root } = model;
  for (const [id, inst] of root.insts) take(inst, String(id), IDENT, undefined, 0);
  // what was drawn without a group is in the report too
  if (root.faces.size) {
    const { closed, volume } = solidInfo(root);
    const faces = [...root.faces.values()].map((face) => face.loops.map((loop) => loopPoints(root, loop)));
    found.push({ key: 'root', name: 'Model', faces, closed, at: IDENT, cls: 'IfcBuildingElementProxy', volume: closed ? volume : null, sizes: null });
  }
  return found;
}

/**
 * Height in the model, by which the level is chosen. Outer loops are enough, because holes lie
 * within them.
 */
const lowest = ({ faces, at }: Element): number => faces.reduce((least, loops) => loops[0].reduce((low, p) => Math.min(low, apply(at ?? IDENT, p)[2]), least), Infinity);

/**
 * STEP wants a point in every real number: 1 becomes 1. and 1e-7 becomes 1.E-7. Adding 0 turns -0
 * into 0.
 */
const real = (value: number): string => {
  const text = String(Number(value.toFixed(9)) + 0).toUpperCase();
  return text.includes('.') ? text : text.includes('E') ? text.replace('E', '.E') : `${text}.`;
};

export function exportIFCReport(model: Model, name: string, now = new Date()): string {
  const lines: string[] = [];
  // Returns the number of the line that it writes. Calls inside the text run first, so a line
  // refers only to lines above it.
  const add = (text: string) => `#${lines.push(`#${lines.length + 1}=${text};`)}`;
  // The report's name is part of the seed, so the same model under another name gets other
  // GlobalIds.
  const guid = (seed: string) => stepString(ifcGuid(`${name}|${seed}`));
  // Keyed by the rounded text, so faces that meet share the corner's line.
  const points = new Map<string, string>();
  const point = (p: Vec3) => {
    const text = `IFCCARTESIANPOINT((${p.map(real).join()}))`;
    if (!points.has(text)) points.set(text, add(text));
    return points.get(text)!;
  };
  const direction = (v: Vec3) => add(`IFCDIRECTION((${v.map(real).join()}))`);
  // Gives the z axis, then the x axis; y follows from the two, which is why only rigid matrices
  // may come here.
  const placement = (m: Matrix) => add(`IFCAXIS2PLACEMENT3D(${point([m[12], m[13], m[14]])},${direction([m[8], m[9], m[10]])},${direction([m[0], m[1], m[2]])})`);
  const base = placement(IDENT);
  const units = ['.LENGTHUNIT.,$,.METRE.', '.AREAUNIT.,$,.SQUARE_METRE.', '.VOLUMEUNIT.,$,.CUBIC_METRE.', '.PLANEANGLEUNIT.,$,.RADIAN.'].map((unit) => add(`IFCSIUNIT(*,${unit})`));
  const context = add(`IFCGEOMETRICREPRESENTATIONCONTEXT($,'Model',3,1.E-6,${base},$)`);
  const project = add(`IFCPROJECT(${guid('project')},$,${stepString(name)},$,$,$,$,(${context}),${add(`IFCUNITASSIGNMENT((${units.join()}))`)})`);
  const site = add(`IFCSITE(${guid('site')},$,'Site',$,$,${add(`IFCLOCALPLACEMENT($,${base})`)},$,$,.ELEMENT.,$,$,$,$,$)`);
  const building = add(`IFCBUILDING(${guid('building')},$,${stepString(name)},$,$,${add(`IFCLOCALPLACEMENT($,${base})`)},$,$,.ELEMENT.,$,$,$)`);
  // Elements need a level to stand on, so a model without any gets one at 0. The map below is
  // keyed by these very objects, and storeyAt has to return one of them.
  const storeys = model.storeys.length ? model.storeys : [{ name: 'Ground floor', elevation: 0 }];
  const levels = new Map(
    storeys.map((storey, i) => {
      const level = add(`IFCLOCALPLACEMENT($,${placement(translation([0, 0, storey.elevation]))})`);
      const id = add(`IFCBUILDINGSTOREY(${guid(i ? `storey ${i}` : 'storey')},$,${stepString(storey.name)},$,$,${level},$,$,.ELEMENT.,${real(storey.elevation)})`);
      return [storey, { id, level, held: [] as string[] }];
    }),
  );
  for (const [seed, whole, parts] of [['a', project, [site]], ['b', site, [building]], ['c', building, [...levels.values()].map(({ id }) => id)]] as const) add(`IFCRELAGGREGATES(${guid(seed)},$,$,$,${whole},(${parts.join()}))`);

  const styles = new Map<string, string>();
  const styleOf = (color: string) => {
    if (!styles.has(color)) {
      // Reads a colour as #rrggbb: 34 in hex is 52, and 52 / 255 is written as 0.203921569.
      const rgb = [1, 3, 5].map((at) => real(Number.parseInt(color.slice(at, at + 2), 16) / 255)).join();
      const shading = add(`IFCSURFACESTYLESHADING(${add(`IFCCOLOURRGB($,${rgb})`)},$)`);
      styles.set(color, add(`IFCSURFACESTYLE(${stepString(color)},.BOTH.,(${shading}))`));
    }
    return styles.get(color)!;
  };
  for (const element of elements(model)) {
    const storey = storeyAt(storeys, lowest(element));
    const { level, held } = levels.get(storey)!;
    const faces = element.faces.map((loops) => {
      const bounds = loops.map((loop, i) => add(`${i ? 'IFCFACEBOUND' : 'IFCFACEOUTERBOUND'}(${add(`IFCPOLYLOOP((${loop.map(point).join()}))`)},.T.)`));
      return add(`IFCFACE((${bounds.join()}))`);
    });
    // Only a closed shell may be a Brep; anything else goes out as an open surface.
    const item = element.closed
      ? add(`IFCFACETEDBREP(${add(`IFCCLOSEDSHELL((${faces.join()}))`)})`)
      : add(`IFCSHELLBASEDSURFACEMODEL((${add(`IFCOPENSHELL((${faces.join()}))`)}))`);
    if (element.color) add(`IFCSTYLEDITEM(${item},(${styleOf(element.color)}),$)`);
    const shape = add(`IFCSHAPEREPRESENTATION(${context},'Body','${element.closed ? 'Brep' : 'SurfaceModel'}',(${item}))`);
    // from the level up
    const at = add(`IFCLOCALPLACEMENT(${level},${placement(mmul(translation([0, 0, -storey.elevation]), element.at ?? IDENT))})`);
    const lengths = element.sizes ? lengthsOf(element.cls, element.sizes) : [];
    // Doors and windows end with height and width and three more values, other classes with one.
    // The order comes from lengthsOf, and without a box both lengths stay open.
    const tail = OPENINGS.has(element.cls) ? `${lengths.length ? lengths.map(([, value]) => real(value)).join() : '$,$'},$,$,$` : '$';
    const id = add(`${element.cls.toUpperCase()}(${guid(element.key)},$,${stepString(element.name)},$,$,${at},${add(`IFCPRODUCTDEFINITIONSHAPE($,$,(${shape}))`)},$,${tail})`);
    const quantities = [...lengths.map(([key, value]) => `IFCQUANTITYLENGTH('${key}',$,$,${real(value)},$)`), ...(element.volume !== null && !OPENINGS.has(element.cls) ? [`IFCQUANTITYVOLUME('NetVolume',$,$,${real(element.volume)},$)`] : [])].map(add);
    if (quantities.length && QUANTITIES[element.cls]) {
      add(`IFCRELDEFINESBYPROPERTIES(${guid(`${element.key} q`)},$,$,$,(${id}),${add(`IFCELEMENTQUANTITY(${guid(`${element.key} e`)},$,'${QUANTITIES[element.cls]}',$,$,(${quantities.join()}))`)})`);
    }
    if (element.status) {
      const status = add(`IFCPROPERTYENUMERATEDVALUE('Status',$,(IFCLABEL(${stepString(element.status)})),$)`);
      // The set is named after the class without its Ifc, as in Pset_WallCommon; furniture has a
      // name of its own.
      const set = add(`IFCPROPERTYSET(${guid(`${element.key} p`)},$,'Pset_${element.cls === 'IfcFurniture' ? 'FurnitureType' : element.cls.slice(3)}Common',$,(${status}))`);
      add(`IFCRELDEFINESBYPROPERTIES(${guid(`${element.key} r`)},$,$,$,(${id}),${set})`);
    }
    held.push(id);
  }
  // A level without elements gets no relation, because IFC allows no empty list there. The seed
  // counts all levels, so an empty one doesn't shift the GlobalIds of the others.
  [...levels.values()].forEach(({ id, held }, i) => held.length && add(`IFCRELCONTAINEDINSPATIALSTRUCTURE(${guid(i ? `contains ${i}` : 'contains')},$,$,$,(${held.join()}),${id})`));
  const stamp = now.toISOString().slice(0, 19);
  return [
    'ISO-10303-21;',
    'HEADER;',
    "FILE_DESCRIPTION(('ViewDefinition [ReferenceView_V1.2]'),'2;1');",
    `FILE_NAME(${stepString(`${name}.ifc`)},'${stamp}',(''),(''),'Wexlan','Wexlan','');`,
    "FILE_SCHEMA(('IFC4'));",
    'ENDSEC;',
    'DATA;',
    ...lines,
    'ENDSEC;',
    'END-ISO-10303-21;',
    '',
  ].join('\n');
}
