/// The analysis over the 3D model: members as lines, what bends or presses them, and its largest values in words. The
/// building itself stands back while it is shown.

import { BoxGeometry, BufferAttribute, BufferGeometry, Color, ConeGeometry, DoubleSide, Group, type InterleavedBufferAttribute, Matrix4, Mesh, MeshBasicMaterial, type Object3D, SRGBColorSpace } from 'three';
import { LineMaterial } from 'three/examples/jsm/lines/LineMaterial.js';
import { LineSegments2 } from 'three/examples/jsm/lines/LineSegments2.js';
import { LineSegmentsGeometry } from 'three/examples/jsm/lines/LineSegmentsGeometry.js';
import { dispose, type Dispose } from '../../../base/dispose';
import type { Vec3 } from '../../../engines/structure';
import { h } from '../../../shell/look/h';
import type { ModelEntry } from '../../core/state';
import { modelFrame } from '../../view3d/saved/model-frame';
import type { Viewer3D } from '../../view3d/viewer';
import type { Foot, Label } from './shapes';
import './picture.css';

declare global {
  /// What is drawn of an analysis now: counts of it, for tests and assistants.
  var halvynAnalyticalDrawn: Record<string, number> | null | undefined;
}

/**
 * The two lists run in step: line[k] is the point that stands over base[k], so they need the same
 * length.
 */
export interface Strip {
  base: readonly Vec3[];
  line: readonly Vec3[];
  colour: string; // a token of the page, or a colour
}

/**
 * Points are in the model's millimetres. Besides being drawn, thin sets the origin of the numbers
 * and the bounds that the view moves to; in swing, move[k] belongs to points[k].
 */
export interface Picture {
  thin: (readonly [Vec3, Vec3])[];
  thick: { points: readonly Vec3[]; colour: string }[];
  swing?: { points: readonly Vec3[]; move: readonly Vec3[] }[]; // lines that go to and fro by this much
  strips: Strip[];
  feet: Foot[];
  labels: Label[];
  size: number; // mm, of the whole frame
}

const SEE_THROUGH = 78; // per cent
const MOST_LABELS = 24;
const SWING = 1600; // ms to and fro
const ROOM = 0.07; // of the frame's size
const ORDER = 20; // over the model and its marks

/**
 * One picture at a time: show draws anew and replaces the last, hide takes it away and gives the
 * model its look back. The labels are page elements over the canvas, so they have to be placed
 * again after each frame.
 */
export function analysisPicture(viewer: Viewer3D): { show(entry: ModelEntry, picture: Picture): void; hide(): void; dispose: Dispose } {
  const labels = h('div', { class: 'frame-labels' });
  let group: Group | null = null;
  let beat = 0; // the next frame of what swings
  // Hiding does not reset this, so showing the same model again leaves the person's view where it
  // is.
  let framed: ModelEntry | null = null;
  let shown: { mi: number; texts: { at: Vec3; element: HTMLElement }[]; frame: Matrix4 } | null = null;

  // A token is looked up while drawing, so a change of theme shows at the next show. An empty
  // token gives grey.
  const colourOf = (name: string): Color => {
    const value = name.startsWith('--') ? getComputedStyle(document.documentElement).getPropertyValue(name).trim() : name;
    return new Color().setStyle(value || '#888888', SRGBColorSpace);
  };
  const place = () => {
    if (!shown) return;
    const host = viewer.canvas.parentElement;
    // The layer moves along when the canvas has got another parent, and joins the page only once
    // there is something to place.
    if (labels.parentElement !== host) host?.append(labels);
    const area = viewer.canvas.getBoundingClientRect();
    const taken: { x: number; y: number }[] = [];
    for (const { at, element } of shown.texts) {
      const p = viewer.project(pointIn(shown.frame, at));
      // the largest values come first and keep their place
      const free = p && !taken.some(({ x, y }) => Math.abs(x - p.x) < 64 && Math.abs(y - p.y) < 18);
      element.hidden = !free;
      if (!p || !free) continue;
      taken.push(p);
      element.style.transform = `translate(${Math.round(p.x - area.left)}px,${Math.round(p.y - area.top)}px) translate(-50%,-140%)`;
    }
  };
  viewer.afterFrame.add(place);

  // Removing objects from the scene does not free what they hold on the graphics card, so
  // geometries and materials are disposed one by one. The swing is stopped first, or its next step
  // would go on writing to a disposed geometry.
  const clear = () => {
    cancelAnimationFrame(beat);
    group?.traverse((object: Object3D) => {
      const { geometry, material } = object as Partial<Mesh>;
      geometry?.dispose();
      for (const each of [material ?? []].flat()) each.dispose();
    });
    group?.removeFromParent();
    group = null;
    labels.replaceChildren();
  };
  const hide = () => {
    globalThis.halvynAnalyticalDrawn = null;
    if (!shown) return;
    // The picture goes and shown is emptied before the render, so that place finds nothing to do
    // in that frame.
    clear();
    viewer.setModelSeeThrough(shown.mi, 0);
    shown = null;
    viewer.render();
  };

  const show = (entry: ModelEntry, { thin, thick, swing = [], strips, feet, labels: texts, size }: Picture) => {
    // Another model has to be hidden first, because only hide takes back the see-through look of
    // the one before. first is read after that, so it is true for a new model and false for a mere
    // redraw.
    if (shown && shown.mi !== entry.mi) hide();
    const first = !shown;
    clear();
    // numbers near zero, wherever the model lies on the map
    const origin: Vec3 = thin[0]?.[0] ?? feet[0]?.at ?? [0, 0, 0];
    // The graphics card gets 32-bit floats. At 500 000 000 mm they are 32 mm apart, which would
    // make lines jagged; the subtraction is done in doubles, before that loss.
    const near = (p: Vec3): Vec3 => [p[0] - origin[0], p[1] - origin[1], p[2] - origin[2]];
    // Read from right to left: the origin is put back, millimetres become metres, then the model's
    // own frame applies.
    const frame = modelFrame(viewer, entry).multiply(new Matrix4().makeScale(1e-3, 1e-3, 1e-3)).multiply(new Matrix4().makeTranslation(...origin));
    const next = new Group();
    next.name = 'analysis';
    // Otherwise three.js would rebuild the matrix from position, rotation and scale, and lose the
    // one copied here.
    next.matrixAutoUpdate = false;
    next.matrix.copy(frame);
    const add = (object: Object3D, order: number) => {
      object.renderOrder = order;
      // Swinging lines change their buffer without new bounds, so culling by the old bounds could
      // drop them while they are in view.
      object.frustumCulled = false;
      // Clicks go through the picture to the model behind it.
      object.raycast = () => {};
      next.add(object);
    };
    // Depth is not tested, so the order alone decides what lies on top: strips at 20, thin lines
    // at 21.5, thick ones at 23 and supports at 24.
    const lines = (pairs: readonly (readonly [Vec3, Vec3])[], colour: string, linewidth: number, opacity = 1) => {
      if (!pairs.length) return;
      const material = new LineMaterial({ linewidth, color: colourOf(colour), depthTest: false, transparent: true, opacity });
      add(new LineSegments2(new LineSegmentsGeometry().setPositions(pairs.flatMap(([a, b]) => [...near(a), ...near(b)])), material), ORDER + linewidth);
    };
    lines(thin, '--ink-3', 1.5, 0.8);
    // Gathered by colour, so that each colour is one object to draw, however many members there
    // are.
    const byColour = new Map<string, [Vec3, Vec3][]>();
    for (const { points, colour } of thick) {
      const list = byColour.get(colour) ?? [];
      // The slice starts one later, so points[k] is the point before p: four points give three
      // segments.
      points.slice(1).forEach((p, k) => list.push([points[k], p]));
      byColour.set(colour, list);
    }
    for (const [colour, pairs] of byColour) lines(pairs, colour, 3);
    const faces = new Map<string, number[]>();
    for (const { base, line, colour } of strips) {
      const list = faces.get(colour) ?? [];
      // Each step between two points is a quadrilateral made of two triangles, that is six corners
      // or 18 numbers.
      for (let k = 1; k < base.length; k++) for (const p of [base[k - 1], base[k], line[k], base[k - 1], line[k], line[k - 1]]) list.push(...near(p));
      faces.set(colour, list);
    }
    for (const [colour, positions] of faces) {
      // Both sides are drawn, since the triangles turn their backs when the line lies on the other
      // side of its base.
      const material = new MeshBasicMaterial({ color: colourOf(colour), transparent: true, opacity: 0.3, depthTest: false, side: DoubleSide });
      add(new Mesh(new BufferGeometry().setAttribute('position', new BufferAttribute(new Float32Array(positions), 3)), material), ORDER);
    }
    if (swing.length) {
      // Each segment lists both its ends, the layout that the line geometry uses: start and end,
      // six numbers for each segment.
      const pairs = swing.flatMap(({ points, move }) => points.slice(1).flatMap((_, k) => [k, k + 1].map((at) => ({ p: near(points[at]), d: move[at] }))));
      const at = (part: number) => Float32Array.from(pairs.flatMap(({ p, d }) => [p[0] + part * d[0], p[1] + part * d[1], p[2] + part * d[2]]));
      const geometry = new LineSegmentsGeometry().setPositions(at(1));
      add(new LineSegments2(geometry, new LineMaterial({ linewidth: 3, color: colourOf('--accent'), depthTest: false, transparent: true })), ORDER + 3);
      // The starts and ends of the segments share this one buffer, so a single write moves them
      // all without a new geometry at each frame.
      const data = (geometry.attributes.instanceStart as InterleavedBufferAttribute).data;
      const start = performance.now();
      const step = (now: number) => {
        // The cosine runs from 1 at the start to -1 after 800 ms and back to 1 after 1600 ms.
        (data.array as Float32Array).set(at(Math.cos(((now - start) / SWING) * 2 * Math.PI)));
        data.needsUpdate = true;
        viewer.render();
        beat = requestAnimationFrame(step);
      };
      // For those who ask for less motion, the lines stay at their full movement to one side.
      if (!matchMedia('(prefers-reduced-motion: reduce)').matches) beat = requestAnimationFrame(step);
    }
    // Two per cent of the frame, from 100 to 400 mm: a frame of 12 000 gives 240, one of 30 000
    // stops at 400.
    const block = Math.min(400, Math.max(100, size * 0.02));
    const shapes = { fixed: new BoxGeometry(block, block, block / 2), pinned: new ConeGeometry(block * 0.6, block, 4), other: new ConeGeometry(block * 0.45, block, 12) };
    // Cones in three.js point along Y; the turn makes them point up along the model's Z.
    shapes.pinned.rotateX(Math.PI / 2);
    shapes.other.rotateX(Math.PI / 2);
    const solid = new MeshBasicMaterial({ color: colourOf('--ink-2'), depthTest: false, transparent: true });
    for (const { at, kind } of feet) {
      const foot = new Mesh(shapes[kind], solid);
      const [x, y, z] = near(at);
      // Shapes are placed by their centres. Lowering them by half their height puts the top at the
      // node: with a block of 240 that is 60 for the box and 120 for a cone.
      foot.position.set(x, y, z - (kind === 'fixed' ? block / 4 : block / 2));
      add(foot, ORDER + 4);
    }
    viewer.root.add(next);
    group = next;
    // This order is what lets place favour the larger values; the copy leaves the caller's list
    // alone.
    const largest = [...texts].sort((a, b) => b.value - a.value).slice(0, MOST_LABELS);
    const made = largest.map(({ at, text }) => ({ at: near(at), element: h('span', null, text) }));
    labels.replaceChildren(...made.map(({ element }) => element));
    shown = { mi: entry.mi, texts: made, frame };
    if (first) viewer.setModelSeeThrough(entry.mi, SEE_THROUGH);
    if (framed !== entry) {
      framed = entry;
      // what is drawn stands round the members: it needs some room in the view
      const ends = thin.flatMap(([a, b]) => [a, b]).map((p) => pointIn(frame, near(p)));
      const room = ROOM * size * 1e-3;
      // One fold serves both ends: for the lower one the signs are turned, so of -2 and 5 the
      // largest turned value is 2, which gives -2, less the room.
      const side = (k: number, sign: 1 | -1) => sign * ends.reduce((most, p) => Math.max(most, sign * p[k]), -Infinity) + sign * room;
      if (ends.length) viewer.frameBounds({ min: [0, 1, 2].map((k) => side(k, -1)), max: [0, 1, 2].map((k) => side(k, 1)) });
    }
    globalThis.halvynAnalyticalDrawn = { members: thin.length, supports: feet.length, curves: thick.length + swing.length, strips: strips.length, labels: made.length };
    viewer.render();
  };

  return { show, hide, dispose: dispose(hide, () => viewer.afterFrame.delete(place), () => labels.remove()) };
}

/**
 * Matrix elements are stored by columns, so the translation is at 12 to 14. There is no division
 * by w, which suits a frame without perspective.
 */
function pointIn(frame: Matrix4, [x, y, z]: Vec3): number[] {
  const e = frame.elements;
  return [0, 1, 2].map((k) => e[k] * x + e[k + 4] * y + e[k + 8] * z + e[k + 12]);
}
