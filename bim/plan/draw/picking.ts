/// What is picked, told apart by who owns it, and deleting it: as one change, in which everybody removes their own.

import { removeDerived } from '../../building/derived-ops';
import { IfcElements } from '../../model/elements';
import { ModelWriter } from '../../write/writer';
import { removeFromWalls } from '../../walls/openings/opening-ops';
import { together } from '../ops/together';
import type { Operation } from '../../write/operation';
import type { DrawExtension, DrawKit, PickedItem, PickedRecord } from './kit';

export interface PickedAll extends PickedRecord {
  others: number[]; // line ids of elements that no tool owns
}

/**
 * The lookup is filled from the model data first and the selection is walked after it, so the
 * lists come out in the order of the picked keys. The label names the element only when exactly
 * one is picked. Without a selection or without data the lists stay empty, but the count still
 * tells how many keys there are.
 */
export function pickedRecord(kit: DrawKit, extensions: readonly DrawExtension[], nameOf: (key: number) => string): PickedAll {
  const keys = kit.selectedKeys();
  const record: PickedAll = { walls: [], openings: [], derived: [], ext: [], others: [], count: keys.length, label: keys.length === 1 ? nameOf(keys[0]) : '' };
  const { data } = kit.S;
  if (!keys.length || !data) return record;
  // Keyed by line id, while the selection holds keys that are kit.kb higher: with kb 1000, key
  // 1042 is looked up as 42.
  const ids = new Map<number, () => void>();
  for (const { id, guid } of data.walls) ids.set(id, () => record.walls.push(guid));
  for (const { id, guid } of data.openings) ids.set(id, () => record.openings.push(guid));
  const { spaces, floors, ceilings, roofs } = data.derived;
  for (const [kind, list] of Object.entries({ room: spaces, floor: floors, ceiling: ceilings, roof: roofs })) {
    // The parts lead to the guid of their whole, so a roof picked by three of its parts is still
    // recorded once.
    for (const { id, guid, parts } of list) for (const each of [id, ...parts]) ids.set(each, () => record.derived.some((one) => one.guid === guid) || record.derived.push({ kind, guid }));
  }
  const owners = extensions.filter((each) => each.pick);
  for (const key of keys) {
    const own = ids.get(key - kit.kb);
    if (own) {
      own();
      continue;
    }
    let it: PickedItem | null | undefined;
    // The search stops at the first extension that answers, and its answer stays in "it" for the
    // record.
    const x = owners.find((each) => (it = each.pick!(key)));
    if (x && it) record.ext.push({ x, it });
    else record.others.push(key - kit.kb);
  }
  return record;
}

/// Deletes the elements of a picked record. A room can't go: it is what its walls leave open.
export function deletePicked(kit: DrawKit, picked: PickedAll): boolean {
  const { commit, status, select, selectedKeys, t } = kit;
  if (picked.derived.some(({ kind }) => kind === 'room')) {
    status(t('model.room.nodelete'), true);
    return false;
  }
  const before = selectedKeys();
  // The selection is emptied before the elements go, and put back below when the commit doesn't
  // succeed.
  select([]);
  const operations: Operation[] = [];
  if (picked.walls.length || picked.openings.length) operations.push(removeFromWalls({ walls: picked.walls, openings: picked.openings }));
  if (picked.derived.length) operations.push(removeDerived(picked.derived.map(({ guid }) => guid)));
  // Each extension is asked once with all its items together, so two picked items of one owner
  // give one operation.
  for (const x of new Set(picked.ext.map((each) => each.x))) {
    const remove = x.remove?.(picked.ext.filter((each) => each.x === x).map(({ it }) => it));
    if (remove) operations.push(remove);
  }
  if (picked.others.length) operations.push(removeOthers(picked.others));
  const done = commit(together(operations), { label: picked.label || t('model.elements', { n: picked.count }), verb: t('model.verb.deleted') });
  if (!done) select(before);
  return !!done;
}

const removeOthers =
  (ids: readonly number[]): Operation =>
  ({ W, api, mid }) => {
    const { removed, journal } = new IfcElements(new ModelWriter(W, api, mid!)).remove(ids);
    return { id: null, ids: removed, journal };
  };
