/// The clashes of the active model as the panel works with them: read from the file once, brought up to date by each
/// run, and written back after every change, each as one undo step. After an undo the file counts again.

import type { RawClash } from '../../../engines/clash';
import { busy } from '../../../shell/busy/busy';
import { classLabel } from '../../core/class-names';
import { commit } from '../../core/commit';
import { inTurn } from '../../core/keep-typing';
import type { HalvynContext, ModelEntry } from '../../core/state';
import { nameOfLine } from '../../core/names';
import { wordsOf } from '../../core/words-of';
import { writerOf } from '../../core/writer-of';
import { showOnly } from '../../inspect/show-only';
import type { Box } from '../../model/bounds';
import type { IfcEditor } from '../../model/editor';
import { fromIfcPoint, modelFrame, toIfcPoint } from '../../view3d/saved/model-frame';
import { carryGroups, compareRuns, countsOf, type ElementFacts, groupBy, type Hit, type How, pairId, type Result, toHits } from './results';
import { type RuleSet, STANDARD } from './rules';
import { runRuleSet } from './run';
import { readResult, readRules, type Saved, saveOp, storedText } from './store';

declare module '../../core/state' {
  interface State {
    clashRes?: RawClash[] | null; // rows of the clash list
    clashAt?: number; // the row on show, -1 for none
    clashMsg?: string; // the last message about clashes
  }
}

export interface Clashes {
  result: Result | null;
  sets: RuleSet[];
  active: string; // name of the active rule set
  picked: Set<string>; // hit ids
  links: string[]; // the hit of each row
}

const FAR_LARGER = 3; // times

const fresh = (): Clashes => ({ result: null, sets: [], active: '', picked: new Set(), links: [] });

export type ClashSession = ReturnType<typeof clashSession>;

/// `changed` draws the panel anew.
export function clashSession(app: HalvynContext, changed: () => void) {
  const { ST, t } = app;
  let now = fresh();
  let file: IfcEditor | null | undefined; // what `now` was read from
  let text = ''; // as stored then
  let version = -1; // of the file when it was last looked at
  let writing = 0;
  let running = false;
  const turn = inTurn();

  // ---- elements

  const infoOf = (key: number): ElementFacts => {
    const entry = app.entryOf(key);
    if (!entry) return { name: app.nameOf(key), cls: '', level: '' };
    const { model } = entry;
    const id = key - model.keyBase;
    const storey = model.storeyOf.get(id);
    return {
      guid: writerOf(entry).guidOf(id) ?? undefined,
      // the file keeps it, so it doesn't hang on what else is open
      name: nameOfLine(entry, id) || `${classLabel(entry.ifc.className(id))} #${id}`,
      cls: model.classOf.get(id) ?? '',
      level: model.storeys.find((each) => each.id === storey)?.name ?? '',
    };
  };
  /// The element of a hit's side in the open models.
  const keyOf = (id: string): number | null => {
    for (const entry of app.models) {
      const line = writerOf(entry).productByGuid(id);
      if (line !== null) return entry.model.keyBase + line;
    }
    const key = /^k\d+$/.test(id) ? Number(id.slice(1)) : NaN;
    return app.entryOf(key) ? key : null;
  };
  const keysOf = (hits: readonly Hit[]): number[] => [...new Set(hits.flatMap(({ ga, gb }) => [keyOf(ga), keyOf(gb)]))].filter((key) => key !== null);
  const hitOf = (row: number): Hit | undefined => now.result?.hits.find(({ id }) => id === now.links[row]);

  // ---- rows

  const restoreRaw = (entry: ModelEntry) => {
    const frame = modelFrame(ST.viewer, entry);
    const rows: RawClash[] = [];
    now.links = [];
    for (const { id, ga, gb, pt, depth, kind } of now.result?.hits ?? []) {
      const [a, b] = [keyOf(ga), keyOf(gb)];
      if (a === null || b === null) continue;
      rows.push({ a, b, point: fromIfcPoint(frame, pt), depth, kind });
      now.links.push(id);
    }
    if (!rows.length) return;
    ST.clashRes = rows;
    ST.clashAt = -1;
    ST.clashMsg = t('clash.saved.restored', { n: rows.length });
  };
  const idOf = (key: number): string => {
    const entry = app.entryOf(key);
    return (entry && writerOf(entry).guidOf(key - entry.model.keyBase)) || `k${key}`;
  };
  const linkRows = (rows: readonly RawClash[]): RawClash[] => {
    const hits = new Map<string, Hit>();
    for (const hit of now.result?.hits ?? []) if (hit.was) hits.set(hit.was, hit);
    for (const hit of now.result?.hits ?? []) hits.set(hit.id, hit);
    const seen = new Set<string>();
    now.links = [];
    return rows.filter(({ a, b }) => {
      const id = pairId(idOf(a), idOf(b));
      const hit = hits.get(id);
      if (!hit || seen.has(id)) return false;
      seen.add(id);
      now.links.push(hit.id);
      return true;
    });
  };

  // ---- the file

  const read = (entry: ModelEntry) => {
    now = fresh();
    ST.clashRes = null;
    ST.clashAt = -1;
    ST.clashMsg = '';
    try {
      const w = writerOf(entry);
      text = storedText(w);
      now = { ...now, ...readRules(w) };
      now.result = readResult(w);
    } catch {
      now.result = null; // as if nothing was kept
    }
    if (now.result) restoreRaw(entry);
  };
  /// Reads what the active model holds, once; again when something else wrote it, as an undo does.
  const load = () => {
    const entry = app.cur();
    if (!entry) {
      now = fresh();
      file = null;
      ST.clashRes = null;
      return;
    }
    if (entry.editor.mid === null || writing) return;
    const { version: at } = entry.ifc.api.file(entry.ifc.mid);
    if (file === entry.editor && (version === at || storedText(writerOf(entry)) === text)) {
      version = at;
      return;
    }
    file = entry.editor;
    version = at;
    read(entry);
  };
  /// Writes a change. What is refused is the last that the person hears.
  const save = (saved: Saved, verb: string): Promise<boolean> =>
    turn(async () => {
      writing++;
      let problem = '';
      try {
        ({ problem } = await commit(app, saveOp(saved), { label: t('clash.title'), verb }));
      } catch (error) {
        problem = wordsOf(error);
      } finally {
        writing--;
      }
      const entry = app.cur();
      if (entry?.editor === file && entry) text = storedText(writerOf(entry));
      if (problem) {
        ST.clashMsg = problem;
        app.status(problem, true);
      }
      changed();
      return !problem;
    });
  const keep = (result: Result, verb: string): Promise<boolean> => {
    if (result === now.result) return Promise.resolve(true);
    now.result = result;
    changed();
    return save({ result }, verb);
  };

  // ---- a run

  const afterRun = async (raw: RawClash[], { rules, tol, told }: { rules: string; tol: number; told?: string }) => {
    load();
    const frame = modelFrame(ST.viewer, app.cur()!);
    const known = new Map<number, ElementFacts>();
    const facts = (key: number) => {
      if (!known.has(key)) known.set(key, infoOf(key));
      return known.get(key)!;
    };
    const hits = toHits(raw, facts, (point) => toIfcPoint(frame, point));
    const compared = carryGroups(now.result, compareRuns(now.result, hits, { at: new Date().toISOString(), posTol: Math.max(tol, 1e-6), rules, tol }));
    // those that are new join the groups that stand, or make the first ones
    const how = compared.groups.find((group) => group.how !== 'hand')?.how as Exclude<How, 'hand'> | undefined;
    now.result = how || !compared.groups.length ? groupBy(compared, how ?? 'element') : compared;
    ST.clashRes = linkRows(raw);
    ST.clashAt = -1;
    now.picked.clear();
    const counts = countsOf(now.result);
    const { approved } = counts;
    const states = (['new', 'active', 'resolved', 'approved'] as const).filter((state) => counts[state]).map((state) => `${counts[state]} ${t(`clash.state.${state}`)}`);
    const said = told !== undefined ? `${told} ${t('clash.remain', { n: ST.clashRes.length - approved })}` : [t('clash.found', { n: ST.clashRes.length }), states.length && `${states.join(', ')}.`].filter(Boolean).join(' ');
    ST.clashMsg = said;
    if (await save({ result: now.result }, 'clash.verb.run')) app.status(said, false, true);
  };
  /// `told` stands before what is left, after fixes were applied.
  const run = async (told?: string) => {
    const entry = app.cur();
    if (!entry || running) return;
    load();
    const set = now.sets.find(({ name }) => name === now.active) ?? STANDARD;
    running = true;
    changed();
    let stopped = false;
    try {
      const answer = await busy({ title: t('clash.running'), cancel: true }, ({ signal, progress }) => {
        signal.addEventListener('abort', () => (stopped = true));
        return runRuleSet(app.models, set, (mi) => ST.viewer.modelMatrix(mi), { signal, progress });
      });
      if (app.cur() !== entry) app.status(t('clash.left'), true);
      else if (!answer.compared) app.status((ST.clashMsg = t('clash.nothing')), true);
      else await afterRun(answer.raw, { rules: set.name, tol: answer.tol, told });
    } catch (error) {
      app.status(stopped ? t('clash.stopped') : wordsOf(error), !stopped);
    } finally {
      running = false;
      changed();
    }
  };

  // ---- showing

  /// The smaller of the two often stands inside the other, which is therefore see-through. Beside a long wall the
  /// place itself comes into sight, not the whole wall.
  const showClash = (row: number) => {
    const clash = ST.clashRes?.[row];
    if (!clash) return;
    const { viewer } = ST;
    ST.clashAt = row;
    const size = ({ min, max }: Box) => Math.hypot(...max.map((value, axis) => value - min[axis]));
    const both = [...viewer.keyBoundsMap([clash.a, clash.b])].sort(([, one], [, other]) => size(one) - size(other));
    const keys = both.map(([key]) => key);
    if (!keys.length) return;
    showOnly(app, keys.slice(0, 1), { ghost: true });
    app.select(keys);
    const [[, { min, max }], [, larger] = both[0]] = both;
    const room = size({ min, max });
    if (size(larger) > FAR_LARGER * room) viewer.frameBounds({ min: min.map((value) => value - room) as Box['min'], max: max.map((value) => value + room) as Box['max'] });
    else viewer.frameKeys(keys);
    changed();
    app.status(t('clash.shown', { a: app.nameOf(clash.a), b: app.nameOf(clash.b) }));
  };
  const showGroup = (id: string) => {
    const group = now.result?.groups.find((each) => each.id === id);
    const ids = new Set(group?.ids);
    const keys = keysOf((now.result?.hits ?? []).filter((hit) => ids.has(hit.id)));
    if (!group || !keys.length) return;
    showOnly(app, keys, { ghost: true });
    app.select(keys, { frame: true });
    app.status(t('clash.group.shown', { name: group.name, n: keys.length }));
  };

  return {
    get now() {
      return now;
    },
    get running() {
      return running;
    },
    load, save, keep, run, afterRun, hitOf, keysOf, showClash, showGroup,
  };
}
