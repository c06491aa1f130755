/// Wall types in the model: starter types and the project's assemblies, and the IFC wall type that stands for
/// each, with its layer set.

import { refuse } from '../../base/refusal';
import { t } from '../../shell/texts/i18n';
import { writeMaterialLayers } from '../model/project/materials';
import type { Row } from '../write/line-writer';
import { refsOf } from '../write/lines';
import type { ModelWriter } from '../write/writer';
import { parseRecipe, readAssemblies, WALL_TYPE_PSET } from './assemblies';
import { typeThickness } from './location-line';
import { WALL_TYPES } from './starter-types';
import { fixedLayersThickness, MIN_CORE, variableLayer } from './taper';
import type { Side, WallType } from './wall';

export { locationOffset, placementReference, typeThickness } from './location-line';
export { WALL_TYPES } from './starter-types';

/// The type of a key, or null. Assemblies are found in the writer's model.
export function wallType(key: string, w?: ModelWriter | null): WallType | null {
  const own = w ? readAssemblies(w).find((type) => type.key === key) : undefined;
  return own ?? WALL_TYPES.find((type) => type.key === key) ?? sizedType(key);
}

const THIN_MASONRY = 50; // mm; what is thinner is a board
const BOARD = { materialId: 'material-gypsum-board', mat: 'gypsum-board' };

/// A starter type in another thickness: "generic-100@25" is 25 mm thick. Its thickest layer takes up the difference.
function sizedType(key: string): WallType | null {
  const [, base, size] = /^([\w-]+)@(\d+(?:\.\d+)?)$/.exec(key) ?? [];
  const type = WALL_TYPES.find((each) => each.key === base);
  const at = type ? variableLayer(type.layers) : null;
  if (!type || at === null) return null;
  const left = Number(size) - fixedLayersThickness(type.layers);
  if (left < MIN_CORE) return null;
  return { ...type, key, custom: true, name: t('walls.type.sized', { name: t(`walls.type.${base}`).replace(/[\s,]+\d+ mm.*$/, ''), mm: Number(size) }), layers: type.layers.with(at, { ...type.layers[at], t: left, ...(base.startsWith('generic-') && left < THIN_MASONRY && BOARD) }) };
}

/// The key of a starter type in a thickness, or null where its other layers need more.
export function typeAt(base: string, mm: number): string | null {
  const key = `${base}@${Math.round(mm * 10) / 10}`;
  return sizedType(key) ? key : null;
}

/// The types offered for drawing: the project's own may stand in for starters.
export function wallTypes(w: ModelWriter): WallType[] {
  const own = readAssemblies(w);
  return [...WALL_TYPES.filter(({ key }) => !own.some((type) => type.key === key)), ...own];
}

export function typeName({ key, name, custom }: WallType): string {
  const text = `walls.type.${key}`;
  const known = custom ? text : t(text);
  return known === text ? name || key : known;
}

/// What walls need to know of their IFC type.
export interface TypeLine {
  id: number;
  key: string; // empty for other programs' types
  name: string;
  thickness: number; // mm; 0 when the type does not say
  recipe: string;
  set: number | null; // its layer set
}

export function readTypeLine(w: ModelWriter, id: number): TypeLine {
  const values = w.readPset(id, WALL_TYPE_PSET) ?? {};
  const definition = w.materialRel(id)?.def ?? null;
  return {
    id,
    key: String(values.Key ?? ''),
    name: w.read.str(w.read.a(id, 'Name')) ?? '',
    thickness: Number(values.Thickness ?? 0) * w.unitMm,
    recipe: String(values.Recipe ?? ''),
    set: definition !== null && w.file.type(definition) === 'IFCMATERIALLAYERSET' ? definition : null,
  };
}

export const assemblyOf = ({ recipe }: TypeLine): WallType | undefined => (recipe && parseRecipe(recipe)) || undefined;

function findTypeLine(w: ModelWriter, key: string): TypeLine | null {
  for (const id of w.index.ofType('IFCWALLTYPE')) if (w.readPset(id, WALL_TYPE_PSET)?.Key === key) return readTypeLine(w, id);
  return null;
}

/// The IFC wall type of a key, found or made.
export function wallTypeLine(w: ModelWriter, key: string): { id: number; set: number; type: WallType } {
  const type = wallType(key, w) ?? refuse('model.err.walltype');
  const found = findTypeLine(w, key);
  const id = found?.id ?? makeTypeLine(w, type);
  return { id, set: found?.set ?? giveLayers(w, id, type), type };
}

function makeTypeLine(w: ModelWriter, type: WallType, guid?: string): number {
  const name = w.L(typeName(type));
  const set = w.pset(WALL_TYPE_PSET, typeRows(w, type));
  const id = w.makeNamed('IFCWALLTYPE', {
    GlobalId: w.gid(guid),
    OwnerHistory: w.ownerHistory(),
    Name: name,
    HasPropertySets: [w.H(set)],
    ElementType: name,
    PredefinedType: w.E('STANDARD'),
  });
  w.noteGuid(w.guidOf(id) ?? '', id);
  return id;
}

function typeRows(w: ModelWriter, type: WallType): Row[] {
  const { custom, ...recipe } = type;
  return [
    ['Key', 'IFCIDENTIFIER', type.key],
    ['Thickness', 'IFCPOSITIVELENGTHMEASURE', w.round(w.u(typeThickness(type)))],
    ['Recipe', 'IFCTEXT', custom ? JSON.stringify(recipe) : null],
  ];
}

function giveLayers(w: ModelWriter, id: number, type: WallType): number {
  const set = w.makeNamed('IFCMATERIALLAYERSET', {
    MaterialLayers: writeMaterialLayers(w, type.layers).map((layer) => w.H(layer)),
    LayerSetName: w.L(typeName(type)),
    ...(w.v4 && { Description: w.X('') }),
  });
  w.associateMaterial(id, set);
  return set;
}

/// Writes a recipe as the wall type of its key. The type and its layer set stay the same lines, so that walls
/// and their usages keep them.
export function writeAssembly(w: ModelWriter, recipe: WallType, guid?: string): { id: number } {
  const type = { ...recipe, custom: true };
  const found = findTypeLine(w, type.key);
  if (!found) {
    const id = makeTypeLine(w, type, guid);
    giveLayers(w, id, type);
    return { id };
  }
  w.upsertPset(found.id, WALL_TYPE_PSET, typeRows(w, type));
  const line = w.touch(found.id);
  w.write({ ...line, Name: w.L(typeName(type)), ElementType: w.L(typeName(type)) });
  if (found.set === null) giveLayers(w, found.id, type);
  else {
    const set = w.touch(found.set);
    const old = refsOf(set.MaterialLayers);
    const layers = writeMaterialLayers(w, type.layers).map((layer) => w.H(layer));
    w.write({ ...set, MaterialLayers: layers, LayerSetName: w.L(typeName(type)) });
    for (const layer of old) if (!w.index.someUser(layer, () => true)) w.remove(layer);
  }
  return { id: found.id };
}

/// The usage of a layer set in a wall: its layers run from the exterior face inwards, centred on the axis.
export function layerUsage(w: ModelWriter, set: number, thickness: number, extSide: Side): number {
  const outwards = extSide === 'right' ? -1 : 1;
  return w.makeNamed('IFCMATERIALLAYERSETUSAGE', {
    ForLayerSet: w.H(set),
    LayerSetDirection: w.E('AXIS2'),
    DirectionSense: w.E(outwards > 0 ? 'NEGATIVE' : 'POSITIVE'),
    OffsetFromReferenceLine: w.round(w.u((outwards * thickness) / 2)),
  });
}

/// Gives a wall a layer set. Other elements may share its relation or its old usage: they keep both.
export function setUsage(w: ModelWriter, wall: number, set: number, thickness: number, extSide: Side): void {
  const old = w.materialRel(wall);
  const usage = layerUsage(w, set, thickness, extSide);
  if (!old || refsOf(w.api.GetLine(w.mid, old.rel)?.RelatedObjects).length > 1) w.associateMaterial(wall, usage);
  else w.write({ ...w.touch(old.rel), RelatingMaterial: w.H(usage) });
  if (!old || !/USAGE$/.test(w.file.type(old.def) ?? '') || w.index.someUser(old.def, () => true)) return;
  w.remove(old.def);
}
