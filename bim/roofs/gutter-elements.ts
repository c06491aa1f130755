/// The gutters of roofs in the model. A roof keeps its settings; the gutters, their boards and the downpipes are
/// elements of their own in its storey, which follow the roof and go with it.

import { refuse } from '../../base/refusal';
import { t } from '../../shell/texts/i18n';
import { ensureTypeLine } from '../assemblies/element-types';
import { readLevels, type Level } from '../model/levels';
import { pinGuard } from '../model/pins';
import { planMap } from '../model/storey-frames';
import { loopReader } from '../walls/loops/storey-loops';
import { hanging } from '../walls/regen';
import { STYLES } from '../walls/openings/solids';
import { addElement } from '../write/elements';
import { op, type OpResult, type Operation } from '../write/operation';
import { fieldRows, identifier, inUse, ownersOf, ownSet, readFields, shapeKey, text } from '../write/own-sets';
import type { ModelWriter } from '../write/writer';
import { gutterParts, type GutterPart } from './gutter-solids';
import { cleanGutters, eaveList, GUTTER_DEFAULTS, hasGutter, movedEdges, type Gutters } from './gutters';
import { placedRoof, readRoofs, type PlacedRoof, type Roof } from './roofs';

const SETTINGS_PSET = 'Orvane_RoofGutters';
const SETTINGS = {
  gutters: text('Gutters'),
  edges: text('EdgeKeys'), // the names of the outline's edges when the settings were written
};
export const GUTTER_PSET = 'Orvane_Gutter';
const FIELDS = { roof: identifier('Roof'), slot: identifier('Slot'), key: identifier('ShapeKey') };

const CLASSES = {
  gutter: { v4: 'IFCPIPESEGMENT', v2: 'IFCFLOWSEGMENT', predefined: 'GUTTER', name: 'gutter.run' },
  pipe: { v4: 'IFCPIPESEGMENT', v2: 'IFCFLOWSEGMENT', predefined: 'RIGIDSEGMENT', name: 'gutter.downpipe' },
  board: { v4: 'IFCMEMBER', v2: 'IFCMEMBER', predefined: 'USERDEFINED', name: 'gutter.board' },
} as const;

export interface GutterElement {
  id: number;
  guid: string;
  roof: string; // GlobalId
  slot: string; // kind, edge and place
  key: string;
}

/// Boards are members, of which a framed house has thousands.
export const readGutterElements = (w: ModelWriter): GutterElement[] =>
  ownersOf(w, GUTTER_PSET).flatMap((id) => {
    const set = ownSet(w, id, GUTTER_PSET);
    return set ? [{ ...readFields(set, FIELDS), id, guid: w.guidOf(id) ?? '' }] : [];
  });

/// A roof's gutters with their edges where these are now, or null. One that nobody gave any has those of its type.
export function guttersOf(w: ModelWriter, { id }: Pick<Roof, 'id'>, now?: readonly string[]): Gutters | null {
  const type = inUse(w, SETTINGS_PSET) ? w.typeOf(id) : null;
  const set = inUse(w, SETTINGS_PSET) ? (ownSet(w, id, SETTINGS_PSET) ?? (type === null ? null : ownSet(w, type, SETTINGS_PSET))) : null;
  const { gutters, edges } = set ? readFields(set, SETTINGS) : { gutters: '', edges: '' };
  const found = gutters ? cleanGutters(gutters) : null;
  return found && now && edges && edges !== now.join(';') ? movedEdges(found, edges.split(';'), now) : found;
}

function writeSettings(w: ModelWriter, roof: number, gutters: Gutters | null, edges: readonly string[]): void {
  w.upsertPset(roof, SETTINGS_PSET, fieldRows(w, SETTINGS, { gutters: JSON.stringify(gutters ?? { on: false }), edges: edges.join(';') }));
}

/// Brings the gutters of one roof into step, and gives how many elements were written or dropped.
function followGutters(w: ModelWriter, placed: PlacedRoof, gutters: Gutters | null, known: readonly GutterElement[], levels: readonly Level[]): number {
  const { roof, wallsLv } = placed;
  const storey = levels.find(({ id }) => id === roof.storey);
  if (!storey) return 0;
  const lowest = Math.min(...levels.map(({ elevation }) => elevation));
  const ground = Math.max(lowest, Math.min(0, wallsLv.elevation)) - wallsLv.elevation;
  const left = new Map(known.map((element) => [element.slot, element]));
  const map = planMap(w, wallsLv.id, storey.id);
  const rise = wallsLv.elevation - storey.elevation;
  let count = 0;
  for (const part of gutters ? gutterParts(placed, gutters, ground) : []) {
    const slot = `${part.kind}:${part.edge}:${part.place}`;
    const old = left.get(slot);
    left.delete(slot);
    const skins = part.skins.map(({ positions, indices }) => ({
      positions: positions.flatMap((_, i) => (i % 3 ? [] : [...map([positions[i], positions[i + 1]]), positions[i + 2] + rise])),
      indices,
    }));
    const key = shapeKey(skins, roof.guid);
    if (key === old?.key) continue;
    writePart(w, old?.id ?? newPart(w, part, storey.id), part, skins, { roof: roof.guid, slot, key });
    count++;
  }
  if (left.size) w.dropProduct([...left.values()].map(({ id }) => id));
  return count + left.size;
}

function newPart(w: ModelWriter, { kind }: GutterPart, storey: number): number {
  const { v4, v2, predefined, name } = CLASSES[kind];
  return addElement(w, { className: w.v4 ? v4 : v2, storey, name: t(name), objectType: t(name), predefined }).id;
}

function writePart(w: ModelWriter, id: number, { kind, length }: GutterPart, skins: GutterPart['skins'], fields: Pick<GutterElement, 'roof' | 'slot' | 'key'>): void {
  const { name, rgb, transparency } = STYLES[kind === 'board' ? 'frame' : 'metal'];
  const style = w.surfaceStyle(t(name), rgb, transparency);
  let type = '';
  const items = skins.flatMap((skin) => {
    const body = w.bodyItems({ type: 'mesh', ...skin });
    ({ type } = body);
    for (const item of body.items) w.styleItem(item, style);
    return body.items;
  });
  w.setShape(id, [w.rep('body', 'Body', type, items)]);
  w.upsertPset(id, GUTTER_PSET, fieldRows(w, FIELDS, fields));
  w.upsertQto(id, kind === 'board' ? 'Qto_MemberBaseQuantities' : 'Qto_PipeSegmentBaseQuantities', [['Length', 'length', length]]);
}

/// Changes a roof's gutters, or takes them away.
export const changeGutters = (roof: string, change: (now: Gutters | null, placed: PlacedRoof) => Partial<Gutters> | null): Operation<OpResult> =>
  op((w) => {
    const found = readRoofs(w).find(({ guid }) => guid === roof) ?? refuse('model.err.gone');
    pinGuard(w, found.id);
    const levels = readLevels(w);
    const placed = placedRoof(found, levels, loopReader(w, levels)) ?? refuse('comforts.err.dormerroof');
    const now = guttersOf(w, found, placed.keys);
    const wanted = change(now, placed);
    const next = wanted && cleanGutters({ ...GUTTER_DEFAULTS, ...now, ...wanted });
    writeSettings(w, found.id, next, placed.keys);
    followGutters(w, placed, next, readGutterElements(w).filter((element) => element.roof === roof), levels);
    return { id: found.id, ids: [found.id] };
  });

/// Keeps a roof's gutters with its type: roofs of the type that have none of their own get them.
export const saveGuttersWithType = (roof: string): Operation<OpResult> =>
  op((w) => {
    const found = readRoofs(w).find(({ guid }) => guid === roof) ?? refuse('model.err.gone');
    const gutters = guttersOf(w, found) ?? refuse('model.err.gone');
    const { dry: _, ...look } = gutters;
    const line = ensureTypeLine(w, 'roof', found.typeKey || refuse('gutter.notype'));
    writeSettings(w, line.id, { ...look, edges: 'all', outlets: [] }, []);
    syncGutters(w);
    return { id: found.id, ids: [found.id] };
  });

/// Takes gutters off the eaves that some picked elements belong to. A downpipe takes only its outlet away.
export const removeGutters = (guids: readonly string[]): Operation<OpResult> =>
  op((w) => {
    const gone = readGutterElements(w).filter(({ guid }) => guids.includes(guid));
    for (const roof of new Set(gone.map((element) => element.roof))) {
      const slots = gone.filter((element) => element.roof === roof).map(({ slot }) => slot.split(':'));
      const off = new Set(slots.flatMap(([kind, edge]) => (kind === 'pipe' ? [] : [Number(edge)])));
      const run = changeGutters(roof, (now, { plan }) => {
        if (!now) return null;
        const edges = eaveList(plan).map(({ edge }) => edge).filter((edge) => hasGutter(now, edge) && !off.has(edge));
        if (!edges.length) return null;
        // outlets that nobody set stand at the ends of their runs
        const outlets = now.outlets.length ? now.outlets : edges.map((edge) => ({ edge, t: 1 }));
        const dropped = new Set(slots.flatMap(([kind, edge, place]) => (kind === 'pipe' ? [outletAt(outlets, Number(edge), Number(place))] : [])));
        const kept = outlets.filter((outlet) => !dropped.has(outlet) && !off.has(outlet.edge));
        return { edges, ...(dropped.size || now.outlets.length ? { outlets: kept, ...(!kept.length && { dry: true as const }) } : {}) };
      });
      run({ W: w.W, api: w.api, mid: w.mid });
    }
    return { id: null, ids: [] };
  });

const outletAt = (outlets: Gutters['outlets'], edge: number, place: number) => outlets.filter((outlet) => outlet.edge === edge).sort((a, b) => a.t - b.t)[place];

/// Lets the gutters follow their roofs. Those whose roof is gone go; a roof without a shape at the moment keeps its own.
export function syncGutters(w: ModelWriter): number {
  const elements = readGutterElements(w);
  if (!elements.length && !inUse(w, SETTINGS_PSET)) return 0;
  const lost = elements.filter(({ roof }) => w.byGuid(roof) === null);
  if (lost.length) w.dropProduct(lost.map(({ id }) => id));
  const levels = readLevels(w);
  const loopsOf = loopReader(w, levels);
  return readRoofs(w).reduce((sum, roof) => {
    const own = elements.filter((element) => element.roof === roof.guid);
    if (!own.length && !guttersOf(w, roof)) return sum;
    const placed = placedRoof(roof, levels, loopsOf);
    if (!placed) return sum;
    const gutters = guttersOf(w, roof, placed.keys);
    if (gutters) writeSettings(w, roof.id, gutters, placed.keys);
    return sum + followGutters(w, placed, gutters, own, levels);
  }, lost.length);
}

hanging.push(syncGutters);
