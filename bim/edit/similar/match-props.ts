/// Carrying chosen properties of one element over to others of its kind, as one undo step.

import { refuse } from '../../../base/refusal';
import { changeDerived } from '../../spaces/derived-ops';
import { changeDrawnFloor } from '../../floors/floor-ops';
import { topLevelChoices } from '../../model/levels';
import type { Level } from '../../model/levels';
import { changeBeam } from '../../structure/beams';
import { changeColumn } from '../../structure/column-ops';
import { changeOpenings } from '../../walls/openings/opening-ops';
import { changeWalls } from '../../walls/wall-ops';
import { op, type Operation, type OpResult } from '../../write/operation';
import { within } from '../transform/kinds';
import { similarFor, type Refused, type SimilarRecord } from './create-similar';

/**
 * The values are read once, when the source is made. A bound top is held in them as a count of
 * levels, up, and not as a level's guid, so that it can be applied from another storey.
 */
export interface MatchSource {
  kind: string;
  guid: string;
  values: Record<string, unknown>;
}

/// The fields of each kind, with the values that go with them.
const FIELDS: Record<string, Record<string, readonly string[]>> = {
  wall: { type: ['typeKey'], top: ['top'], line: ['justification'], base: ['baseOffset'] },
  door: { type: ['typeKey', 'family', 'values', 'detail'], size: ['width', 'height'] },
  window: { type: ['typeKey', 'family', 'values', 'detail'], size: ['width', 'height'], sill: ['sill'] },
  floor: { type: ['kind', 'typeKey', 'frame'], thickness: ['thickness'] },
  column: { section: ['shape', 'section', 'material', 'width', 'depth'], top: ['top'], base: ['baseOffset'] },
  beam: { section: ['shape', 'section', 'material', 'width', 'depth'], top: ['top'] },
};

/**
 * The field names keep the order of the table, and the tool ticks the first one of each kind at
 * the start.
 */
export const MATCH_FIELDS: Record<string, readonly string[]> = Object.fromEntries(Object.entries(FIELDS).map(([kind, fields]) => [kind, Object.keys(fields)]));

type Levels = readonly Level[];

/// How many levels above its own one an element's top is bound; 0 when it is bound to none.
export function topUp(levels: Levels, { storey, topLevel }: SimilarRecord): number {
  // A level that is not among the choices gives -1 + 1 = 0 and so counts as unbound; the first
  // choice gives 1.
  return topLevel ? topLevelChoices(levels, Number(storey)).findIndex(({ guid }) => guid === topLevel) + 1 : 0;
}

export function sourceFor(element: SimilarRecord, levels: Levels): MatchSource | Refused {
  // The reading serves only to refuse what cannot be read back; the values below come from the
  // element's raw fields. A refusal changes its prefix, so 'similar.err.library' becomes
  // 'match.err.library'.
  const reading = similarFor(element);
  if ('refuse' in reading) return { refuse: reading.refuse.replace(/^similar\./, 'match.') };
  const { kind, guid } = element as { kind: string; guid: string };
  const of = (...names: string[]) => Object.fromEntries(names.map((name) => [name, element[name]]));
  const top = { up: topUp(levels, element), topOffset: element.topOffset ?? 0 };
  const values = (): Record<string, unknown> => {
    switch (kind) {
      case 'wall':
        return { ...of('typeKey', 'height', 'justification'), ...top, baseOffset: element.baseOffset ?? 0 };
      case 'door':
      case 'window': {
        // Width and Height are taken out of the family values, which go over with the type.
        // Otherwise matching the type alone would carry the size along as well.
        const { Width: _, Height: __, ...family } = (element.values ?? {}) as Record<string, unknown>;
        return { ...of('typeKey', 'width', 'height', 'sill'), family: element.family || element.typeKey, values: family, detail: element.detail ?? null };
      }
      case 'floor':
        // On these records kind is 'floor', so the value that changes a floor's kind comes from
        // floorKind.
        return { kind: element.floorKind, typeKey: element.typeKey || '', frame: element.frame ?? null, thickness: element.thickness };
      default:
        // A column's height is read from h and a beam's from top, but both are stored as height,
        // the name that changeFor writes.
        return { ...of('shape', 'material', 'width', 'depth'), section: element.section || '', ...top, height: kind === 'column' ? element.h : element.top, ...(kind === 'column' && { baseOffset: element.baseOffset ?? 0 }) };
    }
  };
  return { kind, guid, values: values() };
}

/// What a target takes over. A top that is bound to a level is bound as many levels above the target's own one.
export function changeFor({ kind, values }: MatchSource, fields: readonly string[], storey: number | null, levels: Levels): Record<string, unknown> {
  // A field that the kind does not have adds no names, so it changes nothing.
  const names = fields.flatMap((field) => FIELDS[kind]?.[field] ?? []);
  const change = Object.fromEntries(names.filter((name) => name !== 'top').map((name) => [name, values[name]]));
  if (!names.includes('top')) return change;
  const up = Number(values.up);
  // up counts from 1, so up 1 takes choice 0. A target without a storey, or with too few levels
  // above it, finds none: up 2 with one choice left falls through to the height.
  const level = up > 0 && storey !== null ? topLevelChoices(levels, storey)[up - 1] : undefined;
  if (level) return { ...change, topLevel: level.guid, topOffset: values.topOffset };
  // The level and its offset are cleared together with setting the height, so that no earlier
  // binding stays beside it.
  return { ...change, topLevel: '', topOffset: 0, height: values.height };
}

export interface MatchTarget {
  kind: string;
  guid: string;
  storey: number | null;
  drawn?: boolean; // a floor with an outline of its own
  library?: unknown; // it is an item, whose shape no type gives
}

const WRITERS: Record<string, (guids: string[], change: Record<string, unknown>, drawn: boolean) => Operation<OpResult>[]> = {
  wall: (guids, change) => [changeWalls(guids, change)],
  door: (guids, change) => [changeOpenings(guids, change)],
  window: (guids, change) => [changeOpenings(guids, change)],
  // Drawn floors are changed one at a time by an operation of their own, the others together in
  // one call.
  floor: (guids, change, drawn) => (drawn ? guids.map((guid) => changeDrawnFloor(guid, change)) : [changeDerived(guids, change)]),
  column: (guids, change) => guids.map((guid) => changeColumn(guid, change)),
  beam: (guids, change) => guids.map((guid) => changeBeam(guid, change)),
};

/**
 * Targets that would get the same change are grouped, so ten walls on one storey need one wall
 * operation, while a bound top on two storeys makes two groups.
 */
export function matchOp(source: MatchSource, fields: readonly string[], targets: readonly MatchTarget[], levels: Levels) {
  const groups = new Map<string, { guids: string[]; change: Record<string, unknown>; drawn: boolean }>();
  for (const { guid, kind, storey, library, drawn = false } of targets) {
    // The source may be among the targets; it is passed over, as are other kinds.
    if (kind !== source.kind || guid === source.guid) continue;
    // Library items are turned down only when the type is among the fields.
    if (library && fields.includes('type')) refuse('match.err.library');
    const change = changeFor(source, fields, storey, levels);
    // The drawn mark is part of the key, because drawn and other floors need different writers
    // even for an equal change.
    const key = `${drawn} ${JSON.stringify(change)}`;
    const group = groups.get(key) ?? { guids: [], change, drawn };
    groups.set(key, group);
    group.guids.push(guid);
  }
  const operations = [...groups.values()].flatMap(({ guids, change, drawn }) => WRITERS[source.kind](guids, change, drawn));
  return op((w) => {
    // No operation means that no target of the source's kind was left after the loop.
    if (!operations.length) refuse('match.err.fields');
    // All groups run within the same writer, so they belong to one operation. Its id is the first
    // one changed, or null if none is reported.
    const ids = operations.flatMap((operation) => within(w, operation).ids ?? []);
    return { id: ids[0] ?? null, ids };
  });
}
