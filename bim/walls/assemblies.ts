/// Assemblies: the project's own layer recipes. A wall type keeps its recipe as text in its property set. A
/// stored one that can't be read is never written over; until it is mended, nothing can be edited or placed.

import { worded } from '../model/project/material';
import { normalizeLayer } from '../model/project/layers';
import type { ModelWriter } from '../write/writer';
import { typeThickness } from './location-line';
import type { WallLayer, WallType } from './wall';

export interface AssemblyKind {
  kind: string; // "wall"
  className: string; // of the IFC types that carry the recipes
  pset: string;
}

export const WALL_TYPE_PSET = 'Orvane_WallType';
/// Kinds of elements that are made of layers. Other features add theirs.
export const ASSEMBLY_KINDS: AssemblyKind[] = [{ kind: 'wall', className: 'IFCWALLTYPE', pset: WALL_TYPE_PSET }];

/// What layers are for, with the priority at which they run through where walls meet: 1 first.
const PRIORITIES: Record<string, number> = { structure: 1, substrate: 2, insulation: 3, cavity: 3, membrane: 4, finish: 5 };
export const LAYER_FUNCTIONS: readonly string[] = Object.keys(PRIORITIES);

export const layerPriority = ({ priority, function: use, kind }: WallLayer): number =>
  priority ?? PRIORITIES[kind === 'cavity' ? 'cavity' : (use ?? 'finish')] ?? PRIORITIES.finish;

export interface AssemblyRecord {
  id: number; // the IFC type
  key: string;
  assembly: WallType | null;
  issue?: string; // "corrupt" when it can't be used
}

export function readAssemblyRecords(w: ModelWriter, { className, pset }: AssemblyKind): AssemblyRecord[] {
  return w.index.ofType(className).flatMap((id): AssemblyRecord[] => {
    const recipe = w.readPset(id, pset)?.Recipe;
    if (recipe === undefined || recipe === null || recipe === '') return [];
    const key = String(w.readPset(id, pset)?.Key ?? '');
    const assembly = parseRecipe(String(recipe));
    return [assembly && (!key || assembly.key === key) ? { id, key: assembly.key, assembly } : { id, key, assembly: null, issue: 'corrupt' }];
  });
}

export const readAssemblies = (w: ModelWriter, kind: AssemblyKind = ASSEMBLY_KINDS[0]): WallType[] =>
  readAssemblyRecords(w, kind).flatMap(({ assembly }) => assembly ?? []);

/// A stored recipe, or null when it can't be used.
export function parseRecipe(text: string): WallType | null {
  try {
    return cleanAssembly(JSON.parse(text));
  } catch {
    return null;
  }
}

/// Fails, with the text that is shown for it, while a stored assembly is damaged.
export function assertAssembliesEditable(w: ModelWriter): void {
  for (const kind of ASSEMBLY_KINDS) {
    const records = readAssemblyRecords(w, kind);
    const issue = records.find((record) => record.issue)?.issue;
    const doubled = new Set(records.map(({ key }) => key)).size < records.length;
    if (issue || doubled) worded('record.err.assembly', { issue: issue ?? 'corrupt' });
  }
}

/// A valid recipe, or a refusal whose message says what is wrong.
export function validateAssembly(input: unknown): WallType {
  const assembly = cleanAssembly(input);
  if (!assembly) return worded('assembly.err.input');
  if (!assembly.name) worded('assembly.err.name');
  if (!(typeThickness(assembly) > 0)) worded('assembly.err.thickness');
  if (assembly.layers.some(({ t }) => t > 2000)) worded('assembly.err.layer');
  return assembly;
}

function cleanAssembly(input: unknown): WallType | null {
  if (typeof input !== 'object' || input === null) return null;
  const raw = input as Partial<Record<keyof WallType, unknown>>;
  if (typeof raw.key !== 'string' || !raw.key.trim() || !Array.isArray(raw.layers) || !raw.layers.length) return null;
  if ((raw.version ?? 1) !== 1) return null; // a later version's recipe is not ours to change
  if (!raw.layers.every((layer) => typeof layer === 'object' && layer !== null)) return null;
  return {
    key: raw.key.trim(),
    name: typeof raw.name === 'string' ? raw.name.trim().slice(0, 200) : '',
    exterior: raw.exterior === true,
    layers: raw.layers.map((layer: object) => normalizeLayer(layer) as WallLayer),
    custom: true,
    ...(raw.lod !== undefined && raw.lod !== null && { lod: raw.lod }),
    ...(raw.mayVary === false && { mayVary: false }),
    version: 1,
  };
}
