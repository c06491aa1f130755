/// Numbering in an open model: reading what marks are made from, and writing marks and saved rules.

import { refuse } from '../../../base/refusal';
import type { Point } from '../../../base/plane';
import type { ModelEntry } from '../../core/state';
import { readGrids, toPlan } from '../../model/grids';
import { readLevels, type Level } from '../../model/levels';
import { apply } from '../../ifc/geometry/math';
import { boundsMapOf } from '../../model/bounds';
import { listOf } from '../../model/imported/classes';
import { importedRooms, meshToPlan } from '../../quantities/imported-rooms';
import { indexOf } from '../../inspect/index/entry-index';
import { op } from '../../write/operation';
import { ModelWriter } from '../../write/writer';
import { cleanRules, gridLabel, nearestRooms, type FoundElement, type NumberRule, type PatternPiece, type SavedRule } from './number-rules';

/**
 * Saved rules are found again by this name, so changing it would leave those already in a model
 * unread.
 */
const RULES_PSET = 'Orvane_NumberRules';
const RULES_FORMAT = 'orvane-numberrules-1';

/**
 * Asks whether the schema gives the element's class a Tag at all, not whether one is filled in. An
 * id without a type looks up the empty name and counts as having none.
 */
export const hasTag = (w: ModelWriter, id: number): boolean => w.fileSchema().entity(w.file.type(id) ?? '')?.index.Tag !== undefined;

export interface Collected {
  elements: FoundElement[];
  levels: Level[];
  taken: Set<string>; // marks of the class's elements that the rule leaves alone
}

/// The elements that a rule numbers. Rooms and grid lines are looked up only when the pattern names them.
export function collectElements(entry: ModelEntry, rule: NumberRule, pieces: readonly PatternPiece[], selected: ReadonlySet<string>): Collected {
  const { ifc, model, editor } = entry;
  const w = new ModelWriter(editor.W, ifc.api, ifc.mid);
  const levels = readLevels(w);
  const named = (...kinds: string[]) => pieces.some(({ kind }) => kinds.includes(kind));
  // The set keeps a property that serves both the pattern and the order from being read twice.
  // With no property at all, the index is not asked for.
  const fields = new Set([...pieces.flatMap((piece) => (piece.kind === 'prop' ? [piece.field] : [])), ...(rule.orderProp ? [rule.orderProp] : [])]);
  const index = fields.size ? indexOf(entry, { spaces: true }) : null;

  const taken = new Set<string>();
  // Elements without a GlobalId or a place for a mark drop out before the scope is looked at, so
  // they neither get a number nor reserve one.
  const all = listOf(ifc.api, ifc.mid, model, rule.cls).flatMap((id) => {
    const text = (attribute: string) => w.read.str(w.read.a(id, attribute)) ?? '';
    const [guid, mark] = [text('GlobalId'), text('Tag')];
    if (!guid || !hasTag(w, id)) return [];
    const level = levels.find((each) => each.id === w.storeyOfId(id));
    const wanted = rule.scope === 'model' || (rule.scope === 'level' ? level?.guid === rule.level : selected.has(guid));
    // A filled mark outside the scope is reserved: numbering level 1 while a door on level 2 is
    // D-004 puts D-004 into taken, and planMarks then sees the clash.
    if (!wanted && mark) taken.add(mark);
    return wanted ? [{ id, guid, mark, level, type: text('ObjectType') }] : [];
  });

  const boxes = boundsMapOf(model.batches, all.map(({ id }) => model.keyBase + id));
  const grids = named('grid') ? readGrids(w) : [];
  // The plan matrix, rooms and axes are worked out once per storey and shared by its elements. Key
  // 0 stands for elements on no storey, which get neither rooms nor axes. placeOn reads grids, so
  // that must be set before this line runs.
  const places = new Map([...new Set(all.map(({ level }) => level?.id ?? 0))].map((id) => [id, placeOn(id)]));
  function placeOn(storey: number) {
    const M = meshToPlan(ifc.api, ifc.mid, storey);
    const rooms = named('room', 'roomTo') && storey ? importedRooms({ model, api: ifc.api, mid: ifc.mid, M, storey }) : [];
    // other programs fill the two lists of a grid as they like; there the tags tell numbers from letters
    const axes = storey ? toPlan(w, storey, grids).flatMap((grid) => (grid.own ? grid.axes : grid.axes.map(({ a, b, tag }) => ({ a, b, tag })))) : [];
    return { M, rooms, axes };
  }
  const elements = all.map(({ id, guid, mark, level, type }): FoundElement => {
    const { M, rooms, axes } = places.get(level?.id ?? 0)!;
    const box = boxes.get(model.keyBase + id);
    // The middle of the bounding box stands for the element: x from 2 to 4 gives 3 before the
    // matrix is applied. An element without a box is put at 0, 0, which also decides its order and
    // its nearest rooms.
    const [x, y] = box ? apply(M, (box.min[0] + box.max[0]) / 2, (box.min[1] + box.max[1]) / 2, (box.min[2] + box.max[2]) / 2) : [0, 0];
    const at: Point = [x, y];
    const [room, roomTo] = nearestRooms(at, rooms);
    const typeLine = w.typeOf(id);
    return {
      guid,
      levelId: level?.id ?? 0,
      levelName: level?.name ?? '',
      elevation: level?.elevation,
      x,
      y,
      room: room?.number ?? '',
      roomTo: roomTo?.number ?? '',
      typeName: (typeLine !== null && w.read.str(w.read.a(typeLine, 'Name'))) || type,
      grid: gridLabel(at, axes),
      props: Object.fromEntries([...fields].map((field) => [field, index?.value(field, id)])),
      mark,
    };
  });
  return { elements, levels, taken };
}

export interface MarkRow {
  guid: string;
  mark: string;
  old?: string;
  changed?: boolean;
}

/// Writes the marks that differ. Products without a place for one are passed over.
export const marksOp = (rows: readonly MarkRow[]) => {
  // A row without changed still counts, and a missing old mark is taken as empty. So a bare guid
  // with mark D-001 is written, while one with an empty mark is not.
  const wanted = rows.filter(({ guid, mark, old = '', changed }) => guid && changed !== false && mark !== old).map(({ guid, mark }) => ({ guid, mark }));
  return op((w) => {
    // Ids are looked up by guid when the operation runs, so rows planned earlier need not carry
    // them.
    const found = wanted.flatMap(({ guid, mark }) => {
      const id = w.productByGuid(guid);
      return id !== null && hasTag(w, id) ? [{ id, mark }] : [];
    });
    // The result below reads found[0], so an empty list has to end here.
    if (!found.length) refuse('nr.err.nothing');
    // An empty mark clears the attribute to null instead of storing an empty text.
    for (const { id, mark } of found) w.write({ ...w.touch(id), Tag: mark ? w.T('IFCIDENTIFIER', mark) : null });
    return { id: found[0].id, ids: found.map(({ id }) => id), made: new Map<string, number>() };
  });
};

export function readRules(w: ModelWriter): SavedRule[] {
  // The first project is the one that counts, here and in saveRulesOp, so both reach the same
  // property set.
  const [project] = w.index.ofType('IFCPROJECT');
  return project === undefined ? [] : cleanRules(w.readPset(project, RULES_PSET)?.Rules);
}

export const saveRulesOp = (rules: readonly SavedRule[]) => {
  // Cleaned before the operation, so that the rules written and the rules returned are the same
  // list.
  const clean = cleanRules(rules);
  return op((w) => {
    const [project] = w.index.ofType('IFCPROJECT');
    if (project === undefined) refuse('nr.err.noproject');
    const text = JSON.stringify({ format: 'orvane-numberrules', version: 1, rules: clean });
    w.upsertPset(project, RULES_PSET, [['Rules', 'IFCTEXT', text], ['Format', 'IFCLABEL', RULES_FORMAT]]);
    return { id: project, ids: [project], rules: clean };
  });
};
