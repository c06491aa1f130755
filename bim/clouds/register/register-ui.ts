/// The window in which scans are registered: their list at the left, a flat view of all of them, and at the right
/// what places the chosen one. It lies over the application while it is open, and keeps its scans when it closes.

import { type Dispose, dispose } from '../../../base/dispose';
import { sha256 } from '../../../base/sha256';
import type { CloudInfo } from '../../../formats/clouds/read';
import { ask } from '../../../shell/dialogs/dialog';
import { menu } from '../../../shell/dialogs/menu';
import { mountMessages } from '../../../shell/dialogs/message';
import { followDrawing } from '../../../shell/drawing/pointer';
import type { Host } from '../../../shell/files/host';
import { icon, iconNames } from '../../../shell/icons/icon';
import { h } from '../../../shell/look/h';
import { onSpaceChange } from '../../../shell/look/space';
import { t } from '../../../shell/texts/i18n';
import { wordsOf } from '../../core/words-of';
import { takeUnit } from '../locate';
import { openCloudFile } from '../read-cloud';
import { FlatCanvas, type Mark } from './flat-canvas-ui';
import { pickAt, type ViewName, VIEWS } from './flat-view';
import { lengthText } from './lengths';
import { focusPlace, placePanel, type PlacePanel } from './place-panel-ui';
import type { Refined } from './refine';
import { LIMIT, type Scan, Session } from './register';
import { apply, type Point, transformPts } from './rigid';
import { TooManyPoints } from './scan-export';
import { fitInWorker, writeInWorker } from './work';
import './register.css';

export interface RegisterOptions {
  root: HTMLElement;
  /**
   * `finished` goes with work that has come to an end, a stop by the user included; texts about
   * work still going on set neither flag.
   */
  status(text: string, isError?: boolean, finished?: boolean): void;
  /// Shows a file as the application's open cloud.
  openRegistered(file: File): unknown;
  host: Pick<Host, 'openFile' | 'download'>;
}

/// What belongs to a scan only while the window holds it.
export interface Kept {
  file: File;
  info: CloudInfo;
  hidden: boolean;
  points: Float64Array; // shown ones, in place, relative to the session's origin
  fit: Refined | null; // the last one, while the scan stands where it brought it
}

/**
 * Null while nothing is being picked. A pair goes from 'source' to 'target' and carries the first
 * point along; a typed one ends after its source, because its target is entered in the panel.
 */
type Picking = { step: 'source'; typed: boolean } | { step: 'target'; source: Point } | null;

const BUDGET = 2_000_000;
/**
 * The scans share this evenly, up to SHOWN_EACH: nine scans still show 100,000 points each, twelve
 * show 900,000 / 12 = 75,000 each.
 */
const SHOWN = 900_000; // points of all scans together
const SHOWN_EACH = 100_000;
const HEAD = 65_536; // bytes that tell files apart
const ENDINGS = ['.las', '.laz', '.e57', '.ply', '.pcd', '.ptx', '.pts', '.xyz', '.json'];

const amount = (count: number) => count.toLocaleString('en-US');

/**
 * The window is built at the first opening and then used again. Its scans, the chosen one and the
 * export setting live in that one closure, which is why they are still there after closing.
 */
export function installRegister(options: RegisterOptions): { open(): void } {
  let window: { open(): void } | null = null;
  return {
    open() {
      window ??= createWindow(options);
      window.open();
    },
  };
}

function createWindow({ root, status, openRegistered, host }: RegisterOptions): { open(): void } {
  let session = new Session();
  // Runs parallel to `session.scans`: one index means the same scan in both. Whatever adds to one
  // or replaces it must do the same to the other without an await in between, or points, files and
  // placements get mixed up.
  let kept: Kept[] = [];
  // Stays 0 while there are no scans, so what reads the chosen scan in `refresh` and `drawFlat`
  // has to cope with undefined.
  let chosen = 0; // the scan that is placed
  let pick: Picking = null;
  // Set exactly as long as `run` has a job: it is both the sign that the window is busy and the
  // handle by which the stop button, Escape and closing end the job.
  let running: AbortController | null = null;
  let every = false; // exports read all points anew

  const iconButton = (name: string, label: string, run: () => void) =>
    h('button', { type: 'button', class: 'icon-button', 'aria-label': label, 'data-tip': label, onclick: run }, icon(name));
  // True from `root.append` to `element.remove`, so it also tells a job that has just ended
  // whether its window is still there.
  const open = () => element.isConnected;

  // ---- parts of the window

  const views = h('div', { class: 'segments', role: 'group', 'aria-label': t('reg.view') });
  for (const name of Object.keys(VIEWS) as ViewName[]) {
    views.append(h('button', { type: 'button', 'data-view': name, onclick: () => showView(name) }, t(`reg.view.${name}`)));
  }
  const projects = h('button', { type: 'button', class: 'button quiet opens', onclick: () => void projectMenu() }, t('reg.project'), icon('chevron-down', 'small'));
  const exports = h('button', { type: 'button', class: 'button quiet opens', onclick: () => void exportMenu() }, t('reg.export'), icon('chevron-down', 'small'));
  const showing = h('button', { type: 'button', class: 'button primary', onclick: () => showRegistered() }, icon('cube', 'small'), t('reg.show3d'));
  const bar = h(
    'header',
    { class: 'bar' },
    h('span', { class: 'mark' }, icon('layers-intersect')),
    h('h1', { class: 'name', id: 'register-title' }, t('reg.title')),
    h('span', { class: 'grow' }),
    views,
    iconButton('maximize', t('reg.fit.view'), () => flat.fit()),
    h('span', { class: 'grow' }),
    projects,
    exports,
    showing,
    iconButton('x', t('reg.close'), () => close()),
  );
  const list = h('ul', { class: 'scan-list', 'aria-label': t('reg.scans') });
  // Read when a file is added, so another number changes nothing about the scans that are already
  // here.
  const budget = h('input', { class: 'input', inputMode: 'numeric', value: amount(BUDGET), size: 10 });
  const adding = () => void addFromPicker();
  const left = h(
    'aside',
    { class: 'panel scans', 'aria-label': t('reg.scans') },
    h('div', { class: 'heading' }, h('h2', null, t('reg.scans')), iconButton('plus', t('reg.add'), adding)),
    list,
    h('label', { class: 'field row budget', 'data-tip': t('reg.budget.tip') }, h('span', null, t('reg.budget')), budget),
  );
  const canvas = h('canvas', { class: 'scan-canvas', tabIndex: 0, role: 'img', 'aria-label': t('reg.title') });
  const empty = h(
    'div',
    { class: 'empty' },
    icon('layers-intersect', 'large'),
    h('p', null, t('reg.empty')),
    h('button', { type: 'button', class: 'button primary', onclick: adding }, icon('plus', 'small'), t('reg.add')),
    h('p', { class: 'muted' }, t('reg.drop')),
  );
  const hint = h('p', { class: 'hint', 'aria-hidden': 'true', hidden: true }); // the status line says it too
  const right = h('aside', { class: 'panel placing', 'aria-label': t('reg.placing') });
  const messages = h('div', { class: 'messages' });
  const progress = h('progress', { class: 'progress', max: 1, 'aria-label': t('reg.title') });
  const work = h('div', { class: 'line work', hidden: true }, progress, h('button', { type: 'button', class: 'button small', onclick: () => running?.abort() }, t('reg.stop')));
  const element = h(
    'dialog',
    { class: 'register-window', 'aria-labelledby': 'register-title' },
    bar,
    h('div', { class: 'body' }, left, h('div', { class: 'flat-pane' }, canvas, hint, empty), right),
    h('footer', { class: 'status' }, messages, work),
  );
  const flat = new FlatCanvas(canvas);

  // ---- work that takes its time

  /// Runs one piece of work at a time, with its progress and a way to stop it. Gives nothing when it failed.
  const run = async <T>(job: (signal: AbortSignal, part: (fraction: number | null) => void) => Promise<T>): Promise<T | undefined> => {
    // A second job is turned away, not queued. Its caller gets undefined, just as after a failure.
    if (running) {
      status(t('reg.why.busy'), true);
      return undefined;
    }
    const own = (running = new AbortController());
    // Without a value the bar shows that something is going on but not how far it is; it stays so
    // until the job reports its first fraction.
    progress.removeAttribute('value');
    work.hidden = false;
    refresh();
    try {
      // The await matters: if the promise were returned as it is, a rejection would pass by the
      // catch, and the finally block would declare the window idle while the job still runs.
      return await job(own.signal, (fraction) => (fraction === null ? progress.removeAttribute('value') : (progress.value = fraction)));
    } catch (error) {
      // The signal is asked, not the kind of error: whatever a job throws once it has been stopped
      // counts as the stop.
      if (own.signal.aborted) status(t('reg.stopped'), false, true);
      else status(error instanceof TooManyPoints ? t('reg.export.toomany') : wordsOf(error), true);
      return undefined;
    } finally {
      // Must come before `refresh`, which reads it to tell the buttons and the panel whether they
      // are busy.
      running = null;
      work.hidden = true;
      refresh();
    }
  };

  // ---- scans

  const addFromPicker = async () => {
    const files = await host.openFile([{ description: t('reg.files'), extensions: ENDINGS }], true);
    await addFiles(await Promise.all(files.map((file) => file.file())));
  };

  const addFiles = async (files: readonly File[]) => {
    const scans = files.filter(({ name }) => !/\.json$/i.test(name));
    if (scans.length) {
      const wrong: string[] = []; // said again in the end, when the files behind it have covered it
      // One job for all files, so that one stop ends the whole row; scans added before it stay. A
      // file that fails is noted and the next one gets its turn.
      await run(async (signal, part) => {
        for (const file of scans) {
          try {
            wrong.push(...(await addScan(file, signal, part)));
          } catch (error) {
            if (signal.aborted) throw error;
            wrong.push(wordsOf(error));
            status(wordsOf(error), true);
          }
        }
      });
      if (wrong.length) status(wrong.join(' '), true);
      // The share of shown points shrinks as scans are added, and those added earlier were placed
      // with a larger one. With the final count all of them get the same limit.
      for (const [n] of kept.entries()) place(n);
      // Goes to the first scan that still needs a placement, unless another than the first is
      // already chosen. When none is left, findIndex gives -1 and the first stays chosen.
      if (!chosen) chosen = Math.max(0, kept.findIndex((_, n) => !session.placed(n)));
      refresh();
      flat.fit();
    }
    // a project is given to the scans that are here, so it comes last
    for (const file of files) if (!scans.includes(file)) await openProject(file);
  };

  /// Gives what is wrong with the scan, though it was added.
  const addScan = async (file: File, signal: AbortSignal, part: (fraction: number) => void): Promise<string[]> => {
    const { name, size } = file;
    status(t('reg.reading', { file: name }));
    // The budget is read by its digits alone, so "2,000,000" gives 2000000. An empty field gives
    // 0, and the default takes its place.
    const { info, cloud } = await openCloudFile(file, {
      budget: Number(budget.value.replace(/\D/g, '')) || BUDGET,
      signal,
      progress(fraction) {
        part(fraction);
        status(t('reg.loading', { name, pct: Math.round(fraction * 100) }));
      },
    });
    await takeUnit(info, cloud);
    const head = sha256(new Uint8Array(await file.slice(0, HEAD).arrayBuffer())).slice(0, 32);
    // Taken before the new scan joins the session: for the very first scan it is undefined, and no
    // scan has its unit compared with itself.
    const first = session.scans[0]?.cloud;
    session.addScan({ name, size, head, cloud });
    kept.push({ file, info, hidden: false, points: new Float64Array(), fit: null });
    // Needs the entry pushed just before, both to store the points in and to count this scan in
    // `kept.length`.
    place(kept.length - 1);
    refresh();
    flat.fit();
    status(t('reg.added', { name, kept: amount(cloud.n), read: amount(cloud.read) }), false, true);
    const missing = cloud.notes.map(({ key, fill }) => `${name}: ${t(key, fill)}`);
    return first?.unit && cloud.unit && first.unit !== cloud.unit ? [...missing, t('reg.units', { a: first.unit, b: cloud.unit, name })] : missing;
  };

  /// Makes the shown points of a scan anew: the first of its working points, which are spread over all of it.
  const place = (n: number, local = session.local(n)) => {
    const { work: points } = session.scans[n];
    // Counted in points, while the array holds three numbers for each: 75,000 points are its first
    // 225,000 numbers. A scan with fewer points is shown whole, since `subarray` stops at the end.
    const most = Math.min(SHOWN_EACH, Math.floor(SHOWN / kept.length));
    kept[n].points = transformPts(points.subarray(0, most * 3), local);
  };

  // Drops the last ending only: "hall.north.e57" becomes "hall.north", and a name without a dot
  // stays as it is.
  const title = ({ name }: Scan) => name.replace(/\.[^.]+$/, '');

  // Builds all items anew, so the focused button goes away with the old ones; `refresh` remembers
  // the place before and restores it after.
  const drawList = () => {
    list.replaceChildren(
      ...session.scans.map((scan, n) => {
        const { hidden } = kept[n];
        // The first scan is the one the others are placed against, so it never counts as open. The
        // others show the error of their last placement, or that they still need one.
        const state = n === 0 ? t('reg.state.fixed') : scan.how ? lengthText(scan.how.rms, scan.cloud.unit) : t('reg.state.open');
        const name = h('button', { type: 'button', class: 'choose', 'data-tip': `${scan.name}, ${amount(scan.cloud.n)}`, onclick: () => choose(n) }, h('i', { class: 'swatch', style: `background: ${flat.colourOf(n)}` }), h('span', null, title(scan)), h('em', { class: scan.how || !n ? '' : 'todo' }, state));
        const label = t(hidden ? 'reg.show' : 'reg.hide', { name: title(scan) });
        const eye = h('button', { type: 'button', class: 'icon-button small', 'aria-label': label, 'data-tip': label }, icon(hidden ? 'eye-off' : 'eye', 'small'));
        eye.onclick = () => {
          kept[n].hidden = !hidden;
          refresh();
        };
        return h('li', { class: hidden ? 'item hidden' : 'item', 'aria-current': String(n === chosen) }, name, eye);
      }),
    );
  };

  const choose = (n: number) => {
    // A pick that has begun belongs to the scan chosen until now. If it were kept, its source
    // point would end up in a pair of the new one.
    chosen = n;
    pick = null;
    refresh();
  };

  // ---- the flat view

  const showView = (name: ViewName) => {
    flat.view = name;
    refresh();
    flat.fit();
  };

  /// The scans that the present step picks from.
  const allowed = (n: number) => !kept[n].hidden && (!pick || (pick.step === 'source') === (n === chosen));

  const drawFlat = () => {
    // Hidden scans drop out, but `colour` keeps the index in the session, so a scan has the same
    // colour here as in the list. During a pick, those that can't be picked from step back.
    flat.scans = kept.flatMap(({ points, hidden }, n) => (hidden ? [] : [{ points, colour: n, quiet: !!pick && !allowed(n) }]));
    // Drawing is relative to the session's origin: with an origin of 5000 along an axis, 5012.5
    // becomes 12.5. `clicked` adds the origin again.
    const local = (point: ArrayLike<number>) => [0, 1, 2].map((k) => point[k] - session.origin[k]);
    const scan = session.scans[chosen];
    // `p` is stored as the scan was scanned, so `scan.M` brings it to where the scan stands now.
    // The line to the target is left out while a target has missing numbers or the scan has no
    // placement it could be measured by.
    const marks: Mark[] = (scan?.pairs ?? []).map(({ p, target }, n) => ({ at: local(apply(scan.M, p)), label: String(n + 1), to: target?.every(Number.isFinite) && session.placed(chosen) ? local(target) : null }));
    // The source just picked is no pair yet, but already shows the number it will get: after two
    // pairs it is marked 3.
    if (pick?.step === 'target') marks.push({ at: local(apply(scan.M, pick.source)), label: String(marks.length + 1), strong: true });
    flat.marks = kept[chosen]?.hidden ? [] : marks;
    canvas.classList.toggle('picking', !!pick);
    hint.hidden = !pick;
    hint.textContent = pick && (pick.step === 'source' ? t('reg.pairs.pick_source', { name: title(scan) }) : t('reg.pairs.pick_target'));
    flat.render();
  };

  const clicked = (x: number, y: number) => {
    if (!pick) return;
    // Keyed by the index in the session, so `found.scan` can be used there directly although some
    // scans are left out.
    const from = new Map(kept.flatMap(({ points }, n) => (allowed(n) ? [[n, points] as const] : [])));
    const found = pickAt(from, flat.view, flat.camera, flat.size, x, y);
    // A click beside the points leaves the pick as it is, and the user can try again.
    if (!found) return status(t('reg.pairs.nopoint'), true);
    // The source must be stored as scanned, so it comes from the working points; the target must
    // be where the other scan stands, so it comes from the placed ones. One index fits both,
    // because the shown points are the first of the working points in the same order.
    const own = pick.step === 'source' ? session.scans[found.scan].work : kept[found.scan].points;
    const point = [0, 1, 2].map((k) => own[found.point * 3 + k] + session.origin[k]) as [number, number, number];
    if (pick.step === 'source' && !pick.typed) {
      pick = { step: 'target', source: point };
      status(t('reg.pairs.pick_target'));
    } else {
      const typed = pick.step === 'source';
      // A typed pair goes in without a target. It is the last of the list, which is why the panel
      // then edits number `n - 1`, and only after `refresh` has shown it the new pair.
      session.addPair(chosen, pick.step === 'target' ? pick.source : point, pick.step === 'target' ? point : null);
      pick = null;
      const n = session.pairs(chosen).length;
      status(typed ? t('reg.pairs.typed_hint') : t('reg.pairs.added', { n }), false, !typed);
      refresh();
      if (typed) panel.editTarget(n - 1);
      return;
    }
    refresh();
  };

  // ---- placing

  const startPicking = (typed: boolean) => {
    // A pair needs a second scan in view to pick its target from. A typed target doesn't, so that
    // way stays open with a single scan.
    if (!typed && !kept.some(({ hidden }, n) => n !== chosen && !hidden)) return status(t('reg.pairs.nothing'), true);
    // `allowed` leaves hidden scans out, so a hidden one would offer nothing to click on.
    kept[chosen].hidden = false;
    pick = { step: 'source', typed };
    status(t('reg.pairs.pick_source', { name: title(session.scans[chosen]) }));
    refresh();
    // The arrow keys, plus, minus and F work only with the focus on the canvas, so the view can be
    // moved between the clicks.
    canvas.focus({ preventScroll: true });
  };
  const stopPicking = () => {
    pick = null;
    status('');
    refresh();
  };

  /// After the chosen scan got another placement.
  const moved = (fit: Refined | null = null) => {
    // Without a fit the last result is dropped: after solving pairs or taking back, its numbers
    // would describe a placement the scan no longer has.
    kept[chosen].fit = fit;
    kept.forEach((_, n) => (n === chosen || !chosen) && place(n)); // the first takes the others with it
    refresh();
  };

  const solve = () => {
    const scan = session.scans[chosen];
    try {
      const { rms, used } = session.solvePairs(chosen);
      moved();
      // Brings the newly placed scan into view, unless the user has already moved the view.
      if (!flat.moved) flat.fit();
      status(t('reg.pairs.solved', { name: title(scan), n: used, rms: lengthText(rms, scan.cloud.unit) }), false, true);
    } catch (error) {
      status(wordsOf(error), true);
    }
  };

  const fit = async () => {
    // The list stays usable while the worker runs, so the scan is held on to here; `chosen` may
    // point elsewhere by the time the result comes.
    const n = chosen;
    const scan = session.scans[n];
    const errors: number[] = [];
    const fitted = await run((signal) =>
      fitInWorker(session.fitInput(n), signal, (error, M) => {
        errors.push(error);
        status(t('reg.fit.running', { name: title(scan), rms: lengthText(error, scan.cloud.unit) }));
        panel.spark(errors);
        // Moves only the drawn points. The session keeps the old placement until `takeFit`, so a
        // stopped fit has nothing to undo there.
        place(n, [...M]);
        drawFlat();
      }),
    );
    // `moved` works on the chosen scan, so the one that was fitted has to be chosen again first.
    chosen = n;
    // Stopped or failed: places the points by the session again, which removes the rounds shown so
    // far, and keeps the earlier result, since that placement still holds.
    if (!fitted) return moved(kept[n].fit);
    session.takeFit(n, fitted);
    moved(fitted);
    status(t('reg.fit.done', { name: title(scan), rms: lengthText(fitted.rms, scan.cloud.unit) }), false, true);
  };

  const takeBack = () => {
    // Ctrl+Z comes here without passing a button of the panel, so a running job and an empty
    // history have to be caught here.
    if (running || !session.scans[chosen]?.hist.length) return;
    session.takeBack(chosen);
    moved();
  };

  // `refresh` is wrapped because it is declared further down; naming it directly would throw while
  // the window is being built. `drawFlat` already exists at this point.
  const panel: PlacePanel = placePanel(right, { solve, fit: () => void fit(), takeBack, startPicking, stopPicking, refresh: () => refresh(), redraw: drawFlat });

  // ---- projects

  const projectMenu = () =>
    menu(projects, '', [
      { label: t('reg.project.open'), icon: 'folder-open', why: running ? t('reg.why.busy') : '', action: () => void openProjectFile() },
      { label: t('reg.project.save'), icon: 'device-floppy', why: why(), action: () => void saveProject() },
      { label: t('reg.project.anew'), icon: 'trash', why: why(), line: true, action: () => void startAnew() },
    ]);
  const openProjectFile = async () => {
    const [file] = await host.openFile([{ description: t('reg.project'), extensions: ['.json'] }]);
    if (file) await openProject(await file.file());
  };
  const saveProject = async () => {
    const name = `${title(session.scans[0])}.wjscans.json`;
    const saved = await host.download(JSON.stringify(session.toProject(), null, 1), name, 'application/json');
    if (saved) status(t('reg.project.saved', { file: saved }), false, true);
  };
  const openProject = async (file: File) => {
    // Dropped and added files get here without the menu, so its check for a running job has to be
    // repeated.
    if (running) return status(t('reg.why.busy'), true);
    // Asked before the text is read and parsed, so a file that is too big costs nothing.
    if (file.size > LIMIT.project) return status(t('reg.project.big'), true);
    let project: ReturnType<typeof Session.checkProject>;
    try {
      project = Session.checkProject(JSON.parse(await file.text()));
    } catch (error) {
      // Broken JSON ends up here as well as a project that is refused. Only an error that carries
      // a `why` adds its reason in brackets.
      const reason = (error as { why?: string }).why;
      return status(`${t('reg.project.bad')}${reason ? ` (${reason})` : ''}`, true);
    }
    const { matched, missing } = session.applyProject(project);
    // The project may have changed the placement of each scan, so earlier fits are dropped and all
    // shown points made anew.
    kept.forEach((each, n) => {
      each.fit = null;
      place(n);
    });
    refresh();
    flat.fit();
    if (!missing.length) return status(t('reg.project.opened', { n: matched.length }), false, true);
    // These indices count the scans of the project file, not those of the session, where the
    // missing ones have no entry.
    const names = missing.map((n) => project.scans[n].file.name).join(', ');
    status(t('reg.project.partial', { matched: matched.length, total: project.scans.length, names }), true);
  };
  const startAnew = async () => {
    const answer = await ask(t('reg.project.anew'), t('reg.project.anew.ask', { n: kept.length }), [
      { id: 'keep', label: t('reg.project.keep') },
      { id: 'anew', label: t('reg.project.anew'), kind: 'danger' },
    ]);
    if (answer !== 'anew') return;
    // Replaced together with `kept` to keep the indices in step; `choose` then returns to 0, drops
    // a pick and redraws. The budget and the export setting stay.
    session = new Session();
    kept = [];
    choose(0);
    status('');
  };

  // ---- export

  const why = () => (running ? t('reg.why.busy') : kept.length ? '' : t('reg.why.none'));
  const exportMenu = () =>
    menu(exports, '', [
      { label: t('reg.export.las'), why: why(), action: () => void exportAs('las') },
      { label: t('reg.export.e57'), why: why(), action: () => void exportAs('e57') },
      { label: t('reg.export.all'), line: true, checked: every, action: () => (every = !every) },
    ]);

  // Filled while `write` runs and read by `said` afterwards. It is emptied inside the job, so that
  // a call turned away as busy leaves the list of the running one alone.
  const unread: string[] = []; // files that could not be read again
  const write = (kind: 'las' | 'e57') =>
    run((signal, part) => {
      unread.length = 0;
      const file = `registered.${kind}`;
      const { length } = kept;
      status(t('reg.export.writing', { file }));
      // Takes the coordinate system from the first scan, so there must be one: the callers make
      // sure of it through `why`.
      return writeInWorker({
        kind,
        name: t('reg.export.name'),
        system: kept[0].info,
        scans: session.registered().map((scan, n) => ({ ...scan, name: title(session.scans[n]), file: every ? kept[n].file : null })),
        signal,
        progress(scan, fraction) {
          // Scans count alike whatever their size: halfway through the third of four, the bar
          // stands at (2 + 0.5) / 4 = 0.625.
          part((scan + fraction) / length);
          // A fraction of 0 marks the beginning of a scan, so its name is said then and not at
          // each step.
          if (every && !fraction) status(t('reg.export.reading', { name: session.scans[scan].name }));
        },
        unread: (_, error) => unread.push(wordsOf(error)),
      });
    });

  // Files that could not be read turn the message into an error, though the export itself was
  // written.
  const said = (key: string, values: Record<string, unknown>) => status([t(key, values), ...unread].join('. '), unread.length > 0, !unread.length);
  const exportAs = async (kind: 'las' | 'e57') => {
    const written = await write(kind);
    if (!written) return;
    const file = `registered.${kind}`;
    const saved = await host.download(written.blob, file, 'application/octet-stream');
    if (saved) said('reg.export.done', { file: saved, n: amount(written.count) });
  };

  const showRegistered = async () => {
    // The button is only marked as disabled, so that its tip can still say why; clicks arrive all
    // the same and are answered here.
    if (why()) return status(why(), true);
    const written = await write('las');
    // The window may have been closed in the meantime; then the result is dropped and no cloud
    // opens unasked.
    if (!written || !open()) return;
    close();
    said('reg.export.shown', { n: amount(written.count) });
    try {
      // Awaited so that a failure while opening also reaches the catch and is told to the user.
      await openRegistered(new File([written.blob], 'registered.las'));
    } catch (error) {
      status(wordsOf(error), true);
    }
  };

  // ---- the whole

  const refresh = () => {
    empty.hidden = kept.length > 0;
    element.classList.toggle('without', !kept.length);
    for (const button of views.children) button.setAttribute('aria-pressed', String((button as HTMLElement).dataset.view === flat.view));
    showing.setAttribute('aria-disabled', String(!!why()));
    showing.dataset.tip = why();
    const focus = focusPlace(list);
    drawList();
    focus();
    panel.show(session, chosen, { busy: !!running, picking: pick && (pick.step === 'source' && pick.typed ? 'typed' : 'pair'), fit: kept[chosen]?.fit ?? null, name: kept.length ? title(session.scans[chosen]) : '' });
    drawFlat();
  };

  element.addEventListener('keydown', (event) => {
    // Keeps keys pressed in the window from the listeners of the application beneath it.
    event.stopPropagation();
    // In a text field Ctrl+Z belongs to the text, not to the placement of the scan.
    const typing = event.target instanceof HTMLInputElement;
    // Escape works in steps: first it ends a pick, then a running job, and only when there is
    // neither does it close the window.
    if (event.key === 'Escape' && (pick || running)) {
      event.preventDefault(); // else it closes the window
      if (pick) stopPicking();
      else running?.abort();
    } else if ((event.ctrlKey || event.metaKey) && event.key.toLowerCase() === 'z' && !typing) {
      event.preventDefault();
      // With Ctrl, Meta or Alt held, keys are left to the browser, such as its own zoom on plus
      // and minus.
      takeBack();
    } else if (event.target === canvas && !event.ctrlKey && !event.metaKey && !event.altKey) {
      const step = { ArrowLeft: [60, 0], ArrowRight: [-60, 0], ArrowUp: [0, 60], ArrowDown: [0, -60] }[event.key];
      if (step) flat.panBy(step[0], step[1]);
      else if (event.key === '+' || event.key === '-') flat.zoomAt(event.key === '+' ? 1.25 : 0.8, flat.size.width / 2, flat.size.height / 2);
      else if (event.key.toLowerCase() === 'f') flat.fit();
    }
  });
  // the application would else open them
  for (const name of ['dragenter', 'dragover', 'dragleave'] as const) {
    element.addEventListener(name, (event) => {
      // A browser permits a drop only where dragover has been prevented.
      event.preventDefault();
      event.stopPropagation();
    });
  }
  element.addEventListener('drop', (event) => {
    event.preventDefault();
    event.stopPropagation();
    // The files are copied into an array at once, because the browser empties the transfer when
    // the event is over.
    void addFiles([...(event.dataTransfer?.files ?? [])]);
  });

  let leave: Dispose = () => {};
  const close = () => {
    element.close();
    // The dialog's own close event comes later, so the cleaning up is done here directly; when the
    // event arrives, `ended` finds the element gone and returns.
    ended();
  };
  const ended = () => {
    if (!open()) return;
    // Closing stops a running job, but the session and its scans stay for the next opening.
    running?.abort();
    pick = null;
    leave();
    element.remove();
  };
  element.addEventListener('close', ended); // by Escape

  return {
    open() {
      if (open()) return;
      root.append(element);
      // Throws for a dialog that is not in the document, so the element has to be appended first.
      element.showModal();
      // Also reports once when it begins to observe, which gives the first drawing its size. After
      // that a view the user has moved is kept, and an untouched one is fitted to the new size.
      const sized = new ResizeObserver(() => (flat.moved ? flat.render() : flat.fit()));
      sized.observe(canvas);
      // What lives only while the window is open is gathered here, to be released in one go by
      // `ended`; the next opening sets it up again.
      leave = dispose(
        mountMessages(messages),
        followDrawing(flat, { click: clicked, move: () => {}, leave: () => {} }),
        () => sized.disconnect(),
        onSpaceChange(() => flat.theme()),
      );
      // Changes of the look are not heard while the window is closed, so the colours are taken
      // anew at each opening.
      flat.theme();
      refresh();
      (kept.length ? canvas : (empty.querySelector('button') as HTMLElement)).focus({ preventScroll: true });
    },
  };
}

iconNames('eye', 'eye-off');
