/// Layered types of floors, roofs and ceilings: assemblies like those of walls, with their layers from the top
/// down. The starter types are written into a model when an element first uses them.

import { refuse } from '../../base/refusal';
import { t } from '../../shell/texts/i18n';
import { writeMaterialLayers } from '../model/project/materials';
import { ASSEMBLY_KINDS, readAssemblyRecords, validateAssembly, type AssemblyKind } from '../walls/assemblies';
import { typeThickness } from '../walls/location-line';
import type { WallLayer, WallType } from '../walls/wall';
import type { ModelWriter } from '../write/writer';
import { predefinedType } from '../write/elements';

export const ELEMENT_KINDS = ['floor', 'roof', 'ceiling'] as const;
export type ElementKind = (typeof ELEMENT_KINDS)[number];

export interface ElementType extends WallType {
  starter?: true; // not in the model yet
}

export interface TypeLine {
  id: number;
  set: number | null; // its material layer set
  type: ElementType;
}

/// Files of IFC2X3 have no class for types of roofs; theirs are types of slabs.
const STORED: (AssemblyKind & { kind: ElementKind; predefined: string })[] = [
  { kind: 'floor', className: 'IFCSLABTYPE', pset: 'Orvane_FloorType', predefined: 'FLOOR' },
  { kind: 'roof', className: 'IFCROOFTYPE', pset: 'Orvane_RoofType', predefined: 'FREEFORM' },
  { kind: 'roof', className: 'IFCSLABTYPE', pset: 'Orvane_RoofType', predefined: 'ROOF' },
  { kind: 'ceiling', className: 'IFCCOVERINGTYPE', pset: 'Orvane_CeilingType', predefined: 'CEILING' },
];
ASSEMBLY_KINDS.push(...STORED);

type Row = [material: string, t: number, use?: string];
const made = (key: string, ...rows: Row[]) => ({
  key,
  layers: rows.map(([material, thick, use = 'finish']): WallLayer =>
    material === 'air'
      ? { kind: 'cavity', t: thick, function: 'cavity', core: false, ventilation: 'ventilated' }
      : { kind: 'material', materialId: `material-${material}`, mat: material, t: thick, function: use, core: use === 'structure' },
  ),
});

export const ELEMENT_STARTERS: Record<ElementKind, readonly { key: string; layers: readonly WallLayer[]; lod?: unknown }[]> = {
  floor: [
    made('floor-concrete', ['concrete', 200, 'structure']),
    made('floor-screed', ['hardwood-floor', 14], ['screed', 60, 'substrate'], ['mineral-wool', 30, 'insulation'], ['concrete', 200, 'structure']),
    made('floor-ground', ['tiles', 10], ['screed', 65, 'substrate'], ['rigid-insulation', 120, 'insulation'], ['waterproofing', 5, 'membrane'], ['concrete', 150, 'structure']),
    made('floor-timber', ['wood-panel', 22], ['timber', 240, 'structure'], ['gypsum-board', 12.5]),
  ],
  roof: [
    made('roof-tiled', ['clay-tiles', 25], ['air', 60], ['timber', 200, 'structure'], ['vapour-barrier', 0, 'membrane'], ['gypsum-board', 12.5]),
    made('roof-metal', ['zinc-sheet', 1], ['wood-panel', 24, 'substrate'], ['air', 40], ['timber', 200, 'structure'], ['gypsum-board', 12.5]),
    made('roof-flat', ['waterproofing', 5], ['rigid-insulation', 160, 'insulation'], ['vapour-barrier', 0, 'membrane'], ['concrete', 200, 'structure']),
  ],
  ceiling: [made('ceiling-board', ['gypsum-board', 12.5]), made('ceiling-fire', ['gypsum-board', 12.5], ['gypsum-board', 12.5]), made('ceiling-panels', ['wood-panel', 18])],
};

export const kindOfKey = (key: string): string => key.split('-')[0];
export const typeTotal = typeThickness;

export function starterRecipe(kind: ElementKind, key: string): ElementType | null {
  const found = ELEMENT_STARTERS[kind].find((starter) => starter.key === key);
  if (!found) return null;
  const { custom: _, ...type } = validateAssembly({ ...found, version: 1, name: t(`eltype.${key}`), exterior: false });
  return { ...type, starter: true };
}

/// The model's own types of a kind. Damaged ones are left out.
function ownTypes(w: ModelWriter, kind: ElementKind): TypeLine[] {
  return STORED.filter((stored) => stored.kind === kind)
    .flatMap((stored) => readAssemblyRecords(w, stored))
    .flatMap(({ id, assembly }) => (assembly ? [{ id, set: w.materialRel(id)?.def ?? null, type: assembly }] : []));
}

/// The types to choose from: the model's own, then the starters that it has not taken over.
export function elementTypes(w: ModelWriter, kind: ElementKind): ElementType[] {
  const own = ownTypes(w, kind).map(({ type }) => type);
  const keys = new Set(own.map(({ key }) => key));
  return [...own, ...ELEMENT_STARTERS[kind].flatMap(({ key }) => (keys.has(key) ? [] : (starterRecipe(kind, key) ?? [])))];
}

export const elementType = (kind: ElementKind, key: string, w: ModelWriter): ElementType | null =>
  ownTypes(w, kind).find(({ type }) => type.key === key)?.type ?? starterRecipe(kind, key);

/// The type line of a key, written from its starter when the model has none.
export function ensureTypeLine(w: ModelWriter, kind: ElementKind, key: string): TypeLine {
  if (!ELEMENT_KINDS.includes(kind) || kindOfKey(key) !== kind) refuse('model.err.eltype');
  const own = ownTypes(w, kind).find(({ type }) => type.key === key);
  return own ?? writeType(w, kind, starterRecipe(kind, key) ?? refuse('model.err.eltype'));
}

/// Writes a type with its layer set, in place of the one of the same key.
export function writeType(w: ModelWriter, kind: ElementKind, input: ElementType): TypeLine {
  const type = validateAssembly(input);
  const stored = STORED.find((each) => each.kind === kind && w.file.schema.has(each.className)) ?? refuse('model.err.eltype');
  const known = ownTypes(w, kind).find(({ type: own }) => own.key === type.key);
  const names = { Name: w.L(type.name), ElementType: w.L(type.name) };
  const id =
    known?.id ??
    w.makeNamed(stored.className, { GlobalId: w.guid(), OwnerHistory: w.ownerHistory(), ...names, PredefinedType: predefinedType(w, stored.className, stored.predefined) });
  if (known) w.write({ ...w.touch(id), ...names });
  w.upsertPset(id, stored.pset, [
    ['Key', 'IFCIDENTIFIER', type.key],
    ['Thickness', 'IFCPOSITIVELENGTHMEASURE', w.round(w.u(typeTotal(type)))],
    ['Recipe', 'IFCTEXT', JSON.stringify(type)],
  ]);
  const layers = writeMaterialLayers(w, type.layers).map((layer) => w.H(layer));
  const set = w.makeNamed('IFCMATERIALLAYERSET', { MaterialLayers: layers, LayerSetName: w.L(type.name) });
  w.associateMaterial(id, set);
  return { id, set, type };
}

/// Takes an element out of every type but one, and tells whether it has that one.
export function leaveTypes(w: ModelWriter, id: number, keep: number | null): boolean {
  let kept = false;
  for (const relation of w.relationsOf(id, 'IFCRELDEFINESBYTYPE', 'RelatedObjects')) {
    if (w.read.r(relation, 'RelatingType') === keep) {
      kept = true;
      continue;
    }
    const others = w.read.refs(w.read.a(relation, 'RelatedObjects')).filter((each) => each !== id);
    if (others.length) w.write({ ...w.touch(relation), RelatedObjects: others.map((each) => w.H(each)) });
    else w.remove(relation);
  }
  return kept;
}

/// Gives an element a type with its layers. Other elements that share its material keep theirs.
export function assignType(w: ModelWriter, id: number, kind: ElementKind, key: string): ElementType {
  const line = ensureTypeLine(w, kind, key);
  if (!leaveTypes(w, id, line.id)) w.relateType(id, line.id);
  if (line.set !== null) w.associateMaterial(id, line.set);
  return line.type;
}

/// The thickness that a new element of a type takes, or the given one without a type.
export function thicknessOf(w: ModelWriter, kind: ElementKind, key: string | undefined, given: number | undefined): number | undefined {
  return key ? typeTotal(elementType(kind, key, w) ?? refuse('model.err.eltype')) : given;
}
