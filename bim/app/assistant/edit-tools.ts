/// Tools that every drawing needs: levels, and deleting, moving, turning, mirroring and copying elements.

import type { JsonSchema } from '../../../base/json-schema';
import type { Point } from '../../../base/plane';
import { type ToolDefinition, ToolError } from '../../../base/tool-dispatcher';
import { t } from '../../../shell/texts/i18n';
import { changeLevel, newLevel, removeLevel } from '../../building/level-changes';
import { holdsRoom, pickedRecord, removal } from '../../building/plan/picking';
import type { HalvynContext } from '../../core/state';
import { arrayElements, xformElements } from '../../edit/transform/transform-ops';
import type { DeleteQuestion } from '../../addons/addons';
import { readLevels, type Level } from '../../model/levels';
import { linearCopies, reflection, rotation, type Motion } from '../../model/moving/motions';
import { planSettled } from '../../plan/draw/settled';
import type { ModelWriter } from '../../write/writer';
import type { Doer } from './steps';
import { guid, input, level, levelRef, mm, namesOf, point, round, toolHands } from './tool-parts';

/**
 * These limits stand in the input schemas: how many GlobalIds one call may name, and how many
 * copies it may ask for.
 */
const MOST = { elements: 5000, copies: 200 };
const guids: JsonSchema = { type: 'array', items: guid, minItems: 1, maxItems: MOST.elements, description: 'GlobalIds' };
const named: JsonSchema = { type: 'string', minLength: 1, maxLength: 120 };
const whichLevel: JsonSchema = { ...level, description: 'Name or GlobalId of the level' };
const count = (n: number) => `${n} element${n > 1 ? 's' : ''}`;
/**
 * The form in which level_add and level_change describe a level, with its lengths rounded.
 */
const told = ({ name, guid: id, elevation, height }: Level) => ({ name, guid: id, elevation: round(elevation), height: round(height) });

/**
 * Each run follows one path: open the model, check what was asked, hand one change to step, and
 * answer with what came of it and its undo. Checks stand before step so that a refusal leaves the
 * model as it was. Where an answer needs the model after the change, open() is called again
 * instead of going on with the earlier writer.
 */
export function editTools(core: () => { app: HalvynContext } | null, doer?: Doer): ToolDefinition[] {
  const { open, step, edits } = toolHands(core, doer);
  // Reads the levels afresh, so that the answer shows the stored values and not the ones asked
  // for. If the level cannot be found, the answer holds just its GlobalId.
  const levelNow = (id: string) => {
    const found = readLevels(open().w).find((each) => each.guid === id);
    return found ? told(found) : { guid: id };
  };
  // Looks all GlobalIds up before it returns any id, so one unknown element refuses the whole
  // call. The message names at most ten of them. The ids come back in the order asked, and a
  // GlobalId given twice gives its id twice.
  const known = (w: ModelWriter, asked: readonly string[]): number[] => {
    const missing = asked.filter((each) => w.productByGuid(each) === null);
    if (missing.length) throw new ToolError('not_found', `No element has the GlobalId ${missing.slice(0, 10).join(', ')}. Nothing changed.`);
    return asked.map((each) => w.productByGuid(each)!);
  };

  return [
    edits({
      name: 'level_add',
      title: 'Add a level',
      description: 'Adds a level to the building. Between two others, it reaches no further than the next.',
      after: ['model_describe'],
      inputSchema: input({ name: named, elevation: mm('Height above the model’s zero'), height: mm('Up to the next level; 3000 on top without it', 1) }, ['name', 'elevation']),
      async run({ name, elevation, height }) {
        const { app, w } = open();
        // Names are compared without outer spaces and without regard to case: "attic" is refused
        // beside "Attic".
        if (readLevels(w).some((each) => each.name.trim().toLowerCase() === (name as string).trim().toLowerCase())) throw new ToolError('invalid_argument', `There is a level ${name} already: take another name, or change it with level_change.`);
        // A height that was not given is left out altogether, so that newLevel settles it from the
        // levels around.
        const { result, undo } = await step(app, 'add a level', newLevel({ name: name as string, elevation: elevation as number, ...(height ? { height: height as number } : {}) }));
        // The step gives the new level's id in the model, while the tools speak in GlobalIds,
        // hence the way through guidOf.
        return { ...levelNow(open().w.guidOf(result.id!) ?? ''), undo };
      },
    }),
    edits({
      name: 'level_change',
      title: 'Change a level',
      description: 'Renames a level, or changes how high it lies or reaches. What stands on it goes along.',
      after: ['model_describe'],
      inputSchema: input({ level: whichLevel, name: named, elevation: mm('Height above the model’s zero'), height: mm('Up to the next level', 1), above: { type: 'string', enum: ['follow', 'stay'], description: 'The levels above; they follow without it' } }, ['level']),
      async run({ level: which, name, elevation, height, above }) {
        const { app, w } = open();
        const on = levelRef(w, which);
        // Compared with undefined because an elevation of 0 is a real value. Giving above alone
        // changes nothing and is refused too.
        if (name === undefined && elevation === undefined && height === undefined) throw new ToolError('invalid_argument', 'Say what changes: name, elevation or height.');
        // Levels above shift along unless stay was said: raising a level from 3000 to 3500 takes
        // one at 6000 to 6500. Fields that were not given go on as undefined.
        const { undo } = await step(app, 'change a level', changeLevel(on.guid, { name: name as string, elevation: elevation as number, height: height as number, shiftAbove: above !== 'stay' }));
        return { ...levelNow(on.guid), undo };
      },
    }),
    edits({
      name: 'level_remove',
      title: 'Remove a level',
      description: 'Removes a level on which nothing stands.',
      inputSchema: input({ level: whichLevel }, ['level']),
      async run({ level: which }) {
        const { app, w } = open();
        // The level is looked up before the step because the answer still needs its name
        // afterwards. Whether something stands on it is not tested here but left to removeLevel
        // and the step.
        const on = levelRef(w, which);
        const { undo } = await step(app, 'remove a level', removeLevel(on.guid));
        return { removed: on.name, undo };
      },
    }),
    edits({
      name: 'elements_delete',
      title: 'Delete elements',
      description: 'Deletes elements with what stands in them, as the Delete key does. Rooms, floors and joined walls follow.',
      after: ['elements_find', 'walls_list'],
      inputSchema: input({ guids, sure: { type: 'boolean', description: 'true = also where the person’s add-ons want it asked first' } }, ['guids']),
      async run({ guids: asked, sure }) {
        const { app, w, entry } = open();
        // A GlobalId that is named twice counts once, both in the step's label and in the number
        // answered.
        const all = [...new Set(asked as string[])];
        // This first look refuses unknown elements before the wait for the plan; its ids are not
        // kept.
        known(w, all);
        await planSettled(app);
        const ui = app.ST.modelUi;
        if (!ui) throw new ToolError('unsupported', 'The plan is not there yet: try again soon.');
        // The model may have changed during the wait, so the ids are read again from a newly
        // opened one.
        const ids = known(open().w, all);
        // The plan knows an element by keyBase plus its id, so each id is shifted before it is
        // picked as on screen.
        const picked = pickedRecord(ui.kit, ui.extensions, app.nameOf, ids.map((id) => entry.model.keyBase + id));
        if (holdsRoom(ui.kit, picked)) throw new ToolError('unsupported', t('model.room.nodelete'));
        // An add-on may answer deleteGuard with a question about the picked walls. Without sure
        // that question becomes the refusal, so nothing goes before the person was asked; with
        // sure the add-ons are not asked at all.
        const question = sure ? null : (ui.kit.ask('deleteGuard', picked.walls) as DeleteQuestion | null);
        if (question) throw new ToolError('failed', `${[question.title, ...question.lines].join(' ')} Nothing was deleted.`, { next: ['Ask the person, then call again with sure: true.'] });
        const { undo } = await step(app, `delete ${count(all.length)}`, removal(picked, ids));
        return { deleted: all.length, undo };
      },
    }),
    edits({
      name: 'elements_move',
      title: 'Move or copy elements',
      description: 'Shifts and turns elements in plan, or copies of them. Walls that are joined to moved ones follow.',
      after: ['elements_find', 'walls_list'],
      inputSchema: input({
        guids, by: { ...point, description: 'Way, [x, y] in mm' }, angle: { type: 'number', minimum: -360, maximum: 360, description: 'Turn in degrees, anticlockwise' }, about: { ...point, description: 'Point that they turn about, [x, y] in the level’s plan, in mm' },
        copies: { type: 'integer', minimum: 1, maximum: MOST.copies, description: 'Leaves them in place and makes so many copies, each as much further as the one before' },
      }, ['guids']),
      async run({ guids: asked, by, angle, about, copies }) {
        const { app, w } = open();
        // Called for its refusal only: the operations below take the GlobalIds themselves.
        known(w, asked as string[]);
        // True when both are given or both are missing. An angle of 0 counts as missing, so on its
        // own it is refused, and beside by it is passed over.
        if (!by === !angle) throw new ToolError('invalid_argument', 'Say either by (a way) or angle with about (a turn).');
        if (angle && !about) throw new ToolError('invalid_argument', 'Say about: the point that they turn about.');
        // linearCopies counts the original, hence the + 1: two copies by [0, 2000] ask for 3 and
        // give shifts of 2000 and 4000. Turns are each measured from the original place, so three
        // copies at 30 degrees stand at 30, 60 and 90.
        const motions: Motion[] = by ? linearCopies(by as Point, ((copies as number) ?? 1) + 1) : Array.from({ length: (copies as number) ?? 1 }, (_, i) => rotation(about as Point, (angle as number) * (i + 1)));
        const n = count((asked as string[]).length);
        // Copies use the whole list of motions and leave the elements in place. A plain move or
        // turn uses the first motion alone.
        const { result, undo } = await step(app, copies ? `copy ${n}` : `${by ? 'move' : 'turn'} ${n}`, copies ? arrayElements(asked as string[], motions) : xformElements(asked as string[], motions[0]));
        // Copies are answered with their names, read from the model after the step; a move answers
        // how many elements it reports as changed.
        return { ...(copies ? { copies: namesOf(open().w, result.ids ?? []) } : { moved: result.ids?.length ?? 0 }), undo };
      },
    }),
    edits({
      name: 'elements_mirror',
      title: 'Mirror elements',
      description: 'Mirrors elements, or a copy of them, in a line of the plan.',
      after: ['elements_find', 'walls_list'],
      inputSchema: input({ guids, line: { type: 'array', items: point, minItems: 2, maxItems: 2, description: 'Two points of the line, in the level’s plan' }, copy: { type: 'boolean', description: 'true = they stay and a mirrored copy is made' } }, ['guids', 'line']),
      async run({ guids: asked, line, copy = false }) {
        const { app, w } = open();
        known(w, asked as string[]);
        const [p, q] = line as [Point, Point];
        // The same operation serves both cases: copy decides whether the elements themselves are
        // mirrored or new ones are made. The step is labelled as a mirroring either way.
        const { result, undo } = await step(app, `mirror ${count((asked as string[]).length)}`, xformElements(asked as string[], reflection(p, q), { copy: copy as boolean }));
        return { ...(copy ? { copies: namesOf(open().w, result.ids ?? []) } : { mirrored: result.ids?.length ?? 0 }), undo };
      },
    }),
  ];
}
