/// The tool that changes many elements alike: the level they stand on, their material, type or sizes. What can't be changed
/// is left as it is and named, and the rest goes ahead, as one undo step.

import { Refusal } from '../../../base/refusal';
import { type Fields, type ToolDefinition, ToolError } from '../../../base/tool-dispatcher';
import type { HalvynContext } from '../../core/state';
import { wordsOf } from '../../core/words-of';
import type { Keep, Left } from '../../edit/levels/relevel';
import { moveToLevel, setMaterial } from '../../edit/levels/relevel-ops';
import { readDrawnFloors } from '../../floors/drawn-floors';
import { changeDrawnFloor } from '../../floors/floor-ops';
import { changeBeam, readBeams } from '../../structure/beams';
import { changeColumn } from '../../structure/column-ops';
import { readColumns } from '../../structure/columns';
import { changeOpenings } from '../../walls/openings/opening-ops';
import { readOpenings } from '../../walls/openings/opening-records';
import { swapWallType } from '../../walls/type-swap';
import { readWalls } from '../../walls/wall-model';
import { changeWalls } from '../../walls/wall-ops';
import type { ModelHandle, Operation, OpResult } from '../../write/operation';
import { together } from '../../write/together';
import type { ModelWriter } from '../../write/writer';
import type { Doer } from './steps';
import { guid, input, levelRef, mm, toolHands } from './tool-parts';

/**
 * The first bounds how many GlobalIds a call may bring, the second how many skipped ones an answer
 * lists.
 */
const MOST = { elements: 20_000, listed: 50 };
/**
 * Keyed by the short reasons that come back from moving levels and giving materials. A reason
 * without an entry is passed on as it is.
 */
const WHY: Record<string, string> = { kind: 'It goes with what it belongs to.', pinned: 'It is pinned.', height: 'It reaches from level to level: give keep offset.', layers: 'It is made of layers: give type.' };
const SIZES = ['width', 'height', 'depth', 'thickness', 'sill'] as const;
type Size = Partial<Record<(typeof SIZES)[number], number>>;
/**
 * A size that differs by no more than this counts as already set: 950.4 against a wanted 950 is
 * the same, 951 is not.
 */
const NEAR = 0.5; // mm

/// What has sizes of its own, and which of them can be set.
interface Sized {
  kind: string;
  /**
   * Only these reach set. A wanted size outside the list is dropped, and the element is skipped
   * when none is left.
   */
  fields: readonly (keyof Size)[];
  now: Size;
  /**
   * Takes many elements of this kind, so the set of one element can serve its whole group.
   */
  set(guids: readonly string[], size: Size): Operation<OpResult>;
}

/**
 * Turns a change for one element into one for a list. A single guid gets its plain operation,
 * several are joined into one.
 */
const one = (change: (guid: string) => Operation<OpResult>) => (guids: readonly string[]): Operation<OpResult> => (guids.length === 1 ? change(guids[0]) : together(guids.map(change)));

/**
 * Reads the model once into a lookup by GlobalId. The walls are handed on to readOpenings, which
 * needs them too. An element that is missing from the map has no size that can be set here.
 */
function sizedElements(w: ModelWriter): Map<string, Sized> {
  const walls = readWalls(w);
  return new Map<string, Sized>([
    ...walls.map(({ guid: id, height }): [string, Sized] => [id, { kind: 'wall', fields: ['height'], now: { height }, set: (guids, size) => changeWalls(guids, { height: size.height, topLevel: '' }) }]),
    ...readOpenings(w, null, walls).map(({ guid: id, kind, width, height, sill }): [string, Sized] => [id, { kind, fields: kind === 'door' ? ['width', 'height'] : ['width', 'height', 'sill'], now: { width, height, sill }, set: (guids, size) => changeOpenings(guids, size) }]),
    ...readColumns(w).map(({ guid: id, shape, width, depth, h }): [string, Sized] => [id, {
      kind: 'column', fields: shape === 'rect' || shape === 'round' ? ['width', 'depth', 'height'] : ['height'], now: { width, depth, height: h },
      // The top is passed along only when a height is asked for, so a change of width alone says
      // nothing about it.
      set: (guids, size) => one((each) => changeColumn(each, { ...size, ...(size.height !== undefined && { topLevel: '', topOffset: 0 }) }))(guids),
    }]),
    ...readBeams(w).map(({ guid: id, shape, width, depth }): [string, Sized] => [id, { kind: 'beam', fields: shape === 'rect' ? ['width', 'depth'] : [], now: { width, depth }, set: (guids, size) => one((each) => changeBeam(each, size))(guids) }]),
    ...readDrawnFloors(w).map(({ guid: id, thickness }): [string, Sized] => [id, { kind: 'floor', fields: ['thickness'], now: { thickness }, set: (guids, size) => one((each) => changeDrawnFloor(each, size))(guids) }]),
  ]);
}

/// Changes all of them at once. When that is refused, each by itself, and tells which were refused.
function leniently(guids: readonly string[], make: (guids: readonly string[]) => Operation<OpResult>, refused: (guid: string, why: string) => void): Operation<OpResult> {
  const whole = make(guids);
  let singles: Operation<OpResult>[] | null = null; // kept, so that a redo makes the same elements
  return (editor: ModelHandle) => {
    // Once the joint change has been refused, singles stays set, and later runs go straight to it
    // without another try.
    if (!singles) {
      try {
        return whole(editor);
      } catch (error) {
        // Only a Refusal leads on to the single changes. Any other error is passed up and ends the
        // operation.
        if (!(error instanceof Refusal)) throw error;
      }
    }
    singles ??= guids.map((each) => make([each]));
    // singles has the order of guids, so the index i finds the element that a refusal belongs to.
    return together(singles.map((single, i): Operation<OpResult> => (inner) => {
      try {
        return single(inner);
      } catch (error) {
        if (!(error instanceof Refusal)) throw error;
        refused(guids[i], wordsOf(error));
        // An empty operation stands in for the refused one, so that the others in the list still
        // run.
        return together([])(inner);
      }
    }))(editor);
  };
}

export function bulkTools(core: () => { app: HalvynContext } | null, doer?: Doer): ToolDefinition[] {
  const { open, step, edits } = toolHands(core, doer);
  return [
    edits({
      name: 'elements_change',
      title: 'Change many elements alike',
      description: 'Moves elements to another level, or gives them another material, type or size. What can’t be changed stays as it is and is listed with the reason. Properties are elements_set’s.',
      after: ['elements_find', 'elements_query'],
      inputSchema: input({
        guids: { type: 'array', items: guid, minItems: 1, maxItems: MOST.elements, description: 'GlobalIds' },
        level: { type: 'string', minLength: 1, maxLength: 200, description: 'Name or GlobalId of the level that they go to' }, keep: { type: 'string', enum: ['height', 'offset'], description: 'With level: height = they stay where they are in space (as without it); offset = as high above the new level as above the old one' },
        material: { type: 'string', minLength: 1, maxLength: 200, description: 'Name of a material of the project' }, type: { type: 'string', minLength: 1, maxLength: 80, description: 'Key of a wall type, or of a door or window type' },
        width: mm('Of doors, windows, columns and beams', 1), height: mm('Of walls, doors, windows and columns', 1), depth: mm('Of columns and beams', 1), thickness: mm('Of floors; that of walls comes with their type', 1), sill: mm('Of windows', 0),
      }, ['guids']),
      // Plans first and writes after: each part asked for adds its label to about and its
      // operations to work, and a single step then runs them all. The sets below are filled partly
      // while planning and partly while the step runs.
      async run({ guids, level: named, keep = 'height', material, type, ...sizes }) {
        const { app, w } = open();
        // A GlobalId given twice counts once, in the work as well as in the name of the step.
        const wanted = [...new Set(guids as string[])];
        // Going through SIZES fixes the order of the keys, which the group keys below rely on. The
        // test is for undefined, so a sill of 0 is kept.
        const size: Size = Object.fromEntries(SIZES.flatMap((key) => (sizes[key] === undefined ? [] : [[key, sizes[key] as number]])));
        const skipped = new Map<string, string>();
        const same = new Set<string>();
        const touched = new Set<string>();
        // Withdraws an element that was counted ahead of its operation. When another part takes it
        // later, it is both changed and skipped, as a column given a type and a height.
        const skip = (each: string, why: string) => {
          touched.delete(each);
          skipped.set(each, why);
        };
        const take = (each: string) => void touched.add(each);
        const left = (all: readonly Left[]) => {
          for (const { guid: each, why } of all) if (why === 'same') same.add(each);
            else skip(each, why === 'none' ? `No element with GlobalId ${each}.` : (WHY[why] ?? why));
        };
        const work: Operation<OpResult>[] = [];
        const about: string[] = [];
        // Tells a GlobalId that is not in the model from an element of the wrong sort, for which
        // the caller's reason is used.
        const notOne = (each: string, what: string) => skip(each, w.productByGuid(each) === null ? `No element with GlobalId ${each}.` : what);

        if (named !== undefined) {
          // The level is looked up before the step begins, so an unknown name ends the call with
          // nothing written. The label uses the level's own spelling: "level 1" gives "to Level
          // 1".
          const to = levelRef(w, named);
          about.push(`to ${to.name}`);
          const move = moveToLevel({ guids: wanted, level: to.guid, keep: keep as Keep });
          // What was moved and what was left is known only when the operation runs, so the
          // counting happens in here.
          work.push((editor) => {
            const result = move(editor);
            left(result.skipped);
            for (const { guid: each } of result.moved) take(each);
            return result;
          });
        }
        if (material !== undefined) {
          about.push(`material ${material}`);
          const give = setMaterial({ guids: wanted, material: material as string });
          work.push((editor) => {
            const result = give(editor);
            left(result.skipped);
            for (const { guid: each } of result.changed) take(each);
            return result;
          });
        }
        // Read only when a type or size needs it, and before any operation runs, so sizes are
        // compared with those from before the step.
        const known = type !== undefined || Object.keys(size).length ? sizedElements(w) : null;
        if (type !== undefined) {
          about.push(`type ${type}`);
          const walls = wanted.filter((each) => known!.get(each)?.kind === 'wall');
          const openings = wanted.filter((each) => ['door', 'window'].includes(known!.get(each)?.kind ?? ''));
          for (const each of wanted) if (!walls.includes(each) && !openings.includes(each)) notOne(each, 'It is no wall, door or window.');
          // Counted as changed in advance. If the operation is refused for one of them, skip takes
          // it out again.
          for (const each of [...walls, ...openings]) take(each);
          // Walls and openings go separately, so a refusal among the walls does not break up the
          // change of the openings.
          if (walls.length) work.push(leniently(walls, (some) => swapWallType(some, type as string), skip));
          if (openings.length) work.push(leniently(openings, (some) => changeOpenings(some, { typeKey: type as string }), skip));
        }
        if (Object.keys(size).length) {
          about.push('sizes');
          // Elements of one kind that need the same sizes go into one operation.
          const groups = new Map<string, { set: Sized['set']; size: Size; guids: string[] }>();
          for (const each of wanted) {
            const element = known!.get(each);
            const fits: Size = Object.fromEntries(Object.entries(size).filter(([key]) => element?.fields.includes(key as keyof Size)));
            // Leaves out what is already right. A current size that is unknown counts as
            // infinitely far off and is set. The element is surely there, because without it fits
            // is empty and this callback does not run.
            const other = Object.fromEntries(Object.entries(fits).filter(([key, value]) => Math.abs((element!.now[key as keyof Size] ?? Infinity) - value) > NEAR));
            if (!element) notOne(each, 'It is not an element whose size this changes.');
            else if (!Object.keys(fits).length) skip(each, element.kind === 'wall' && size.thickness ? 'The thickness of a wall comes with its type: give type.' : `Of this ${element.kind}, ${element.fields.join(', ') || 'nothing'} can be set.`);
            else if (!Object.keys(other).length) same.add(each);
            else {
              // Names suffice, as the values are the same for the whole call. A window that needs
              // both gives "window width,sill"; one whose sill is already right gives "window
              // width" and forms another group.
              const key = `${element.kind} ${Object.keys(other).join()}`;
              const group = groups.get(key);
              if (group) group.guids.push(each);
              else groups.set(key, { set: element.set, size: other, guids: [each] });
              take(each);
            }
          }
          for (const { set, size: to, guids: some } of groups.values()) work.push(leniently(some, (part) => set(part, to), skip));
        }
        // about is empty only when nothing was asked for. Something asked that finds nothing to do
        // leaves work empty instead, and gets an ordinary answer.
        if (!about.length) throw new ToolError('invalid_argument', 'Say what changes: level, material, type, or a size such as width.');

        // A function, because refusals during the step still alter the sets. An element that one
        // part changed and another found right counts as changed only. With 53 skipped, 50 are
        // listed and skipped_more is 3.
        const told = (): Fields => ({
          changed: touched.size, same: [...same].filter((each) => !touched.has(each)).length, skipped: [...skipped].slice(0, MOST.listed).map(([each, why]) => ({ guid: each, why })), ...(skipped.size > MOST.listed && { skipped_more: skipped.size - MOST.listed }),
        });
        // Returns before step, so a call with nothing to do leaves no entry to undo.
        if (!work.length) return told();
        const { undo } = await step(app, `change ${wanted.length} element${wanted.length > 1 ? 's' : ''}: ${about.join(', ')}`, together(work));
        return { ...told(), undo };
      },
    }),
  ];
}
