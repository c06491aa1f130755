/// The frame of the active model as the panel works with it: read again after the model changed, solved when the
/// person asks. A result belongs to the state of the model that it was made from; after any change it is out of date.

import { runInSlices } from '../../../base/slices';
import type { ComboReserve, FrameCheck, Joint, ModalAnswer, Motion, PushAnswer, SlabDesign, Solution } from '../../../engines/structure';
import { busy } from '../../../shell/busy/busy';
import { isMetric } from '../../../shell/units/display';
import { commit } from '../../core/commit';
import { inTurn } from '../../core/keep-typing';
import { shortName } from '../../core/names';
import type { HalvynContext, ModelEntry } from '../../core/state';
import { displayUnit } from '../../core/lengths';
import { wordsOf } from '../../core/words-of';
import { writerOf } from '../../core/writer-of';
import { nextTurn } from '../../ifc/api';
import { frameFromFile, readAnalyticalIfc, settingsFromFile, type FileModel } from './analytical-ifc';
import { frameOfElements, withSkipped, type FrameRecord } from './frame';
import { withLateral } from './lateral';
import { readingFrame, type FrameRead } from './read-elements';
import { bySpectrum, motionOf, storiesIn, type QuakeAnswer } from './quake';
import { modesAside, pushAside, reserveAside, shakeAside, solveAside } from './run';
import { writeAnalyticalIfc } from './write-analytical';
import { cleanAnalysis, comboBasis, defaultAnalysis, massesOf, proposedAnalysis, readAnalysis, withMadeCombos, writeAnalysis, type AnalysisSettings } from './settings';

/**
 * Holds the state of the analysis of the active model and the actions that change it. `refresh`
 * brings `now` up to date, and the actions that solve, save or write go through it before they
 * read the settings or the frame. Each answer is stamped with the version of the model it was made
 * from; the getters hide most answers once that version has passed, while `result` stays visible
 * and is reported as stale. One `running` flag lets a single calculation go on at a time, and
 * `changed` is called when the panel has something new to draw.
 */
export type Solved = Extract<Solution, { ok: true }>;

export interface AnalysisResult {
  version: string;
  frame: FrameRecord;
  sol: Solved;
  check: FrameCheck | null; // null without a design code
  joints: Joint[];
  slabs: SlabDesign[];
  ms: number;
}

interface Now {
  version: string; // of the model that the rest was read from
  read: FrameRead | null;
  settings: AnalysisSettings;
  frame: FrameRecord | null;
  labels: ReadonlyMap<string, string>; // what elements are called, by GlobalId; numbered where several share a name
}

/**
 * Gives each element a name that can be told from its neighbours. Elements called Beam, Beam and
 * Column become Beam 1, Beam 2 and Column, numbered in the order of the list. An element without a
 * name takes that of its section.
 */
function labelsOf(elements: readonly { gid: string; name: string; sec?: { name: string } }[]): Map<string, string> {
  const names = elements.map(({ name, sec }) => shortName(name) || sec?.name || '');
  const count = new Map<string, number>();
  // All names are counted before any is given out, because the first of several must already know
  // that it needs a number.
  for (const name of names) count.set(name, (count.get(name) ?? 0) + 1);
  const used = new Map<string, number>();
  return new Map(elements.map(({ gid }, at) => {
    const name = names[at];
    used.set(name, (used.get(name) ?? 0) + 1);
    return [gid, count.get(name)! > 1 ? `${name} ${used.get(name)}` : name];
  }));
}

export interface SwingResult extends Extract<ModalAnswer, { ok: true }> {
  version: string;
  frame: FrameRecord;
}

export type AnalysisSession = ReturnType<typeof analysisSession>;

/// `changed` draws the panel and the picture anew.
export function analysisSession(app: HalvynContext, changed: () => void) {
  const { t } = app;
  const names = { dead: t('frame.case.dead'), live: t('frame.case.live'), both: t('frame.case.dl') };
  // A function and not a value, so the display unit is read at the time of use: metric proposes
  // the one code, other units the other.
  const proposed = () => proposedAnalysis(names, isMetric(displayUnit()) ? 'en' : 'asce-aisc');
  // Built anew on each call, so that no two states share settings or labels.
  const nothing = (): Now => ({ version: '', read: null, settings: defaultAnalysis(names), frame: null, labels: new Map() });
  const turn = inTurn();
  let now = nothing();
  let result: AnalysisResult | null = null;
  let problem = ''; // why the last run gave nothing
  let swing: SwingResult | null = null;
  let quake: QuakeAnswer | null = null;
  let reserve: { version: string; rows: ComboReserve[] } | null = null;
  let push: (Extract<PushAnswer, { ok: true }> & { version: string }) | null = null;
  let record: { name: string; motion: Motion } | null = null; // of the ground, as long as the page is open
  let running = false;

  // The model comes before the space and the state of its file after it, as in `2 17`. `refresh`
  // splits at the space to see whether the model itself changed, so the first part must not
  // contain one.
  const versionOf = ({ mi, ifc }: ModelEntry) => `${mi} ${ifc.api.file(ifc.mid).version}`;
  // Empty when no model is open or its editor has no file; callers take that as nothing to
  // analyse.
  const version = (): string => {
    const entry = app.cur();
    return entry && entry.editor.mid !== null ? versionOf(entry) : '';
  };

  // A frame stored in the file is used only when the reading found neither elements nor slabs;
  // otherwise the frame is made from what is drawn, and what was skipped is added to it.
  const build = ({ name }: ModelEntry, read: FrameRead, settings: AnalysisSettings, file: FileModel | null): FrameRecord =>
    file && !read.elements.length && !read.slabs.length ? frameFromFile(file, settings, name.replace(/\.ifc$/i, '')) : withSkipped(frameOfElements(read.elements, settings, { name: name.replace(/\.ifc$/i, ''), walls: read.walls, slabs: read.slabs }), read.skipped);

  /// Reads the model when it changed. Only the newest call goes through.
  let asked = 0;
  const refresh = async (): Promise<boolean> => {
    // Each call takes the next number. A call that finds a higher number after waiting has been
    // overtaken and must not touch the state.
    const mine = ++asked;
    const entry = app.cur();
    const at = version();
    // With no model the result is cleared as well, and false tells the caller to stop.
    if (!entry || !at) {
      now = nothing();
      result = null;
      problem = '';
      changed();
      return false;
    }
    // Nothing is read or drawn when the state is already that of the model.
    if (now.version === at) return true;
    try {
      const read = await runInSlices(readingFrame(writerOf(entry)), async () => {
        await nextTurn();
        // Throwing between slices is the way to break off a reading that is no longer wanted. The
        // catch below decides whether that means giving up or starting over.
        if (mine !== asked || version() !== at) throw new Error('The model changed.');
      });
      // A newer call may also have come in during the last slice, after the final look at the
      // number.
      if (mine !== asked) return false;
      const file = readAnalyticalIfc(writerOf(entry));
      // Saved settings come first, then those drawn from the load cases in the file, then a
      // proposal. Without the test for cases, a file that has none would still override the
      // proposal.
      const settings = readAnalysis(writerOf(entry), names) ?? (file?.cases.length ? settingsFromFile(file, proposed()) : proposed());
      // From `2 17` to `2 18` the result stays and counts as stale; from `2 17` to `3 1` it is
      // dropped, since it would show another model's frame.
      if (now.version.split(' ')[0] !== at.split(' ')[0]) result = null; // of another model
      const frame = withLateral(build(entry, read, settings, file), settings);
      // Elements and slabs are numbered in one list, so a beam and a slab with the same name get
      // different labels too.
      const labels = labelsOf([...frame.elements, ...read.slabs]);
      const called = <E extends { gid: string }>(each: E) => ({ ...each, name: labels.get(each.gid)! });
      const named = { ...read, elements: frame.elements.map(called), slabs: read.slabs.map(called) };
      // The state is replaced as a whole, so code that kept the earlier object still sees a
      // consistent one. Rows of the totals take the new label where their member has one and keep
      // their own otherwise.
      now = { version: at, read: named, settings, frame: { ...frame, elements: named.elements, slabs: frame.slabs.map(called), totals: frame.totals.map((total) => ({ ...total, rows: total.rows.map((row) => ({ ...row, label: labels.get(row.member) ?? row.label })) })) }, labels };
      problem = '';
    } catch (error) {
      if (mine !== asked) return false;
      // The model changed during the reading and no newer call has come, so this call must read
      // again itself. Other errors go on to the caller.
      if (version() !== at) return refresh();
      throw error;
    }
    changed();
    return true;
  };

  /// Keeps changed settings as one undo step; `label` is a text key.
  const save = (change: (settings: AnalysisSettings) => AnalysisSettings, label: string): Promise<boolean> =>
    turn(async () => {
      // The change has to be applied to the present settings; on older ones it would undo what was
      // saved in between.
      if (!(await refresh())) return false;
      let next = cleanAnalysis(change(now.settings), names);
      // made combinations follow the cases and the code
      if (next.combos.some(({ limit }) => limit) && comboBasis(next) !== comboBasis(now.settings)) next = withMadeCombos(next);
      // Settings that come out the same are not written, which avoids an undo step without effect.
      // It still counts as success.
      if (JSON.stringify(next) === JSON.stringify(now.settings)) return true;
      const { problem: refused } = await commit(app, writeAnalysis(JSON.stringify(next)), { label: t(label), verb: 'frame.ui.undo-changed' });
      if (refused) app.status(refused, true);
      // Reads the model back after the write, so `now` holds what was stored and not what was
      // intended.
      await refresh();
      return !refused;
    });

  const run = async (): Promise<void> => {
    const entry = app.cur();
    // The flag is shared with `during`, so a solve can't start while modes, an earthquake or a
    // push is being worked out.
    if (!entry || running) return;
    running = true;
    problem = '';
    changed();
    const start = performance.now();
    let stopped = false;
    try {
      if (!(await refresh()) || !now.frame) return;
      // Taken before the wait, because `now` may be replaced while the worker runs. The result
      // gets the version it started from, so a change in the meantime makes it stale.
      const { frame, settings, version: at } = now;
      const { sol, check, joints, slabs } = await busy({ title: t('frame.ui.running'), cancel: true }, ({ signal, progress }) => {
        // The flag tells a stop by the person from a failure, as both arrive in the catch below.
        signal.addEventListener('abort', () => (stopped = true));
        return solveAside({ model: frame.model, options: { secondOrder: settings.secondOrder }, design: settings.design }, { signal, progress });
      });
      if (sol.ok) {
        // A check, joints or slabs that failed don't spoil the solution; they are stored as null
        // or as empty lists.
        result = { version: at, frame, sol, check: check?.ok ? check : null, joints: joints?.ok ? joints.joints : [], slabs: slabs?.ok ? slabs.slabs : [], ms: Math.round(performance.now() - start) };
        const { counts } = result.check ?? {};
        // The sentence on checked members is left out for a frame of slabs alone.
        const said = counts && frame.model.members.length ? ` ${t('frame.des.checked', { n: counts.checked, bad: counts.failed, skip: counts.notChecked })}` : '';
        app.status(t('frame.ui.ran', { n: frame.model.members.length, dofs: sol.dofs, ms: result.ms }) + said, false, true);
      } else {
        // A frame that can't be solved takes the earlier result away. A stop or a thrown error
        // leaves it in place.
        result = null;
        problem = errorText(sol.error, frame);
        app.status(problem, true);
      }
    } catch (error) {
      // A stop isn't a problem, so it is told in the status but not kept.
      if (!stopped) problem = wordsOf(error);
      app.status(stopped ? t('frame.ui.stopped') : problem, !stopped);
    } finally {
      // Runs on the early returns above as well; without it the flag would stay set and block
      // later runs.
      running = false;
      changed();
    }
  };

  /// Writes the frame into the file as a structural analysis model. What was worked out still counts.
  const writeModel = async (): Promise<void> => {
    if (!(await refresh()) || !now.frame) return;
    // Both are kept from before the write, to tell afterwards which answers were up to date.
    const [fresh, before] = [now, version()];
    const { problem: refused } = await commit(app, writeAnalyticalIfc(now.frame), { label: t('frame.ui.model'), verb: 'frame.ui.undo-written' });
    if (refused) return void app.status(refused, true);
    const after = version();
    // Only a result that was current is moved to the new version. One that was already stale must
    // stay so.
    if (result?.version === before) result = { ...result, version: after };
    if (swing?.version === before) swing = { ...swing, version: after };
    // Writing the analysis model doesn't change the frame it was made from, so the state is
    // carried over and the next refresh needn't read everything again.
    now = { ...fresh, version: after };
    changed();
  };

  /// Runs what takes a while; whatever stops it is told.
  const during = async (work: () => Promise<boolean>): Promise<void> => {
    if (running) return;
    running = true;
    problem = '';
    changed();
    try {
      await work();
    } catch (error) {
      // Recognises a stop by the error itself, the `AbortError` that an abort without a reason of
      // its own gives.
      const stopped = error instanceof DOMException && error.name === 'AbortError';
      if (!stopped) problem = wordsOf(error);
      app.status(stopped ? t('frame.ui.stopped') : problem, !stopped);
    } finally {
      running = false;
      changed();
    }
  };

  /// Finds the lowest modes of the frame as it is now. Whether there are any.
  const findModes = async (): Promise<boolean> => {
    // Runs without setting the flag itself, so that `runQuake` can call it from inside `during`.
    // Called through `runModes` there, it would return at once because the flag is already set.
    if (!(await refresh()) || !now.frame) return false;
    const { frame, settings, version: at } = now;
    const found = await busy({ title: t('frame.fem.running'), cancel: true }, ({ signal, progress }) => modesAside({ model: frame.model, modes: { n: settings.fem.modes, masses: massesOf(settings) } }, { signal, progress }));
    // A search that fails clears the earlier modes. The frame is kept with the modes, so that an
    // earthquake is worked out on the one they belong to.
    swing = found.ok ? { ...found, version: at, frame } : null;
    if (found.ok) app.status(t('frame.fem.ran', { n: found.rows.length, dofs: found.dofs }), false, true);
    else app.status((problem = errorText(found.error, frame)), true);
    return found.ok;
  };
  const runModes = () => during(findModes);

  /// Asks the modes for an earthquake, and finds them first where they are missing.
  const runQuake = (kind: QuakeAnswer['kind']) => during(async () => {
    // Modes of the present version are used again; otherwise they are found first, and a failure
    // there ends the run. The order matters: the version may be compared only after the refresh.
    if (!(await refresh()) || (swing?.version !== version() && !(await findModes())) || !swing) return false;
    const { settings } = now;
    const { frame, version: at } = swing;
    // The spectrum needs only the modes and the settings, so it is worked out here without a
    // worker.
    if (kind === 'spectrum') {
      quake = bySpectrum(frame, swing, settings, at);
      if (!quake) app.status(t('frame.quake.none'), true);
      return !!quake;
    }
    // Depending on the settings there may be no motion to apply, for instance when no record has
    // been loaded; then the person is told and nothing is started.
    const shake = motionOf(settings, record?.motion ?? null);
    if (!shake) {
      app.status(t('frame.quake.no-record'), true);
      return false;
    }
    const { rows, total, swings, dofs } = swing;
    // The list of mode shapes is sent empty; the request carries `swings` with the rows and totals
    // instead.
    const request = { shake: { nodes: frame.model.nodes, modes: { ok: true as const, rows, total, modes: [], swings, dofs }, stories: storiesIn(frame), ...shake, axis: settings.quake.axis, xi: settings.quake.xi } };
    const { dt, roof, shear, ends, stories } = await busy({ title: t('frame.quake.running'), cancel: true }, ({ signal, progress }) => shakeAside(request, { signal, progress }));
    // The base shear over time is stored as `pull` and `shear` is left out. The report relies on
    // that to print the peak.
    quake = { kind, version: at, frame, ends, stories, dt, roof, pull: shear };
    return true;
  });

  /// How much more each combination of the result bears.
  const runReserve = () => during(async () => {
    // Works only on a result that matches the model as it is. It doesn't solve again, and ends
    // quietly when there is no such result.
    if (!result || result.version !== version()) return false;
    const { frame, sol, version: at } = result;
    reserve = { version: at, rows: await busy({ title: t('frame.res.running'), cancel: true }, ({ signal, progress }) => reserveAside({ model: frame.model, reserve: sol, design: now.settings.design }, { signal, progress })) };
    return true;
  });

  /// Pushes the frame sideways until it gives way.
  const runPush = () => during(async () => {
    if (!(await refresh()) || !now.frame) return false;
    const { frame, settings, version: at } = now;
    // The push takes its axis from the earthquake settings and its masses from the same function
    // as the modes.
    const found = await busy({ title: t('frame.push.running'), cancel: true }, ({ signal, progress }) => pushAside({ model: frame.model, push: { axis: settings.quake.axis, masses: massesOf(settings), design: settings.design } }, { signal, progress }));
    // A frame without weight gets a text of its own, since the general wording is about members
    // and nodes.
    if (found.ok) push = { ...found, version: at };
    else app.status((problem = found.error.code === 'no-weight' ? t('frame.push.no-weight') : errorText(found.error, frame)), true);
    return found.ok;
  });

  const labelOf = (gid: string): string => now.labels.get(gid) ?? gid;

  const errorText = ({ code, message, node, member, dof, set }: Extract<Solution, { ok: false }>['error'], { model }: FrameRecord): string => {
    const at = model.nodes.find(({ id }) => id === node);
    // An error may name only a node. The first member that ends there is then used to point to a
    // drawn element.
    const near = at && model.members.find(({ i, j }) => i === node || j === node);
    const ref = model.members.find(({ id }) => id === member)?.from?.ref ?? near?.from?.ref;
    const way = dof === undefined ? '' : t(`frame.ui.way.${dof}`);
    // When an unstable place can't be traced to an element, a text that names none is chosen:
    // `frame.err.unstable.some`.
    const key = `frame.err.${code}${code === 'unstable' && !ref ? '.some' : ''}`;
    return t(key, { member: ref ? labelOf(ref) : '', way, message, set: set ? nameOfSet(set) : '' });
  };
  // Cases are searched before combinations, and an unknown id is shown as it is.
  const nameOfSet = (id: string): string => [...now.settings.cases, ...now.settings.combos].find((each) => each.id === id)?.name ?? id;

  return {
    // Getters are needed because the variables behind them are replaced; plain properties would
    // keep the values from the time the session was made.
    get now() {
      return now;
    },
    // Given out even when out of date, so whoever shows it has to look at `stale` too.
    get result() {
      return result;
    },
    /// The modes of the present state of the model, or null.
    get swing() {
      return swing?.version === version() ? swing : null;
    },
    get problem() {
      return problem;
    },
    get running() {
      return running;
    },
    /// Whether the result is of another state of the model than the one shown.
    get stale() {
      // Having no result isn't stale. The version is compared at each reading, so an edit shows
      // without a refresh.
      return result !== null && result.version !== version();
    },
    get quake() {
      return quake?.version === version() ? quake : null;
    },
    get reserve() {
      return reserve?.version === version() ? reserve.rows : null;
    },
    get push() {
      return push?.version === version() ? push : null;
    },
    // Not tied to a version: the ground motion stays usable when the model changes or another one
    // is opened.
    get record() {
      return record;
    },
    keepRecord(loaded: NonNullable<typeof record>) {
      record = loaded;
    },
    refresh, save, run, runModes, runQuake, runPush, runReserve, writeModel, labelOf,
  };
}
