/// An open model in a live session: what its editor does becomes operations for the others, and theirs become
/// lines. Own steps stay in the editor's list, and each knows its operations, so that undo takes back the person's
/// work and leaves what others have written beside it.

import { Refusal } from '../../base/refusal';
import type { IfcFile } from '../ifc/model';
import type { EditorChange, IfcEditor, SharedSteps } from '../model/editor';
import { type Journal, keepLine, openJournal } from '../write/journal';
import type { EditKind, LiveClient, ModelAdapter, Refused } from './client';
import { plain } from './messages';
import { applyOp, faultIn, invertOp, keyOf, leftBehind, type LineState, type Op, opsBetween, refsWithin, reversed, sameValue, stateOf, touchedBy } from './operations';

/// What is needed of the model.
export interface SharedModel {
  name: string;
  editor: IfcEditor;
}

export interface LiveModelOptions {
  model: SharedModel | null; // a guest has none until the snapshot comes
  /// Opens bytes as the application's model. `begun` has it before anybody can work on it: what the person does while
  /// the views are still being made belongs to the session.
  open(bytes: Uint8Array, name: string, begun: (model: SharedModel) => void): Promise<unknown>;
  /// Lines changed that the person did not write: the views follow. `by` is empty where only own work came off.
  refresh(model: SharedModel, journal: Journal, by: number[], label: string): void;
  /// An edit made more new lines than one may at once, and was taken back.
  tooMany(): void;
}

export interface LiveModel extends ModelAdapter {
  client: LiveClient | null;
  readonly model: SharedModel | null;
  /// The first number above all lines.
  firstId(): number;
  /// Takes a step out of the editor's lists that can't be undone, or that was refused.
  forget(change: EditorChange): void;
  /// The person works on alone, with the others' work in the model.
  leave(): void;
}

/// What is known of a step that was made in a session.
interface Step {
  ops: Op[];
  inverse: Op[];
  client: LiveClient | null; // of that session
  seen: number; // the last commit before it
  order: number;
}

interface About {
  changes: EditorChange[];
}

/// They outlive their session: what others did in it stays in the model.
const steps = new WeakMap<EditorChange, Step>();
let order = 0;

export function createLive(options: LiveModelOptions): LiveModel {
  let model: SharedModel | null = null;
  let file: IfcFile | null = null;
  let sinceStep = new Map<number, LineState>(); // lines as they were before the step that is being made
  let sinceSent = new Map<number, LineState>();
  let made: { kind: EditKind; changes: EditorChange[] } = { kind: 'do', changes: [] };
  let groups = 0;
  let others = false; // lines are being written that are not the person's work of this moment
  let journal = openJournal(); // of these, since the views were told
  let was = new Map<number, LineState>(); // and how they stood
  const stuck = new Map<number, number>(); // lines of steps that can't be undone, with the order of that moment
  let block: [from: number, to: number] = [0, Infinity]; // the numbers that new lines take
  let used = 0; // the last of them that was sent
  let highest = 0; // number in the file, others' lines included

  const watch = (id: number) => {
    if (!others) {
      if (!sinceSent.has(id)) sinceSent.set(id, stateOf(file!, id));
      if (!sinceStep.has(id)) sinceStep.set(id, stateOf(file!, id));
    } else if (!was.has(id)) {
      was.set(id, stateOf(file!, id));
      const line = keepLine(model!.editor.api, model!.editor.mid!, id);
      if (line) journal.before.set(id, line);
      else journal.created.push(id);
    }
  };

  /// What happened to lines since they were noted.
  const between = (since: ReadonlyMap<number, LineState>): { ops: Op[]; inverse: Op[] } => {
    const found = [...since].flatMap(([id, before]) => opsBetween(file!, id, before, stateOf(file!, id)) ?? []);
    return { ops: found.map(({ op }) => op), inverse: found.map(({ inverse }) => inverse).reverse() };
  };

  const hook = (next: SharedModel) => {
    model = next;
    file = next.editor.api.file(next.editor.mid!);
    file.watch = watch;
    next.editor.shared = shared;
    count();
  };

  /// Lets new lines go on with the person's own numbers.
  const count = () => {
    highest = Math.max(highest, file!.maxId);
    if (block[0]) file!.maxId = block[0] - 1;
    file!.othersFrom = block[1];
    used = file!.maxId;
  };

  /// Lines that come from elsewhere, or come back, leave new ones to go on from the person's own numbers.
  const keepNumbers = (own: number) => {
    highest = Math.max(highest, file!.maxId);
    file!.maxId = own;
  };

  const stepsOf = (change: EditorChange): Step[] | null => {
    if (!change.children) {
      const step = steps.get(change);
      return step ? [step] : null;
    }
    const all = change.children.map(stepsOf);
    return all.includes(null) ? null : (all as Step[][]).flat();
  };

  /// Refuses when others went on from what a step did, or when a later step could not be undone.
  const assertOwn = (ops: readonly Op[], step: Pick<Step, 'client' | 'seen' | 'order'>, how: EditKind) => {
    const touched = touchedBy(ops);
    for (const client of new Set([step.client, self.client])) {
      const clash = client?.versions.clash(touched, client.c, client === step.client ? step.seen : 0);
      if (clash) throw new Refusal(`live.${how}.changed`, { name: client!.peers.get(clash.by)?.name ?? '' });
    }
    const held = ops.some((op) => op.o !== 'g' && !(op.o === 'line' && op.m) && (stuck.get(op.id) ?? 0) > step.order);
    if (held) throw new Refusal(`live.${how}.held`);
  };

  /// Applies the operations of steps, all or none.
  const repeat = (known: readonly Step[], how: EditKind) => {
    const work = how === 'undo' ? known.toReversed() : known;
    const opsOf = (step: Step) => (how === 'undo' ? step.inverse : step.ops);
    for (const step of work) assertOwn(opsOf(step), step, how);
    const back: Op[] = [];
    const own = file!.maxId;
    try {
      for (const op of work.flatMap(opsOf)) {
        back.unshift(invertOp(file!, op));
        applyOp(file!, op);
      }
      const ids = new Set(back.flatMap((op) => (op.o === 'g' ? [] : op.id)));
      const gone = new Set([...ids].filter((id) => !file!.has(id)));
      const broken = [...ids].some((id) => refsWithin(stateOf(file!, id)?.params ?? null).some((to) => !file!.has(to)));
      if (broken || leftBehind(file!, gone).length) throw new Refusal(`live.${how}.changed`, { name: '' });
    } catch (error) {
      for (const op of back) applyOp(file!, op);
      throw error;
    } finally {
      keepNumbers(own);
    }
  };

  /// Refuses what somebody else works on now.
  const assertFree = (ids: readonly number[]) => {
    const holder = self.client?.holderOf(ids.map(keyOf));
    if (holder) throw new Refusal('live.held', { name: holder.name });
  };
  const linesIn = (ops: readonly Op[]) => ops.flatMap((op) => (op.o === 'g' ? [] : op.id));

  const again = (change: EditorChange, how: 'undo' | 'redo', lines: () => number[]): boolean => {
    self.flush();
    const known = stepsOf(change);
    assertFree(known ? known.flatMap(({ ops }) => linesIn(ops)) : lines());
    try {
      if (known) repeat(known, how);
      else assertOwn(lines().map((id) => ({ o: 'gone', id })), { client: self.client, seen: 0, order: 0 }, how);
    } catch (error) {
      // what can't be taken back any more must not keep the person from what they did before
      if (error instanceof Refusal) {
        self.forget(change);
        options.refresh(model!, openJournal(), [], ''); // the list of steps is another one
      }
      throw error;
    }
    made = { kind: how, changes: [change] };
    queueMicrotask(() => self.flush());
    return !!known;
  };

  const shared: SharedSteps = {
    assertFree: () => self.client?.othersHold && assertFree(linesIn(between(sinceStep).ops)),
    made(change) {
      steps.set(change, { ...between(sinceStep), client: self.client, seen: self.client?.q ?? 0, order: ++order });
      sinceStep = new Map();
      // steps that are made in one go are one edit
      if (made.changes.push(change) === 1) queueMicrotask(() => self.flush());
    },
    undo: (change, lines) => again(change, 'undo', lines),
    redo: (change, lines) => again(change, 'redo', lines),
  };

  const self: LiveModel = {
    client: null,
    get model() {
      return model;
    },
    firstId: () => Math.max(highest, file?.maxId ?? 0) + 1,

    flush() {
      if (!file || !sinceSent.size) {
        made = { kind: 'do', changes: [] };
        return;
      }
      const { ops, inverse } = between(sinceSent);
      const { kind, changes } = made;
      const tooMany = file.maxId >= file.othersFrom; // the next numbers are somebody else's
      sinceSent = new Map();
      sinceStep = new Map();
      made = { kind: 'do', changes: [] };
      if (tooMany) {
        file.maxId = used;
        self.apply(inverse, 'rollback');
        for (const change of changes) self.forget(change);
        self.afterApply({ commits: 0, by: [], label: '' });
        return options.tooMany();
      }
      used = file.maxId;
      if (!ops.length || !self.client || self.client.ended) return;
      const marker: Op = { o: 'g', g: `s${++groups}` };
      self.client.localChange({ label: labelOf(changes.at(-1)), ops: [marker, ...ops], inverse: [marker, ...inverse], kind, about: { changes } satisfies About });
    },

    apply(ops, origin) {
      if (!file || origin === 'own') return;
      const own = file.maxId;
      others = true;
      try {
        for (const op of ops) applyOp(file, op);
      } finally {
        others = false;
        keepNumbers(own);
      }
    },
    invert: (ops) => reversed(ops.map((op) => invertOp(file!, op))),
    validate: (ops) => (file ? faultIn(file, ops) : null),

    snapshot() {
      // saving writes some lines in another form for a moment, which is nobody's edit
      others = true;
      try {
        return { name: model!.name, bytes: model!.editor.save() };
      } finally {
        others = false;
      }
    },
    load: async ({ name, bytes }) => void (await options.open(bytes, name || 'model.ifc', hook)),

    claim(from, to) {
      if (from <= block[0]) return;
      block = [from, to];
      if (file) count();
    },

    afterApply({ commits, by, label }) {
      if (!model || !file) return;
      if (commits && by.length) model.editor.changedByOthers();
      // what went off and came back on is as it was
      const changed = [...was].filter(([id, before]) => {
        const now = stateOf(file!, id);
        return before ? !now || now.type !== before.type || !sameValue(now.params, before.params) : !!now;
      });
      const ids = new Set(changed.map(([id]) => id));
      const told: Journal = { created: journal.created.filter((id) => ids.has(id)), before: new Map([...journal.before].filter(([id]) => ids.has(id))), retyped: [] };
      journal = openJournal();
      was = new Map();
      if (ids.size) options.refresh(model, told, by, label);
    },

    forget(change) {
      order++;
      for (const step of stepsOf(change) ?? []) for (const op of step.ops) if (op.o !== 'g') stuck.set(op.id, order);
      model?.editor.forget(change);
    },
    leave() {
      self.flush();
      if (!file) return;
      file.othersFrom = Infinity;
      file.maxId = Math.max(highest, file.maxId);
    },
  };
  if (options.model) hook(options.model);
  return self;
}

const labelOf = (change: EditorChange | undefined): string => plain([change?.label, change?.verb].filter(Boolean).join(' '));

/// The steps that a refused edit was made of.
export const changesOf = ({ about }: Refused): EditorChange[] => (about as About | null)?.changes ?? [];
