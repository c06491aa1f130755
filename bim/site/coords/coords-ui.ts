/// Coordinates on the screen: the project origin and the survey point as marks in both views, and in the corner of
/// each view what the coordinates under the pointer are.

import { dispose, type Dispose } from '../../../base/dispose';
import type { Point } from '../../../base/plane';
import { h } from '../../../shell/look/h';
import { t } from '../../../shell/texts/i18n';
import { displayUnit } from '../../core/lengths';
import type { ModelEntry } from '../../core/state';
import type { Level } from '../../model/levels';
import { apply, type Matrix, type Vec3 } from '../../ifc/geometry/math';
import type { Marker } from '../../plan/canvas/marks';
import type { Viewer3D } from '../../view3d/viewer';
import { fileToViewer, viewerToFile } from '../georef/ifc-geo';
import { onGeoCrs, readGeoCrs } from '../systems/geo-setting';
import { keepChoice, keptChoice } from './kept';
import { levelFor, levelLine, mapText, planMarkers, planToFile, readMarkers, readout, surveyWhere, type Markers } from './marks';
import './coords.css';

export interface CoordsHost {
  viewer: Viewer3D;
  plan: HTMLElement; // the panes that the readouts stand in
  view3d: HTMLElement;
  entry(): ModelEntry | null;
  levels(): readonly Level[];
  what(key: number): string; // an element in words
  onToggle(): void;
}

export interface Coords {
  readonly on: boolean;
  toggle(on?: boolean): void;
  /// Reads the marks of the current model again.
  modelChanged(): void;
  /// Places the marks of the 3D view again.
  render(): void;
  /// Says what is under the pointer of the plan: its level, and with a point its coordinates.
  plan(point: Point | null, level: Level | null, matrix: Matrix | null, key?: number | null): void;
  planMarkers(matrix: Matrix | null): Marker[];
  dispose: Dispose;
}

const DODGE_PAD = 12; // px between the pointer and a readout
const LONGEST_WAIT = 500; // ms between two looks under the pointer

export function mountCoords(host: CoordsHost): Coords {
  const { viewer } = host;
  let on = keptChoice() ?? false;
  let marks: Markers | null = null;
  let levels: readonly Level[] = [];
  let also: ((at: readonly number[]) => string) | null = null; // the same in the system that the person reads
  let pointer: { x: number; y: number } | null = null;
  let next = 0; // when the next look is allowed
  let frame = 0;
  const layer = h('div', { class: 'coords-marks', 'aria-hidden': 'true' });
  host.view3d.append(layer);
  const boxes = { plan: readoutBox(host.plan), view3d: readoutBox(host.view3d) };
  let shown: { element: HTMLElement; at: Vec3 }[] = [];

  const place = () => {
    const entry = host.entry();
    return entry && { api: entry.ifc.api, mid: entry.ifc.mid, placed: viewer.modelMatrix(entry.mi) };
  };

  const modelChanged = () => {
    const entry = on ? host.entry() : null;
    try {
      marks = entry && readMarkers(entry);
      levels = entry ? host.levels() : [];
    } catch {
      [marks, levels] = [null, []];
    }
    also = null;
    const [now, system] = [marks, readGeoCrs()];
    if (now?.georef && system !== 'file') {
      void import('./also-in')
        .then(({ alsoIn }) => alsoIn(now.georef!, system))
        .then((text) => marks === now && (also = text), () => {}); // without its catalogue the line is missing
    }
    boxes.view3d.show(marks ? [t('coords.hint3d')] : []);
    boxes.plan.show([]);
    const mark = (kind: Marker['kind'], at: Vec3) => ({ at, element: h('div', { class: `coords-mark ${kind}` }, h('i'), h('span', null, t(`coords.${kind}`))) });
    shown = !marks ? [] : marks.same ? [mark(marks.survey ? 'both' : 'origin', marks.origin)] : [mark('origin', marks.origin), mark('survey', marks.survey!.at)];
    const where = marks ? surveyWhere(marks, displayUnit()) : '';
    for (const { element } of shown) {
      const survey = !element.classList.contains('origin');
      element.title = [t(element.classList.contains('survey') ? 'coords.survey.title' : 'coords.origin.title'), survey && where && t('coords.survey.where', { where })].filter(Boolean).join(' ');
    }
    layer.replaceChildren(...shown.map(({ element }) => element));
    render();
  };

  const render = () => {
    const at = place();
    layer.hidden = !on || !marks || !at;
    if (layer.hidden || !marks || !at) return;
    const toView = fileToViewer(at);
    const { left, top, width, height } = host.view3d.getBoundingClientRect();
    for (const { element, at: point } of shown) {
      const page = viewer.project(apply(toView, ...(point.map((mm) => mm / marks!.unitMm) as Vec3)));
      const [x, y] = page ? [page.x - left, page.y - top] : [-1, -1];
      element.hidden = !(x >= 0 && y >= 0 && x <= width && y <= height);
      if (!element.hidden) element.style.translate = `${x.toFixed(1)}px ${y.toFixed(1)}px`;
    }
  };

  /// The map position of a point in file millimetres.
  const mapLines = (at: readonly number[]): string[] => {
    if (!marks?.georef) return [];
    const { georef, unitMm } = marks;
    return [mapText(georef, at, unitMm, displayUnit()), also?.(at.map((mm) => mm / unitMm)) ?? ''];
  };

  /// Looking for the element under the pointer is the costly part: it waits four times as long as it took.
  const look = () => {
    frame = 0;
    const at = place();
    if (!on || !marks || !at || !pointer) return;
    if (performance.now() < next) return void (frame = requestAnimationFrame(look));
    if (viewer.hitsPending) return;
    const start = performance.now();
    const hit = viewer.hitAt(pointer.x, pointer.y);
    next = performance.now() + Math.min(LONGEST_WAIT, 4 * (performance.now() - start));
    const { unitMm } = marks;
    const floor = apply(fileToViewer(at), 0, 0, (levels[0]?.elevation ?? 0) / unitMm)[1];
    const point = hit?.point ?? viewer.planePoint(pointer.x, pointer.y, levels.length ? floor : 0)?.toArray();
    if (!point) return;
    const file = apply(viewerToFile(at), point[0], point[1], point[2]).map((each) => each * unitMm);
    const level = levelFor(levels, file[2]);
    const units = displayUnit();
    boxes.view3d.show([hit ? host.what(hit.id) : '', level ? levelLine(level, units) : '', readout(file, units), ...mapLines(file)]);
  };
  const over = (event: PointerEvent) => {
    pointer = { x: event.clientX, y: event.clientY };
    if (on) frame ||= requestAnimationFrame(look);
  };
  const out = () => {
    pointer = null;
    if (marks) boxes.view3d.show([t('coords.hint3d')]);
  };
  viewer.canvas.addEventListener('pointermove', over);
  viewer.canvas.addEventListener('pointerleave', out);
  viewer.afterFrame.add(render);
  const offSystem = onGeoCrs(modelChanged);

  return {
    get on() {
      return on;
    },
    toggle(to = !on) {
      on = to;
      keepChoice(on);
      modelChanged();
      host.onToggle();
    },
    modelChanged,
    render,
    plan(point, level, matrix, key = null) {
      if (!on || !marks || !level) return boxes.plan.show([]);
      const units = displayUnit();
      const name = levelLine(level, units);
      if (!point || !matrix) return boxes.plan.show([name]);
      const at = planToFile(matrix, point);
      boxes.plan.show([key === null ? '' : host.what(key), name, readout(at.slice(0, 2), units), ...mapLines(at)]);
    },
    planMarkers: (matrix) => (on && marks && matrix ? planMarkers(marks, matrix) : []),
    dispose: dispose(
      offSystem,
      () => cancelAnimationFrame(frame),
      () => viewer.canvas.removeEventListener('pointermove', over),
      () => viewer.canvas.removeEventListener('pointerleave', out),
      () => void viewer.afterFrame.delete(render),
      () => layer.remove(),
      boxes.plan.remove,
      boxes.view3d.remove,
    ),
  };
}

/// A box in the corner of a pane. It keeps its width while the numbers in it change, and goes to the other end of its
/// side rather than cover what the person points at.
function readoutBox(pane: HTMLElement) {
  const element = h('div', { class: 'coords-box', hidden: true });
  let width = 0;
  const makeWay = ({ clientX: x, clientY: y }: PointerEvent) => {
    if (element.hidden) return;
    const { left, right, top, bottom } = element.getBoundingClientRect();
    if (x > left - DODGE_PAD && x < right + DODGE_PAD && y > top - DODGE_PAD && y < bottom + DODGE_PAD) element.classList.toggle('up');
  };
  pane.append(element);
  pane.addEventListener('pointermove', makeWay);
  return {
    show(lines: readonly string[]) {
      const said = lines.filter(Boolean);
      element.hidden = !said.length;
      element.replaceChildren(...said.map((line) => h('span', null, line)));
      if (!said.length) width = 0;
      const widest = Math.max(0, ...[...element.children].map((line) => line.getBoundingClientRect().width));
      if (widest > width) width = Math.ceil(widest + 3 * 0.6 * (parseFloat(getComputedStyle(element).fontSize) || 12));
      element.style.minWidth = width ? `${width}px` : '';
    },
    remove() {
      pane.removeEventListener('pointermove', makeWay);
      element.remove();
    },
  };
}
