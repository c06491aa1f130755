/// Measuring in the 3D view: distances between two points, areas of flat faces, and the gap between two open
/// ends of pipe and duct runs. It holds the view's pointer until it ends; the values stand beside what was
/// measured and follow the camera.

import { dispose, type Dispose } from '../../../base/dispose';
import { icon, iconNames } from '../../../shell/icons/icon';
import { h } from '../../../shell/look/h';
import type { HalvynContext, Tool } from '../../core/state';
import type { IfcEditor } from '../../model/editor';
import { getDisplayUnits, lenMark } from '../../core/units';
import { axisSnap, distance, fmtArea, fmtLength, ifcDelta, orthoPoint, type Point3, type ScreenPoint } from './measure';
import type { MeasureHit } from '../picking';
import './measure.css';

export type MeasureMode = 'distance' | 'area' | 'runends';

interface Result {
  text?: string;
  lines?: string[];
}
/**
 * take() makes the distance and area kinds. `kind` decides what redrawMeasure() draws and where
 * placeMeasureLabels() puts the value. `tris` holds nine numbers per triangle, three corners of x,
 * y and z.
 */
export type Measurement = Result &
  (
    | { kind: 'distance'; a: Point3; b: Point3; value: number; delta: Point3 }
    | { kind: 'area'; tris: number[]; center: Point3; value: number }
    | { kind: 'point'; a: Point3; label: string; geo?: { lonlat: number[]; text: string } }
  );

/**
 * Lives on ST.meas while the tool holds the pointer and is null after it ends, so functions that
 * can run at other times check for that first.
 */
export interface Measuring {
  mode: MeasureMode;
  a: Point3 | null; // the first point of a distance
  first?: RunEnd; // or the first of two run ends
  items: Measurement[]; // oldest first
  hover: (MeasureHit & { end?: RunEnd }) | null;
}

/// An open end of a pipe, duct, tray or cable run, or a connection of equipment.
export interface RunEnd {
  point: Point3; // model coordinates
  kind: string;
  name?: string;
  ownerName?: string;
  run?: unknown;
  system?: string;
  /**
   * Filled in by runEnds() from `point`. measureHit() relies on it, so ends must come from there
   * and not straight from the source.
   */
  p?: Point3; // viewer space
}

/// What building services bring for measuring between run ends.
export interface RunEndSource {
  collectEnds(editor: IfcEditor): RunEnd[];
  toViewer(point: Point3): Point3;
  /**
   * Null means that the two ends fit; otherwise `why` picks the note that runEndLines() adds.
   */
  compareEnds(a: RunEnd, b: RunEnd): { why: 'kind' | 'shape' | 'size' } | null;
  heightDifference(a: RunEnd, b: RunEnd): number; // mm
  nearestEnd(ends: RunEnd[], cursor: ScreenPoint, project: (p: Point3) => ScreenPoint | null, px: number): { end: RunEnd } | null;
  sizeText(end: RunEnd): string;
  systemLabel(kind: string, system: string): string;
}

declare module '../../core/state' {
  interface State {
    meas?: Measuring | null;
    measureTools?: MeasureTools;
    measureInPlan?(): void; // where the person works in a plan
    /**
     * Either of these two squares a distance to the axes: the first is switched by the button and
     * outlasts the tool, the second follows the shift key of the latest pointer event.
     */
    measOrtho?: boolean;
    measShift?: boolean;
    runEndSource?: RunEndSource;
    pc?: { has(): boolean } | null; // the loaded point cloud
  }
}

/**
 * The buttons are made in this order, and syncMeasureBar() finds each one by its index here.
 */
const MODES: MeasureMode[] = ['distance', 'area', 'runends'];
const ICONS = iconNames('angle', 'copy', 'ruler-measure', 'trash');
const RUN_END = 16; // px
/**
 * 0.98 is the cosine of about 11.5 degrees, so a view tilted less than that from the vertical
 * counts as looking down.
 */
const DOWN = 0.98; // of its length that a looking direction's upright part takes when it looks straight down

export interface MeasureTools {
  measureOn(kind?: MeasureMode): void;
  redrawMeasure(): void;
  syncMeasureBar(): void;
  measureHit(x: number, y: number): Measuring['hover'];
  runEnds(): RunEnd[];
  endName(end: RunEnd): string;
  runEndLines(a: RunEnd, b: RunEnd, item: { value: number; delta: Point3 }): string[];
  dispose: Dispose;
}

type App = Pick<HalvynContext, 'ST' | 't' | 'status' | 'take' | 'stage'>;

/**
 * Builds the bar and the labels once; measureOn() then hands the pointer to this tool. A move sets
 * `hover` and redraws, a click goes through take() into `items`, and everything drawn is made anew
 * from ST.meas. The label callback stays registered between uses, until dispose().
 */
export function mountMeasuring(app: App): MeasureTools {
  const { ST, t } = app;
  const { viewer } = ST;
  const labels = h('div', { class: 'measure-labels' });
  const tool = (name: (typeof ICONS)[number], label: string, run: () => void) =>
    h('button', { class: 'icon-button small', type: 'button', 'aria-label': label, 'data-tip': label, onclick: run }, icon(name, 'small'));

  const modes = MODES.map((mode) => h('button', { type: 'button', onclick: () => setMode(mode) }, t(`measure.${mode}`)));
  const ortho = tool('angle', t('measure.ortho'), () => {
    ST.measOrtho = !ST.measOrtho;
    syncMeasureBar();
  });
  const output = h('output');
  const copy = tool('copy', t('measure.copy'), () => void copyPosition());
  // Only finished items go; a first point already set stays and can still be completed.
  const clear = tool('trash', t('measure.clear'), () => {
    if (ST.meas) ST.meas.items = [];
    redrawMeasure();
    syncMeasureBar();
  });
  const bar = h('div', { class: 'measure-bar' }, h('div', { class: 'segments' }, modes), ortho, output, copy, clear);

  const holds: Tool = {
    id: 'measure',
    label: t('measure.title'),
    icon: 'ruler-measure',
    options: bar,
    // Clears the state and the viewer's callbacks together: the callbacks read ST.meas without a
    // check and must not outlive it.
    end() {
      ST.meas = null;
      app.status(''); // what to click
      viewer.measuring = null;
      viewer.setMeasureOverlay({});
      labels.remove();
      app.stage.view3d.classList.remove('measuring');
    },
  };

  function measureOn(kind: MeasureMode = 'distance'): void {
    // Something to measure has to be there: a model view or a loaded point cloud. Otherwise the
    // current tool keeps the pointer.
    if (!viewer || (ST.mode !== 'ifc' && !ST.pc?.has())) return;
    // whatever held the pointer ends, placing and painting among it
    app.take(holds);
    // Set after app.take(), so that an end() run by it can't wipe the new state. Earlier items are
    // not carried over.
    ST.meas = { mode: kind, a: null, items: [], hover: null };
    app.stage.view3d.classList.add('measuring');
    viewer.measuring = {
      move(x, y, event) {
        // Stored before measureHit(), which reads it to choose between squaring and axis snapping.
        ST.measShift = event.shiftKey;
        ST.meas!.hover = measureHit(x, y);
        redrawMeasure();
      },
      click(x, y, event) {
        ST.measShift = event.shiftKey;
        take(x, y);
      },
    };
    tellMode(kind);
  }

  /// Says what to click in a mode, and shows the state anew.
  function tellMode(mode: MeasureMode): void {
    // Only the distance mode has a key without a suffix; the hint is set before the workspace
    // refreshes. The status line shows it without its square brackets.
    holds.hint = t(mode === 'distance' ? 'measure.start' : `measure.start.${mode}`);
    app.status(holds.hint.replace(/[[\]]/g, ''));
    ST.workspace?.refresh();
    syncMeasureBar();
    redrawMeasure();
  }

  function setMode(mode: MeasureMode): void {
    const { meas } = ST;
    if (!meas) return;
    // Drops a half-finished distance, since a point picked in one mode must not pair with one from
    // another. Finished items stay.
    Object.assign(meas, { mode, a: null, first: undefined, hover: null });
    tellMode(mode);
  }

  function measureHit(x: number, y: number): Measuring['hover'] {
    const { meas } = ST;
    const project = (point: Point3) => viewer.project(point);
    // Run ends are the only targets in this mode: without one within reach of the cursor there is
    // no hit, even over a face.
    if (meas?.mode === 'runends') {
      const found = ST.runEndSource?.nearestEnd(runEnds(), { x, y }, project, RUN_END);
      return found ? { key: null, point: found.end.p!, snap: 'runend', face: null, end: found.end } : null;
    }
    const hit = viewer.measureAt(x, y);
    // The first point, areas and true corners are taken as found. Only the second point of a
    // distance is adjusted below, and a corner wins even over squaring.
    if (!hit || !meas?.a || meas.mode !== 'distance' || hit.snap === 'vertex') return hit;
    if (ST.measOrtho || ST.measShift) {
      // Cloned because sub() changes the vector it is called on, which would move the camera. Y is
      // up here: a camera 10 above its target and 1 aside gives 10 / 10.05, about 0.995, and
      // counts as looking down; 3 aside gives about 0.96 and doesn't.
      const away = viewer.camera.position.clone().sub(viewer.controls.target);
      return { ...hit, point: orthoPoint(meas.a, hit.point, away.y > DOWN * away.length()), snap: 'ortho' };
    }
    const point = axisSnap(meas.a, hit.point, { x, y }, project);
    // Getting the same point object back means that no axis was near enough, so the hit keeps its
    // own kind of snap.
    return point === hit.point ? hit : { ...hit, point, snap: 'axis' };
  }

  // Works out the hit afresh instead of using `hover`, so a click counts without a move before it.
  // An area needs one click, a distance two; a click that hits nothing changes nothing.
  function take(x: number, y: number): void {
    const { meas } = ST;
    const hit = measureHit(x, y);
    if (!meas || !hit) return;
    if (meas.mode === 'area') {
      if (!hit.face) return;
      const { tris, area } = hit.face;
      meas.items.push({ kind: 'area', tris, center: middleOf(tris), value: area, text: t('measure.result.area', { a: fmtArea(area) }) });
    } else if (!meas.a) {
      meas.a = hit.point;
      // Undefined outside the run end mode, which is how the second click knows whether to write
      // the run end lines or the plain distance.
      meas.first = hit.end;
    } else {
      const between = { value: distance(meas.a, hit.point), delta: ifcDelta(meas.a, hit.point) };
      const lines = meas.first && hit.end ? runEndLines(meas.first, hit.end, between) : [distanceText(between)];
      meas.items.push({ kind: 'distance', a: meas.a, b: hit.point, ...between, lines });
      Object.assign(meas, { a: null, first: undefined });
    }
    syncMeasureBar();
    redrawMeasure();
  }

  const distanceText = ({ value, delta }: { value: number; delta: Point3 }) => {
    const [dx, dy, dz] = delta.map((part) => fmtLength(Math.abs(part)));
    return t('measure.result.distance', { d: fmtLength(value), dx, dy, dz });
  };

  // Pointer moves ask for the ends again and again, so the last list is kept until the model or
  // the length of either change list differs.
  let known: { version: string; ends: RunEnd[] } | null = null;
  function runEnds(): RunEnd[] {
    const { editor, runEndSource: source } = ST;
    if (ST.mode !== 'ifc' || !editor || !source) return [];
    const version = [editor.mid, editor.changes.length, editor.undone.length].join();
    if (known?.version === version) return known.ends;
    let ends: RunEnd[] = [];
    // A failure is logged and leaves an empty list, which is kept for this version as well, so the
    // error doesn't repeat on every move.
    try {
      ends = source.collectEnds(editor).map((end) => ({ ...end, p: source.toViewer(end.point) }));
    } catch (error) {
      console.error(error);
    }
    known = { version, ends };
    return ends;
  }

  // Puts together kind, system and own name, then the size after a comma. Needs ST.runEndSource to
  // be set.
  function endName(end: RunEnd): string {
    const source = ST.runEndSource!;
    const known = ['pipe', 'duct', 'tray', 'conduit', 'cable', 'equipment'].includes(end.kind);
    const kind = t(`measure.runends.kind.${known ? end.kind : 'other'}`);
    const own = end.ownerName || end.name || '';
    // The system stands in only where a pipe or duct end of a run has no name of its own.
    const system = !own && end.run && end.system && /^(pipe|duct)$/.test(end.kind) ? source.systemLabel(end.kind, end.system) : '';
    // Avoids saying the kind twice: with the kind "Pipe", a name such as "Pipe 12" stands alone,
    // while "Riser 12" becomes "Pipe Riser 12".
    const named = own.toLowerCase().startsWith(kind.toLowerCase()) ? '' : kind;
    const name = [named, system, own].filter(Boolean).join(' ').trim();
    const size = source.sizeText(end);
    return size ? `${name}, ${size}` : name;
  }

  function runEndLines(a: RunEnd, b: RunEnd, item: { value: number; delta: Point3 }): string[] {
    const source = ST.runEndSource!;
    const rise = source.heightDifference(a, b);
    // Less than half a millimetre counts as level: 0.3 gives "same", -20 gives "down" with 20 as
    // its height. The word carries the sign, so the number is shown without one.
    const height = Math.abs(rise) < 0.5 ? 'same' : rise > 0 ? 'up' : 'down';
    const unlike = source.compareEnds(a, b);
    const said = (end: RunEnd) => source.sizeText(end) || endName(end);
    return [
      distanceText(item),
      t(`measure.runends.height.${height}`, { h: lenMark(Math.abs(rise), getDisplayUnits()) }),
      t('measure.runends.between', { a: endName(a), b: endName(b) }),
      ...(unlike ? [t(`measure.runends.note.${unlike.why}`, { a: said(a), b: said(b) })] : []),
    ];
  }

  // Shows the newest item only. `lines` goes before `text`, and with no items the output is
  // emptied and the clear button hidden.
  function syncMeasureBar(): void {
    const last = ST.meas?.items.at(-1);
    ortho.setAttribute('aria-pressed', String(!!ST.measOrtho));
    MODES.forEach((mode, at) => {
      modes[at].setAttribute('aria-pressed', String(mode === ST.meas?.mode));
      modes[at].hidden = mode === 'runends' && !ST.runEndSource;
    });
    output.replaceChildren(...(last?.lines ?? (last?.text ? [last.text] : [])).map((line) => h('span', null, line)));
    output.dataset.tip = (last?.lines ?? []).join('\n');
    copy.hidden = !(last?.kind === 'point' && last.geo);
    clear.hidden = !last;
  }

  async function copyPosition(): Promise<void> {
    const last = ST.meas?.items.at(-1);
    if (last?.kind !== 'point' || !last.geo) return;
    await navigator.clipboard.writeText(last.geo.text);
    app.status(t('measure.copied'), false, true);
  }

  // Rebuilds the whole overlay from the state, so it has to be called after each change to the
  // items, the first point or the hover.
  function redrawMeasure(): void {
    const { meas } = ST;
    if (!meas) return;
    const lines: [Point3, Point3][] = [];
    const points: Point3[] = [];
    const faces: number[][] = [];
    for (const item of meas.items) {
      if (item.kind === 'area') faces.push(item.tris);
      else points.push(item.a);
      if (item.kind !== 'distance') continue;
      points.push(item.b);
      lines.push([item.a, item.b]);
    }
    if (meas.a) {
      points.push(meas.a);
      // A preview from the first point to the cursor, not yet an item.
      if (meas.hover) lines.push([meas.a, meas.hover.point]);
    }
    const area = meas.mode === 'area';
    if (area && meas.hover?.face) faces.push(meas.hover.face.tris);
    // In the area mode the face under the cursor is already among `faces`, so no hover mark is
    // passed.
    viewer.setMeasureOverlay({ lines, points, faces, hover: area ? null : meas.hover });
    placeMeasureLabels();
  }

  // Runs after each frame, and from redrawMeasure() too, so that the labels follow the camera and
  // show new values at once.
  function placeMeasureLabels(): void {
    const { meas } = ST;
    if (!meas) return;
    // the canvas may have gone to another pane
    const host = viewer.canvas.parentElement;
    if (labels.parentElement !== host) host?.append(labels);
    const area = viewer.canvas.getBoundingClientRect();
    const texts: { text: string; at: Point3; hover?: boolean }[] = meas.items.map((item) => {
      if (item.kind === 'area') return { text: fmtArea(item.value), at: item.center };
      if (item.kind === 'point') return { text: item.label, at: item.a };
      // A distance is labelled halfway between its ends, in viewer space and not on the screen.
      return { text: fmtLength(item.value), at: item.a.map((value, axis) => (value + item.b[axis]) / 2) as Point3 };
    });
    if (meas.hover && meas.mode !== 'area') texts.push({ text: t(`measure.snap.${meas.hover.snap}`), at: meas.hover.point, hover: true });
    const made = texts.flatMap(({ text, at, hover }) => {
      const place = viewer.project(at);
      // A point without a place on the screen gets no label in this frame.
      if (!place) return [];
      // Values are centred on their point; the snap hint is moved aside so that the cursor doesn't
      // cover it.
      const shift = hover ? '1.4rem, 1.2rem' : '-50%, -50%';
      const style = `transform:translate(${Math.round(place.x - area.left)}px,${Math.round(place.y - area.top)}px) translate(${shift})`;
      return [h('span', { class: hover ? 'hover' : '', style }, text)];
    });
    labels.replaceChildren(...made);
  }

  viewer.afterFrame.add(placeMeasureLabels);
  return {
    measureOn,
    redrawMeasure,
    syncMeasureBar,
    measureHit,
    runEnds,
    endName,
    runEndLines,
    dispose: dispose(
      () => viewer.afterFrame.delete(placeMeasureLabels),
      () => labels.remove(),
    ),
  };
}

/// The middle of some triangles, weighted by their size.
function middleOf(tris: readonly number[]): Point3 {
  const sum: Point3 = [0, 0, 0];
  let total = 0;
  for (let t = 0; t < tris.length; t += 9) {
    const u = [0, 1, 2].map((k) => tris[t + 3 + k] - tris[t + k]);
    const v = [0, 1, 2].map((k) => tris[t + 6 + k] - tris[t + k]);
    // The length of the cross product is twice the area. The factor also goes into `total` and
    // cancels out: areas 1 and 3 with middles at x = 0 and 4 give (0 * 2 + 4 * 6) / 8 = 3.
    const area = Math.hypot(u[1] * v[2] - u[2] * v[1], u[2] * v[0] - u[0] * v[2], u[0] * v[1] - u[1] * v[0]);
    for (let k = 0; k < 3; k++) sum[k] += ((tris[t + k] + tris[t + 3 + k] + tris[t + 6 + k]) / 3) * area;
    total += area;
  }
  // With no triangles, or only ones without area, dividing by 1 gives the origin instead of NaN.
  return sum.map((value) => value / (total || 1)) as Point3;
}
