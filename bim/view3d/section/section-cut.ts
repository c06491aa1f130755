/// The section that the application has on: kept once in the central state, and applied to the 3D view in
/// use. The panel and the grips change the record and apply it again.

import type { HalvynContext, State } from '../../core/state';
import { getDisplayUnits, lenMark } from '../../core/units';
import { type BoxGrip, boxGrips, cleanCell, dragBox, dragDelta, LEAST, type SectionBox, type SectionCell, type Vec } from './section';
import type { GripPhase, SectionAxis, SectionSpec } from './sectioning';

export interface SectionCut {
  axis: 'box' | SectionAxis;
  offset: number | null; // metres from the model's low end, or null for the view's own place
  flip: boolean;
  box: SectionBox | null; // the edited cell's
  cells: SectionCell[] | null; // null before the box is applied
  cell: number; // the edited one
  origin?: Vec; // where the model's lowest corner was when the figures were written
  size?: Vec; // and how large the model was
}

/// The 3D view of a drawing file: it knows only cuts across an axis, in drawing units.
export interface DrawingView {
  setSection(cut: SectionSpec | null): void;
  sectionRange(axis: SectionAxis): [number, number];
  view(name: string): void;
  units: string;
}

declare module '../../core/state' {
  interface State {
    cut?: SectionCut | null;
    gripDrag?: { grip: BoxGrip; box: SectionBox } | null;
    /// A family's handles in the 3D view, which take the grips while no box section does.
    hot3d?: { onGrip(phase: GripPhase, grip: number, event: PointerEvent): void } | null;
    view3d?: DrawingView | null;
    view3dOn?: boolean;
    /// Called after the section changed; its panel listens.
    cutChanged?: () => void;
  }
}

/// The drawing's 3D view when it is the one that shows.
export function drawingView(ST: State): DrawingView | null {
  return (ST.view3dOn && ST.view3d) || null;
}

export function toggleSection(ST: State): void {
  if (ST.cut) return sectionOff(ST);
  ST.cut = newCut(drawingView(ST) ? 'top' : 'box');
  applySection(ST);
}

export function newCut(axis: SectionCut['axis']): SectionCut {
  return { axis, offset: null, flip: false, box: null, cells: null, cell: 0 };
}

/// Keeps the cut where it is when the model grew or shrank: its figures count from the model's corner. A box that held
/// the whole model goes on holding it.
export function followOrigin(cut: SectionCut, now: Vec, size: Vec): void {
  const { size: before = size } = cut;
  const by = cut.origin?.map((was, axis) => was - now[axis]) ?? [0, 0, 0];
  Object.assign(cut, { origin: now, size });
  if (![...by, ...size.map((one, axis) => one - before[axis])].some((step) => Math.abs(step) > SAME)) return;
  const moved = ({ min, max }: SectionBox): SectionBox => {
    const whole = min.every((low) => low < SAME) && max.every((high, axis) => high > before[axis] - SAME);
    return whole ? { min: [0, 0, 0], max: [...size] } : { min: add(min, by), max: add(max, by) };
  };
  for (const cell of cut.cells ?? []) cell.box = moved(cell.box);
  cut.box &&= moved(cut.box);
  if (cut.offset !== null && cut.axis !== 'box') cut.offset += by[{ top: 2, front: 1, side: 0 }[cut.axis]];
}

const SAME = 1e-6; // m
const add = (a: Vec, b: readonly number[]): Vec => [a[0] + b[0], a[1] + b[1], a[2] + b[2]];

/// Applies the whole section to the 3D view in use.
export function applySection(ST: State): void {
  const { cut, viewer } = ST;
  const drawing = drawingView(ST);
  if (cut && !drawing && viewer) {
    if (viewer.box.isEmpty()) return waitForModel(ST);
    followOrigin(cut, viewer.sectionOrigin(), viewer.sizeIfc());
  }
  if (drawing) {
    drawing.setSection(cut && cut.axis !== 'box' ? { axis: cut.axis, offset: cut.offset, flip: cut.flip } : null);
  } else if (cut?.axis === 'box') {
    return applyBox(ST);
  } else {
    viewer?.setGrips(null);
    viewer?.setSection(cut ? { axis: cut.axis as SectionAxis, offset: cut.offset, flip: cut.flip } : null);
  }
  ST.cutChanged?.();
}

/// While nothing is shown there is nothing to cut, and no corner to measure from. The cut stays as it is.
function waitForModel(ST: State): void {
  ST.viewer.setSection(null);
  ST.viewer.setGrips(null);
  ST.cutChanged?.();
}

/// Other models are shown, so that the figures of the cut count from another corner. What is cut stays the same.
export function refitSection(ST: State): void {
  const { cut, viewer } = ST;
  if (!cut || !viewer || drawingView(ST) || viewer.box.isEmpty()) return;
  if (cut.axis !== 'box' || !cut.cells || !cut.box) return applySection(ST);
  followOrigin(cut, viewer.sectionOrigin(), viewer.sizeIfc());
  // not held within what is shown now: a hidden model comes back
  viewer.setSection({ cells: cut.cells });
  viewer.setGrips(boxGrips(cut.box));
  ST.cutChanged?.();
}

/// Applies the edited box: it goes back into its cell, and its grips follow. A new box holds the whole model.
export function applyBox(ST: State): void {
  const { cut, viewer } = ST;
  if (!cut || !viewer) return;
  if (viewer.box.isEmpty()) return waitForModel(ST);
  followOrigin(cut, viewer.sectionOrigin(), viewer.sizeIfc());
  const size = viewer.sizeIfc();
  const cells = (cut.cells ??= [cleanCell({ box: cut.box }, size)]);
  cut.cell = Math.min(Math.max(cut.cell, 0), cells.length - 1);
  const edited = cells[cut.cell];
  const cell = cleanCell({ ...edited, box: cut.box ?? edited.box }, size);
  cells[cut.cell] = cell;
  cut.box = cell.box;
  viewer.setSection({ cells });
  viewer.setGrips(boxGrips(cell.box));
  ST.cutChanged?.();
}

/// Follows a grip that the person drags. Each step starts from the box as it was at the press, so the box
/// stays under the pointer.
export function onBoxGrip({ ST, status, t }: Pick<HalvynContext, 'ST' | 'status' | 't'>, phase: GripPhase, grip: number, event: PointerEvent): void {
  const { cut, viewer } = ST;
  if (ST.hot3d && cut?.axis !== 'box') return ST.hot3d.onGrip(phase, grip, event);
  if (cut?.axis !== 'box' || !cut.cells || !cut.box) {
    ST.gripDrag = null;
    return;
  }
  if (phase === 'start') {
    const held = viewer.grips?.[grip];
    ST.gripDrag = held ? { grip: held, box: structuredClone(cut.box) } : null;
    return;
  }
  const drag = ST.gripDrag;
  if (!drag) return;
  const ray = viewer.rayIfc(event.clientX, event.clientY);
  const delta = dragDelta(ray, drag.grip.p, drag.grip.axes, ray.view);
  if (delta) {
    cut.box = dragBox(drag.box, drag.grip.faces, delta, viewer.sizeIfc());
    applyBox(ST);
  }
  if (phase !== 'end') return;
  ST.gripDrag = null;
  const { min, max } = cut.box;
  const units = getDisplayUnits();
  const length = (metres: number) => lenMark(metres * 1000, units);
  const side = (axis: number) => t('sec.box.val', { from: length(min[axis]), to: length(max[axis]) });
  status(t('sec.box.dragged', { x: side(0), y: side(1), z: side(2) }));
}

/// Ends the section. The next one starts on the model's own axes.
export function sectionOff(ST: State): void {
  ST.cut = null;
  ST.gripDrag = null;
  ST.viewer?.setSectionTurn(0);
  ST.viewer?.setSection(null);
  ST.viewer?.setGrips(null);
  ST.view3d?.setSection(null);
  ST.cutChanged?.();
  ST.workspace?.refresh();
}

/// A box with one bound typed anew. A bound typed past its partner pushes it ahead, so that the box never
/// gets thinner than it may.
export function typedBound(box: SectionBox, axis: number, side: 'from' | 'to', from: number, to: number, size: number): SectionBox {
  const { min, max } = structuredClone(box);
  if (side === 'from') {
    min[axis] = Math.min(Math.max(Math.min(from, to), 0), Math.max(0, size - LEAST));
    max[axis] = Math.max(max[axis], min[axis] + LEAST);
  } else {
    max[axis] = Math.max(Math.min(Math.max(from, to), size), Math.min(LEAST, size));
    min[axis] = Math.min(min[axis], max[axis] - LEAST);
  }
  return { min, max };
}

/// The box of a further cell: a copy moved half its width along X, to the side where the model goes on.
export function besideBox(box: SectionBox, size: number): SectionBox {
  const { min, max } = structuredClone(box);
  const half = (max[0] - min[0]) / 2;
  const by = max[0] + half <= size ? half : -Math.min(min[0], half);
  min[0] += by;
  max[0] += by;
  return { min, max };
}
