/// Making, placing, naming and deleting groups, one undo step each.

import type { Point } from '../../../base/plane';
import { refuse } from '../../../base/refusal';
import { settleFor } from '../../walls/settle';
import { op } from '../../write/operation';
import type { ModelWriter } from '../../write/writer';
import { copyMembers } from './group-sync';
import { addToGroup, makeGroup, readGroups, removeGroups, renameGroup, type ElementGroup } from './groups';

/**
 * A group that is gone ends the step with a refusal, so callers can use the result without a
 * check.
 */
const find = (w: ModelWriter, guid: string): ElementGroup => readGroups(w).find((group) => group.guid === guid) ?? refuse('model.err.gone');

export const groupOp = ({ name, members }: { name?: string; members: readonly string[] }) =>
  op((w) => {
    // The members are read back because makeGroup drops unknown and repeated GlobalIds; the result
    // names those that really got in.
    const { id, guid } = makeGroup(w, { name, members });
    return { id, ids: find(w, guid).members, group: guid };
  });

/// Another instance, moved from the group's origin. On another storey, it stands at the same place of the plan.
export const placeInstanceOp = ({ group: guid, dx, dy, storey }: { group: string; dx: number; dy: number; storey?: string }) =>
  op((w) => {
    const group = find(w, guid);
    // Without a storey given, the first member that stands on one decides.
    const home = group.members.map((id) => w.storeyOfId(id)).find((id) => id !== null);
    const to = (storey ? w.byGuid(storey) : home) ?? refuse('model.err.nolevel');
    const by: Point = [dx, dy];
    // The copies must exist before the group, because makeGroup looks its members up by GlobalId.
    // Members that find no place are missing here, and if none is left the step is refused.
    const copies = copyMembers(w, group.members, to, by);
    if (!copies.length) refuse('spaces.err.group.empty');
    // Passing the definition on is what ties the new instance to the others.
    const made = makeGroup(w, { name: group.name, definition: group.definition, members: copies.flatMap((id) => w.guidOf(id) ?? []) });
    return { id: made.id, ids: copies, group: made.guid };
  });

export const renameGroupOp = (guid: string, name: string) =>
  op((w) => {
    const { id, members } = renameGroup(w, guid, name);
    return { id, ids: members };
  });

export const addToGroupOp = (guid: string, members: readonly string[]) =>
  op((w) => {
    addToGroup(w, guid, members);
    // Read again, since addToGroup returns the group as it was before the addition.
    const { id, members: ids } = find(w, guid);
    return { id, ids };
  });

export const removeGroupsOp = (guids: readonly string[]) =>
  op((w) => {
    // removeGroups gives the storeys that lost something, and these are settled afterwards.
    settleFor(w, removeGroups(w, guids));
    return { id: null, ids: [] };
  });

/// Takes groups apart; their members stay as they are.
export const ungroupOp = (guids: readonly string[]) =>
  op((w) => {
    const groups = readGroups(w).filter(({ guid }) => guids.includes(guid));
    // Unknown GlobalIds are passed over as long as one group is found.
    if (!groups.length) refuse('model.err.gone');
    // Drops the group objects alone, not their members.
    w.dropProduct(groups.map(({ id }) => id));
    const ids = groups.flatMap(({ members }) => members);
    return { id: ids[0] ?? null, ids };
  });
