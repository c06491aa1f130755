/// What is drawn over the model in 2D: the marks of snapping, the lines of a shape on its way, guides, dimensions and
/// the outline of the section plane.

import type { Camera } from '../../shell/view/camera';
import type { Item } from '../geometry/selection';
import { add, cross, dot, scale, sub, unit, type Vec3 } from '../geometry/vec';
import type { Model } from '../model/model';
import { boxFrame } from '../model/visibility';
import type { Overlay } from '../tools/tool';
import { formatLength } from '../units/units';
import { type Colours, kindColour } from './colours';
import { boxLines } from './scene';

export interface OverlayParts {
  cam: Camera;
  model: Model;
  colours: Colours;
  overlay: Overlay | null;
  units: string;
  sel: readonly Item[];
  section: boolean;
}

/**
 * A projected point; the marks below use just its x and y.
 */
type At = readonly [x: number, y: number, depth: number];

/**
 * Later marks cover earlier ones: first what belongs to the model, then what the tool shows, and
 * the snap marker on top. The canvas isn't cleared here.
 */
export function drawOverlay(g: CanvasRenderingContext2D, { cam, model, colours, overlay, units, sel, section }: OverlayParts): void {
  const vp = cam.viewProj();
  /// The ends of a line on the screen, cut off where it passes the eye.
  const segment = (a: Vec3, b: Vec3): [At, At] | null => {
    let [p, q] = [a, b];
    if (cam.persp) {
      const { z } = cam.axes();
      // A little beyond the near plane, so that rounding doesn't leave a cut end in front of it.
      const near = cam.near * 1.01;
      // Depths along the view, positive ahead of the eye, as the camera's z points backwards.
      const [da, db] = [-dot(sub(a, cam.eye), z), -dot(sub(b, cam.eye), z)];
      if (da < near && db < near) return null;
      // With depths 1 and 5 and the limit at 2, the end moves (2 - 1) / (5 - 1) = a quarter of the
      // way to b, which is at depth 2.
      if (da < near) p = add(a, sub(b, a), (near - da) / (db - da));
      if (db < near) q = add(b, sub(a, b), (near - db) / (da - db));
    }
    const [A, B] = [cam.project(p, vp), cam.project(q, vp)];
    return A && B ? [A, B] : null;
  };
  const line = (a: Vec3, b: Vec3, color: string, width = 1.5, dash: number[] = []) => {
    const on = segment(a, b);
    if (!on) return;
    g.beginPath();
    g.setLineDash(dash);
    [g.strokeStyle, g.lineWidth] = [color, width];
    g.moveTo(on[0][0], on[0][1]);
    g.lineTo(on[1][0], on[1][1]);
    g.stroke();
    // Set back, because the marks that stroke for themselves expect solid lines.
    g.setLineDash([]);
  };
  // What the pointer hovers over is coloured like what is selected.
  const isSelected = (kind: Item['t'], id: number) => sel.some((item) => item.t === kind && item.id === id) || overlay?.hover?.some((item) => item.t === kind && item.id === id);

  for (const [id, { p, d }] of model.guides) {
    const color = isSelected('g', id) ? colours.sel : colours.ink2;
    // A guide has no ends. It is drawn far enough each way to pass out of sight, and further as
    // the camera moves back.
    const reach = Math.max(50, cam.distance * 4);
    if (d) line(add(p, d, -reach), add(p, d, reach), color, 1, [7, 5]);
    const at = cam.project(p, vp);
    if (at && !d) plus(g, at, color);
  }

  for (const [id, { p, on, dir, kind }] of model.lights) {
    const at = cam.project(p, vp);
    if (!at) continue;
    const color = isSelected('l', id) ? colours.sel : on ? colours.section : colours.ink2;
    // `pixelSize` turns 18 px into a length at the lamp, so the line showing its direction doesn't
    // grow with the zoom.
    if (kind !== 'point') line(p, add(p, dir, 18 * cam.pixelSize(p)), color, 1.5);
    lamp(g, at, color, on);
  }

  // Set once for all labels: `label` measures with this font and relies on the centred alignment.
  g.font = `550 12px ${getComputedStyle(document.body).fontFamily}`;
  g.textAlign = 'center';
  g.textBaseline = 'middle';
  for (const [id, dim] of model.dims) {
    const { a, b, from, to, length: size } = model.dimLine(dim);
    const color = isSelected('d', id) ? colours.sel : colours.ink;
    // A note: a line leads from the spot at `a` to the text at `from`.
    if (dim.text) {
      const on = segment(a, from);
      const end = cam.project(from, vp);
      line(a, from, color, 1);
      if (on) spot(g, on[0], color);
      if (end) label(g, dim.text, end[0], end[1], colours, color);
      continue;
    }
    // An angle: `size` is in radians, `a` is the corner, and the arc runs from `from` towards `to`
    // with the length of the first side as its radius.
    if (dim.corner) {
      const [u, v] = [sub(from, a), sub(to, a)];
      const [reach, turned] = [Math.hypot(...u), size];
      // The part of v square to u. For u = (2, 0, 0) and v = (1, 1, 0), half of u is taken off and
      // (0, 1, 0) is left. The `|| 1` avoids a division by zero when u has no length.
      const side = unit(sub(v, scale(u, dot(u, v) / (reach * reach || 1))));
      const around = (angle: number) => add(add(a, u, Math.cos(angle)), side, Math.sin(angle) * reach);
      // Pieces of at most 0.1 radians: a right angle takes 16.
      const steps = Math.max(2, Math.ceil(turned / 0.1));
      for (let i = 0; i < steps; i++) line(around((turned * i) / steps), around((turned * (i + 1)) / steps), color, 1);
      for (const end of [from, to]) line(a, end, color, 1);
      const middle = cam.project(around(turned / 2), vp);
      if (middle) label(g, `${Number(((turned * 180) / Math.PI).toFixed(1))}°`, middle[0], middle[1], colours, color);
      continue;
    }
    // A radius or diameter, with its label at `to`.
    if (dim.round) {
      line(from, to, color, 1);
      for (const p of [a, b]) {
        const end = cam.project(p, vp);
        if (end) spot(g, end, color);
      }
      const end = cam.project(to, vp);
      if (end) label(g, `${dim.round.kind === 'dia' ? 'Ø' : 'R'} ${formatLength(size, units)}`, end[0], end[1], colours, color);
      continue;
    }
    // The lines from the measured points run 6 % past the dimension line.
    line(a, add(from, sub(from, a), 0.06), color, 1);
    line(b, add(to, sub(to, b), 0.06), color, 1);
    const on = segment(from, to);
    // With the whole dimension line behind the eye, its ticks and text are left out too.
    if (!on) continue;
    line(from, to, color, 1);
    const [A, B] = on;
    // Both ends can fall on one pixel; 1 then keeps the direction at zero instead of NaN.
    const way = Math.hypot(B[0] - A[0], B[1] - A[1]) || 1;
    const [ux, uy] = [(B[0] - A[0]) / way, (B[1] - A[1]) / way];
    g.lineWidth = 1.5;
    for (const [x, y] of [A, B]) {
      g.beginPath();
      // The tick is the line's direction turned by 45°: on a horizontal line it goes from (-5, -5)
      // to (5, 5) around the end.
      g.moveTo(x - (ux - uy) * 5, y - (uy + ux) * 5);
      g.lineTo(x + (ux - uy) * 5, y + (uy + ux) * 5);
      g.stroke();
    }
    label(g, formatLength(size, units), (A[0] + B[0]) / 2, (A[1] + B[1]) / 2, colours, color);
  }

  if (model.cutBox && section) for (const [a, b] of boxLines(model.cutBox, boxFrame(model.cutBox))) line(a, b, colours.section, 1.4, [7, 4]);
  // Without `section`, or with the planes switched off, the list is empty. The cut box above
  // doesn't heed the latter.
  for (const [id, plane] of section && model.sectionView.planes ? model.sections : []) {
    const corners = sectionCorners(model.box(), plane);
    const on = corners.map((p) => cam.project(p, vp));
    // Just the active plane, and only while cuts are on, gets solid lines and a fill; the others
    // are dashed.
    const cuts = id === model.activeSection && model.sectionView.cuts;
    const color = isSelected('s', id) ? colours.sel : colours.section;
    corners.forEach((p, i) => line(p, corners[(i + 1) % 4], color, cuts ? 1.4 : 1, cuts ? [] : [4, 4]));
    // The outline is cut at the eye line by line, but the fill needs all four corners on the
    // screen's side, so it is skipped if one has no projection.
    if (!cuts || !on.every((p) => p !== null)) continue;
    g.beginPath();
    on.forEach((p, i) => (i ? g.lineTo(p[0], p[1]) : g.moveTo(p[0], p[1])));
    g.closePath();
    g.fillStyle = color;
    g.globalAlpha = 0.05;
    g.fill();
    g.globalAlpha = 1;
  }
  if (!overlay) return;

  for (const { points, closed, kind } of overlay.shapes ?? []) {
    // A grip is a box of 8 px at the first point, whatever the zoom; a hot one is filled with the
    // selection colour.
    if (kind === 'grip' || kind === 'grip-hot') {
      const at = cam.project(points[0], vp);
      if (!at) continue;
      g.fillStyle = kind === 'grip' ? colours.bg : colours.sel;
      [g.strokeStyle, g.lineWidth] = [colours.sel, 1.5];
      g.beginPath();
      g.rect(at[0] - 4, at[1] - 4, 8, 8);
      g.fill();
      g.stroke();
      continue;
    }
    const dashed = kind === 'plane' || kind === 'guide';
    const color = kind ? kindColour(colours, kind) : colours.ink;
    // Each point is joined to the one before it. For the first that is the last point, by the
    // remainder, and only a closed shape draws this line.
    points.forEach((p, i) => (i || closed) && line(points[(i + points.length - 1) % points.length], p, color, dashed ? 1 : 1.8, dashed ? [4, 4] : []));
  }
  for (const { a, b, kind } of [...(overlay.lines ?? []), ...(overlay.snap?.lines ?? [])]) line(a, b, kindColour(colours, kind), 1.3, [3, 4]);
  if (overlay.protractor) {
    const { p, n, zero } = overlay.protractor;
    // 58 px turned into a length at the centre, so the protractor keeps its size on the screen
    // while it still tilts with its plane.
    const size = 58 * cam.pixelSize(p);
    // Without a given zero, a direction in the plane is made by a cross product. Near z the helper
    // is y instead, since z crossed with itself gives nothing to measure from: for n = (0, 0, 1)
    // the zero is x.
    const u = zero ?? unit(Math.abs(n[2]) > 0.9 ? cross([0, 1, 0], n) : cross([0, 0, 1], n));
    const v = cross(n, u);
    // A normal along an axis, either way, takes that axis's colour, and a tilted one that of a
    // plane.
    const axis = Math.max(...n.map(Math.abs)) > 0.9999 ? (['axis-x', 'axis-y', 'axis-z'] as const)[n.findIndex((value) => Math.abs(value) > 0.9)] : 'plane';
    const color = kindColour(colours, axis);
    const around = (angle: number, r: number) => add(add(p, u, Math.cos(angle) * r), v, Math.sin(angle) * r);
    for (let i = 0; i < 72; i++) line(around((i * Math.PI) / 36, size), around(((i + 1) * Math.PI) / 36, size), color, 1.4);
    // A tick each 15°; those at multiples of 90° reach in by a quarter of the radius, the others
    // by a tenth.
    for (let i = 0; i < 24; i++) line(around((i * Math.PI) / 12, size * (i % 6 ? 0.9 : 0.75)), around((i * Math.PI) / 12, size), color, 1);
  }
  // These corners are already in pixels and aren't projected.
  if (overlay.rect) {
    const { x0, y0, x1, y1, crossing } = overlay.rect;
    g.fillStyle = colours.sel;
    g.globalAlpha = 0.1;
    g.fillRect(x0, y0, x1 - x0, y1 - y0);
    g.globalAlpha = 1;
    [g.strokeStyle, g.lineWidth] = [colours.sel, 1];
    g.setLineDash(crossing ? [5, 4] : []);
    g.strokeRect(x0, y0, x1 - x0, y1 - y0);
    g.setLineDash([]);
  }
  const { snap } = overlay;
  const at = snap && cam.project(snap.p, vp);
  if (snap && at) marker(g, at, snap.kind, kindColour(colours, snap.kind));
}

/// A small sun, or an empty ring for a lamp that is off.
function lamp(g: CanvasRenderingContext2D, [x, y]: At, color: string, on: boolean): void {
  [g.strokeStyle, g.fillStyle, g.lineWidth] = [color, color, 1.5];
  g.beginPath();
  g.arc(x, y, 4, 0, 2 * Math.PI);
  // Filled before the rays join the path, which is then stroked together with the ring. A lamp
  // that is off adds no rays.
  if (on) g.fill();
  for (let i = 0; on && i < 8; i++) {
    const [c, s] = [Math.cos((i * Math.PI) / 4), Math.sin((i * Math.PI) / 4)];
    g.moveTo(x + c * 6, y + s * 6);
    g.lineTo(x + c * 9, y + s * 9);
  }
  g.stroke();
}

function plus(g: CanvasRenderingContext2D, [x, y]: At, color: string): void {
  [g.strokeStyle, g.lineWidth] = [color, 1.5];
  g.beginPath();
  g.moveTo(x - 4, y);
  g.lineTo(x + 4, y);
  g.moveTo(x, y - 4);
  g.lineTo(x, y + 4);
  g.stroke();
}

function spot(g: CanvasRenderingContext2D, [x, y]: readonly number[], color: string): void {
  g.fillStyle = color;
  g.beginPath();
  g.arc(x, y, 2.5, 0, 2 * Math.PI);
  g.fill();
}

function label(g: CanvasRenderingContext2D, text: string, x: number, y: number, colours: Colours, color: string): void {
  // The 8 leaves 4 px on each side of the text, which is centred on x.
  const w = g.measureText(text).width + 8;
  g.fillStyle = colours.bg;
  // The ground lets a little of the drawing through; the text goes on at full strength.
  g.globalAlpha = 0.9;
  g.fillRect(x - w / 2, y - 8, w, 16);
  g.globalAlpha = 1;
  g.fillStyle = color;
  g.fillText(text, x, y + 0.5);
}

/// Points are circles, lines squares, faces diamonds, and all else a dot.
export function marker(g: CanvasRenderingContext2D, [x, y]: At, kind: string, color: string): void {
  // The shape tells the sort of snap without its colour. Sizes are in pixels.
  [g.strokeStyle, g.fillStyle, g.lineWidth] = [color, color, 2];
  g.beginPath();
  if (['end', 'mid', 'center', 'origin', 'guidept'].includes(kind)) {
    g.arc(x, y, 5.5, 0, 2 * Math.PI);
    // Only the disc is faint; the ring around it is stroked after the strength is set back.
    g.globalAlpha = 0.35;
    g.fill();
    g.globalAlpha = 1;
    g.stroke();
  } else if (kind === 'edge' || kind === 'guide') g.strokeRect(x - 4.5, y - 4.5, 9, 9);
  else if (kind === 'face') {
    g.moveTo(x, y - 6);
    for (const [dx, dy] of [[6, 0], [0, 6], [-6, 0]]) g.lineTo(x + dx, y + dy);
    g.closePath();
    g.stroke();
  } else {
    g.arc(x, y, 3.5, 0, 2 * Math.PI);
    g.fill();
  }
}

/// A rectangle in the section plane, a little larger than the model.
export function sectionCorners(box: { min: Vec3; max: Vec3 } | null, { p, n }: { p: Vec3; n: Vec3 }): Vec3[] {
  // The helper axis changes when n is close to z, because two nearly parallel directions would
  // give a cross product too short to rely on.
  const u = unit(cross(Math.abs(n[2]) > 0.9 ? [1, 0, 0] : [0, 0, 1], n));
  const v = cross(n, u);
  // Without a box the plane shows as a square of side 2 around p.
  let [u0, u1, v0, v1] = [-1, 1, -1, 1];
  if (box) {
    // The three bits of `i` choose the box's corners: 5 is max x, min y, max z. Their spread along
    // u and v bounds the model as seen in the plane.
    const all = Array.from({ length: 8 }, (_, i) => sub([i & 1 ? box.max[0] : box.min[0], i & 2 ? box.max[1] : box.min[1], i & 4 ? box.max[2] : box.min[2]], p));
    const [us, vs] = [all.map((q) => dot(q, u)), all.map((q) => dot(q, v))];
    [u0, u1, v0, v1] = [Math.min(...us), Math.max(...us), Math.min(...vs), Math.max(...vs)];
    // The margin is 8 % of the longer side and at least 0.04: sides of 10 and 4 give 0.8 all
    // around.
    const pad = Math.max(u1 - u0, v1 - v0, 0.5) * 0.08;
    [u0, u1, v0, v1] = [u0 - pad, u1 + pad, v0 - pad, v1 + pad];
  }
  // The corners go round the rectangle, since the outline joins each to the next.
  return [[u0, v0], [u1, v0], [u1, v1], [u0, v1]].map(([a, b]) => add(add(p, u, a), v, b));
}

