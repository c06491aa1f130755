/// Shows the model in the room through a phone. First the person taps two points of it in the 3D view that they can find
/// in the room; a model keeps them, with how it was lined up last.

import { Matrix4, Vector3 } from 'three';
import { h } from '../../../shell/look/h';
import type { HalvynContext, ModelEntry, Tool } from '../../core/state';
import { getDisplayUnits, lengthHooks } from '../../core/units';
import { writerOf } from '../../core/writer-of';
import { modelFrame, UPRIGHT } from '../saved/model-frame';
import { applySection } from '../section/section-cut';
import { LEAST, loadAlignment, tooClose } from './ar-alignment';
import type { ArHandle, ArKept, ArPoint } from './ar-session';
import { arSupport } from './ar-support';
import './ar.css';

/**
 * Holds the handle of the running room session. It is set once startAR resolves and goes back to
 * null when the session ends; while it is set, go() refuses to start another.
 */
declare module '../../core/state' {
  interface State {
    inRoom?: ArHandle | null;
  }
}

const KEY = 'halvyn.ar';
const FINGER = 12; // px
/**
 * Offsets to probe around a touch: the spot itself, then eight directions 45 degrees apart at
 * length 1. Times FINGER, i = 2 gives a place 12 px below the tap.
 */
const ROUND = [[0, 0], ...Array.from({ length: 8 }, (_, i) => [Math.cos((i * Math.PI) / 4), Math.sin((i * Math.PI) / 4)])];
const MODELS = 30; // whose points are kept

/**
 * One entry per project, its points in the model's own axes. It comes back from storage as plain
 * JSON, so recall() checks its shape before anything uses it.
 */
interface Stored {
  project: string; // GlobalId
  points: { at: number[]; name: string }[];
  kept: ArKept | null;
}

export interface RoomView {
  /// Why this device can't do it, or nothing.
  why(): string;
  open(): void;
}

export function mountRoomView(app: Pick<HalvynContext, 'ST' | 't' | 'status' | 'take' | 'cur' | 'nameOf'>): RoomView {
  const { ST, t } = app;
  const { viewer } = ST;
  const format = (metres: number) => lengthHooks(getDisplayUnits).text(metres * 1000);
  // Asked afresh at each call. More than one touch point marks a tablet that names itself a
  // Macintosh, which arSupport then treats as iOS.
  const support = () => arSupport({ ua: navigator.userAgent, secure: isSecureContext, xr: navigator.xr, standalone: navigator.maxTouchPoints > 1 ? 'touch' : undefined });

  let points: ArPoint[] = [];
  let kept: ArKept | null = null;
  const names = h('output');
  const start = h('button', { type: 'button', class: 'button primary small', onclick: () => void go() }, t('ar.start'));
  const tool: Tool = {
    id: 'view.ar',
    label: t('ar.title'),
    icon: 'augmented-reality',
    options: h('div', { class: 'measure-bar' }, start, names),
    end() {
      viewer.measuring = null;
      viewer.setMeasureOverlay({});
    },
  };

  /// Viewer space to the model's own axes, in which its points stay where they are whatever else is open.
  const upOf = (entry: ModelEntry) => modelFrame(viewer, entry).invert().premultiply(UPRIGHT as Matrix4);

  function show(): void {
    const entry = app.cur();
    if (!entry) return;
    // Points are held in the model's own axes, while the overlay draws in viewer space, hence the
    // inverse.
    const back = upOf(entry).invert();
    viewer.setMeasureOverlay({ points: points.map(({ at }) => at.clone().applyMatrix4(back).toArray()) });
    names.replaceChildren(...points.map(({ name }, at) => h('span', null, t('ar.point', { n: at + 1, where: name }))));
    start.disabled = points.length < 2;
    // The number of points picks the hint: 0, 1 or 2. pick() starts over rather than add a third,
    // so the index stays within the list.
    tool.hint = t(['ar.pick', 'ar.pick.second', 'ar.ready'][points.length]);
    ST.workspace?.refresh();
  }

  /// The corner nearest to a tap. A finger covers what it aims at, so it is looked for round it, too.
  function pointAt(x: number, y: number, touch: boolean) {
    const places = touch ? ROUND.map(([dx, dy]) => [x + dx * FINGER, y + dy * FINGER]) : [[x, y]];
    // A place that hits nothing yields an empty list and drops out, so found may be shorter than
    // places, or empty.
    const found = places.flatMap(([px, py]) => viewer.measureAt(px, py) ?? []);
    // Distance on the screen in pixels, not in the model, because the corner wanted is the one
    // that looks nearest to the finger. A point that can't be projected counts as infinitely far.
    const away = (point: readonly number[]) => {
      const at = viewer.project(point);
      return at ? Math.hypot(at.x - x, at.y - y) : Infinity;
    };
    // A corner wins over other hits, even if the tap itself landed on a face or an edge. Without a
    // corner, the first hit counts, which is the tapped spot if that hit anything.
    return found.filter(({ snap }) => snap === 'vertex').sort((a, b) => away(a.point) - away(b.point))[0] ?? found[0];
  }

  function pick(x: number, y: number, event: PointerEvent): void {
    const entry = app.cur();
    const found = pointAt(x, y, event.pointerType === 'touch');
    if (!entry || !found) return;
    const at = new Vector3().fromArray(found.point).applyMatrix4(upOf(entry));
    const name = t(`ar.where.${found.snap}`, { name: found.key === null ? '' : app.nameOf(found.key) });
    // With two points already chosen, a further tap becomes the first of a new pair; otherwise it
    // is added to what is there.
    const next = [...(points.length > 1 ? [] : points), { at, name }];
    // Refused before points is replaced, so the first point stays and only the second has to be
    // tapped again.
    if (next.length > 1 && tooClose([next[0].at, at])) return app.status(t('ar.pick.close', { least: format(LEAST) }), true);
    points = next;
    kept = null; // it was lined up by others
    show();
  }

  function open(): void {
    const entry = app.cur();
    if (!entry) return;
    const stored = recall(projectOf(entry));
    points = stored?.points.map(({ at, name }) => ({ at: new Vector3().fromArray(at), name })) ?? [];
    kept = stored?.kept ?? null;
    app.take(tool);
    // Set after take(), because this tool's end() clears viewer.measuring and would remove the
    // handler if it ran later.
    viewer.measuring = { move() {}, click: pick };
    show();
  }

  async function go(): Promise<void> {
    const { init } = support();
    const entry = app.cur();
    const [first, second] = points;
    // init is null where the device can't do it, and second is undefined until two points are
    // chosen.
    if (!init || !entry || !second || ST.inRoom) return;
    // Reads points and kept when it is called, so the same function stores the points before the
    // start and each alignment that the session reports later.
    const keep = () => remember({ project: projectOf(entry), points: points.map(({ at, name }) => ({ at: at.toArray(), name })), kept });
    const message = h('p', { 'aria-live': 'polite' });
    // The buttons exist before the session does, so they look up ST.inRoom at the tap and do
    // nothing until it is set.
    const button = (text: string, run: (shown: ArHandle) => void, look = '') =>
      h('button', { type: 'button', class: `button large ${look}`, onclick: () => void (ST.inRoom && run(ST.inRoom)) }, t(text));
    const place = button('ar.place', (shown) => shown.place(), 'primary');
    const check = button('ar.check', (shown) => shown.check());
    const again = button('ar.again', (shown) => shown.again());
    const lens = button('ar.lens', (shown) => shown.setLens(!shown.lens));
    const overlay = h('div', { class: 'ar-overlay' }, button('ar.leave', (shown) => shown.leave()), h('div', { class: 'card' }, message, h('div', { class: 'line' }, place, check, lens, again)));
    document.body.append(overlay);
    // startAR calls this before it returns its handle, so the step and lens have to come from the
    // arguments and not from ST.inRoom.
    const changed = (text: string, { step, lens: on }: Pick<ArHandle, 'step' | 'lens'>) => {
      message.textContent = text;
      // Place serves the steps that need a point, check and lens only the aligned model, and again
      // everything after the first step.
      place.hidden = step === 'aligned';
      check.hidden = lens.hidden = step !== 'aligned';
      again.hidden = step === 'align1';
      lens.setAttribute('aria-pressed', String(on));
    };
    keep();
    start.disabled = true;
    try {
      const { startAR } = await import('./ar-session');
      ST.inRoom = await startAR(viewer, {
        ...{ t, format, overlay, init, kept, changed },
        up: upOf(entry),
        points: [first, second],
        saveAlignment(next) {
          kept = next;
          keep();
        },
        applySection: () => applySection(ST),
        ended() {
          ST.inRoom = null;
          overlay.remove();
          applySection(ST); // as it was before
          app.take(null);
          app.status(t('ar.off'));
        },
      });
    } catch (error) {
      console.warn('The camera view did not start', error);
      // If the session was refused, ended() never runs, so the overlay has to be taken off here.
      // Removing it twice does no harm.
      overlay.remove();
      app.status(t('ar.failed'), true);
    } finally {
      start.disabled = false;
    }
  }

  return {
    why() {
      const { ok, reason } = support();
      return ok ? '' : t(`ar.no.${reason}`);
    },
    open,
  };
}

function projectOf(entry: ModelEntry): string {
  const w = writerOf(entry);
  return w.guidOf(w.index.ofType('IFCPROJECT')[0]) ?? '';
}

/**
 * Missing, unreadable or blocked storage, and JSON that is not a list, all count as nothing
 * remembered. Entries themselves are not checked here.
 */
function all(): Stored[] {
  try {
    const list: unknown = JSON.parse(localStorage.getItem(KEY) ?? '[]');
    return Array.isArray(list) ? list : [];
  } catch {
    return [];
  }
}

/**
 * Rebuilds an entry from checked parts. Each point needs three finite numbers, and unless exactly
 * two points pass, the whole entry counts as absent.
 */
function recall(project: string): Stored | null {
  const found = all().find((each) => each?.project === project);
  const isPlace = (at: unknown): at is number[] => Array.isArray(at) && at.length === 3 && at.every(Number.isFinite);
  const points = Array.isArray(found?.points) ? found.points.filter((point) => isPlace(point?.at)).map(({ at, name }) => ({ at, name: String(name) })) : [];
  if (!found || points.length !== 2) return null;
  const alignment = loadAlignment(found.kept?.alignment);
  const anchor = found.kept?.anchor;
  // Without a usable alignment nothing is kept, not even the anchor. A malformed anchor is dropped
  // alone, and the alignment stays.
  return { project, points, kept: alignment && { alignment, ...(typeof anchor?.id === 'string' && isPlace(anchor.at) && { anchor }) } };
}

function remember(stored: Stored): void {
  try {
    // The newest entry goes first and replaces the project's earlier one, so with 30 models
    // stored, a new one pushes out the one saved longest ago.
    localStorage.setItem(KEY, JSON.stringify([stored, ...all().filter((each) => each?.project !== stored.project)].slice(0, MODELS)));
  } catch {} // a browser without storage starts anew each time
}
