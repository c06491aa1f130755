/// What is picked, told apart by who owns it, and deleting it: as one change, in which everybody removes their own.

import type { Wall } from '../../walls/wall';
import type { ModelSnapshot } from './snapshot';
import { removeElements } from './remove-elements';
import { removeOthers } from './remove-others';
import { pinGuard } from '../../model/pins';
import { together } from '../../write/together';
import { op, type Operation } from '../../write/operation';
import type { DrawExtension, DrawKit, PickedItem } from '../../plan/draw/kit';
import type { PickedRecord } from './kit';

interface Own {
  kind: string; // "wall", "opening", "room", "floor", "ceiling" or "roof"
  guid: string;
}

const known = new WeakMap<ModelSnapshot, { walls: readonly Wall[]; own: ReadonlyMap<number, Own> }>();

/// The plan's own elements by line id, for picking. They are gathered once for each state of the model.
export function pickSnapshot(data: ModelSnapshot): ReadonlyMap<number, Own> {
  const { walls } = data;
  const kept = known.get(data);
  if (kept?.walls === walls) return kept.own; // more of them may come while a large model is read
  const own = new Map<number, Own>();
  for (const { id, guid } of walls) own.set(id, { kind: 'wall', guid });
  for (const { id, guid } of data.openings) own.set(id, { kind: 'opening', guid });
  const { spaces, floors, ceilings, roofs } = data.derived;
  for (const [kind, list] of Object.entries({ room: spaces, floor: floors, ceiling: ceilings, roof: roofs })) {
    for (const { id, guid, parts } of list) for (const each of [id, ...parts]) own.set(each, { kind, guid });
  }
  known.set(data, { walls, own });
  return own;
}

export function pickedRecord(kit: DrawKit, extensions: readonly DrawExtension[], nameOf: (key: number) => string, keys: readonly number[] = kit.selectedKeys()): PickedRecord {
  const record: PickedRecord = { walls: [], openings: [], derived: [], ext: [], others: [], count: keys.length, label: keys.length === 1 ? nameOf(keys[0]) : '' };
  const { data } = kit.S;
  if (!keys.length || !data) return record;
  const own = pickSnapshot(data);
  const owners = extensions.filter((each) => each.pick);
  for (const key of keys) {
    const found = own.get(key - kit.kb);
    if (found) {
      const { kind, guid } = found;
      if (kind === 'wall') record.walls.push(guid);
      else if (kind === 'opening') record.openings.push(guid);
      else if (!record.derived.some((one) => one.guid === guid)) record.derived.push(found);
      continue;
    }
    let it: PickedItem | null | undefined;
    const x = owners.find((each) => (it = each.pick!(key)));
    if (x && it) record.ext.push({ x, it });
    else record.others.push(key - kit.kb);
  }
  return record;
}

/// A room can't be deleted: it is what its walls leave open.
export function holdsRoom(kit: DrawKit, { derived, others }: PickedRecord): boolean {
  const { file } = kit.writer();
  return derived.some(({ kind }) => kind === 'room') || others.some((id) => file.type(id) === 'IFCSPACE');
}

/// One that is pinned keeps all of them.
export function removal({ walls, openings, derived, ext, others }: PickedRecord, ids: readonly number[]): Operation {
  const operations: Operation[] = [refusePinned(ids)];
  if (walls.length || openings.length || derived.length) operations.push(removeElements({ walls, openings, derived: derived.map(({ guid }) => guid) }));
  for (const x of new Set(ext.map((each) => each.x))) {
    const remove = x.remove?.(ext.filter((each) => each.x === x).map(({ it }) => it));
    if (remove) operations.push(remove);
  }
  if (others.length) operations.push(removeOthers(others));
  return together(operations);
}

/// Deletes the elements of a picked record. Where somebody wants it asked first, it is done after the answer.
export function deletePicked(kit: DrawKit, picked: PickedRecord, asked = false): boolean {
  const { commit, status, select, selectedKeys, t } = kit;
  if (holdsRoom(kit, picked)) {
    status(t('model.room.nodelete'), true);
    return false;
  }
  const question = asked ? null : kit.ask('deleteGuard', picked.walls);
  if (question) {
    void (kit.ask('askFirst', question) as Promise<boolean>).then((yes) => (yes ? deletePicked(kit, picked, true) : status(t('model.delguard.kept'))));
    return false;
  }
  const before = selectedKeys();
  select([]);
  const done = commit(removal(picked, before.map((key) => key - kit.kb)), { label: picked.label || t('model.elements', { n: picked.count }), verb: t('model.verb.deleted') });
  if (!done) select(before);
  return !!done;
}

const refusePinned = (ids: readonly number[]) => op((w) => ids.filter((id) => w.file.has(id)).forEach((id) => pinGuard(w, id)));
