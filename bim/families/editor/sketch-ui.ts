/// The outline of a solid, or the path of a sweep, drawn in its plane. Points are dragged, put in and taken out; edges are
/// bent into arcs. A point that a formula places can be picked but not dragged.

import { arcPoints, cycleArc, evaluateFamily, insertPoint, literal, movePoint, removePoint, setBulge, snap, type Corner, type EditResult, type Said, type Solid } from '../../../engines/family';
import { h } from '../../../shell/look/h';
import type { EditorStep, FamilyEditing } from './editor';

const SVG = 'http://www.w3.org/2000/svg';
const [WIDE, HIGH] = [320, 220]; // px
const AXES = { xy: ['x', 'y'], xz: ['x', 'z'], yz: ['y', 'z'] } as const;

/**
 * Coordinates in the plane. points and locked run in the order of the recipe's own points, so an
 * index here names the same point in the edits. A corner's third value bends the edge that leaves
 * it.
 */
interface Sketched {
  points: Corner[];
  locked: boolean[];
  closed: boolean;
  axis: readonly number[] | null;
  names: readonly [string, string];
}

export interface SketchHost {
  editing: FamilyEditing;
  label: string;
  take(result: EditResult, keep?: boolean): boolean;
  say(problem: Said | null): void;
  redraw(): void; // the preview, on the way of a drag
  finished(): void;
}

/**
 * Evaluates the recipe without its cuts, parts, hotspots and connectors, since only the solid's
 * own points are wanted. Null for a box, which has no outline, and for a solid that wasn't built.
 */
function sketchOf(editing: FamilyEditing, solid: Solid): Sketched | null {
  const built = evaluateFamily({ ...editing.recipe, booleans: [], parts: [], hotspots: [], connectors: [] }, editing.values, editing.context()).solids.get(solid.id);
  if (solid.op === 'box' || !built || built.op === 'box') return null;
  const texts = solid.op === 'sweep' ? solid.path : solid.profile;
  const points = built.op === 'sweep' ? built.path.map(([x, y]): Corner => [x, y]) : built.profile;
  // Fewer points than texts would shift the indexes, and an edit would then reach the wrong point.
  if (points.length !== texts.length) return null; // points that lie on each other
  return {
    points,
    locked: texts.map(([u, v]) => literal(u) === null || literal(v) === null),
    closed: solid.op !== 'sweep',
    axis: built.op === 'revolve' ? built.axis : null,
    names: solid.op === 'sweep' ? ['x', 'y'] : AXES[solid.plane],
  };
}

/**
 * The frame and scale are worked out once from the points at hand, while draw reads the points
 * anew. A dragged point therefore moves under the pointer without the picture shifting beneath it.
 */
export function sketch({ editing, label, take, say, redraw, finished }: SketchHost, id: string): HTMLElement | null {
  const solidNow = () => editing.recipe.solids.find((each) => each.id === id);
  const read = () => {
    const solid = solidNow();
    return solid ? sketchOf(editing, solid) : null;
  };
  let data = read();
  if (!data) return null;
  const svg = document.createElementNS(SVG, 'svg');
  svg.setAttribute('viewBox', `0 0 ${WIDE} ${HIGH}`);
  svg.setAttribute('tabindex', '0');
  svg.setAttribute('role', 'img');
  svg.setAttribute('aria-label', label);

  // the points, the plane's origin and the axis are in sight
  const seen = [...data.points, [0, 0], ...(data.axis ? [data.axis.slice(0, 2), data.axis.slice(2)] : [])];
  const [us, vs] = [seen.map((p) => p[0] ?? 0), seen.map((p) => p[1] ?? 0)];
  const [u0, v0] = [Math.min(...us), Math.min(...vs)];
  const [width, height] = [Math.max(...us) - u0, Math.max(...vs) - v0];
  // At least 100 mm, so a flat or tiny outline isn't blown up. An outline of 600 by 400 has a span
  // of 600, and the scale is the smaller of 320/780 and 220/580, about 0.38 px per mm.
  const span = Math.max(width, height, 100);
  const scale = Math.min(WIDE / (width + 0.3 * span), HIGH / (height + 0.3 * span));
  const toPx = (u: number, v: number): [number, number] => [WIDE / 2 + (u - u0 - width / 2) * scale, HIGH / 2 - (v - v0 - height / 2) * scale];
  // The inverse of toPx, to whole millimetres. The pointer is first brought from the size on the
  // page to the viewBox, as the two may differ.
  const toMm = (event: PointerEvent): [number, number] => {
    const box = svg.getBoundingClientRect();
    const [x, y] = [((event.clientX - box.left) / box.width) * WIDE, ((event.clientY - box.top) / box.height) * HIGH];
    return [snap((x - WIDE / 2) / scale + u0 + width / 2, 1), snap(v0 + height / 2 - (y - HIGH / 2) / scale, 1)];
  };

  let picked: number | null = null;
  // from is null for a point just put in: its step has been taken already, so release has none to
  // finish.
  let drag: { at: number; from: EditorStep | null } | null = null;

  const shape = (tag: string, attributes: Record<string, string | number>) => {
    const element = document.createElementNS(SVG, tag);
    for (const [name, value] of Object.entries(attributes)) element.setAttribute(name, String(value));
    return element;
  };
  const draw = () => {
    // While the solid can't be evaluated, the last points that could be drawn stay.
    data = read() ?? data!;
    const { points, closed, axis, locked, names } = data;
    const text = (list: readonly (readonly [number, number])[]) => list.map(([u, v]) => toPx(u, v).map((value) => value.toFixed(1)).join(' ')).join('L');
    const edges = points.map((point, i) => {
      // The last point of an open path has no edge. In a closed outline its edge runs back to
      // point 0.
      const next = points[i + 1] ?? (closed ? points[0] : undefined);
      const inner = next && point[2] ? arcPoints(point, next, point[2]) : [];
      return next ? { i, line: [[point[0], point[1]] as [number, number], ...inner, [next[0], next[1]] as [number, number]] } : null;
    }).filter((edge) => edge !== null);
    const [ox, oy] = toPx(0, 0);
    svg.replaceChildren(
      shape('path', { class: 'axes', d: `M0 ${oy}H${WIDE}M${ox} 0V${HIGH}` }),
      Object.assign(shape('text', { x: WIDE - 8, y: oy - 5, 'text-anchor': 'end' }), { textContent: names[0] }),
      Object.assign(shape('text', { x: ox + 5, y: 12 }), { textContent: names[1] }),
      ...(axis ? [shape('path', { class: 'turn', d: `M${text([[axis[0], axis[1]], [axis[2], axis[3]]])}` })] : []),
      shape('path', { class: closed ? 'outline closed' : 'outline', d: `M${edges.map(({ line }) => text(line)).join('L')}${closed ? 'Z' : ''}` }),
      ...edges.map(({ i, line }) => {
        // An arc's handle goes on a point of the arc itself: of 5 points, the one at index 2.
        const middle = line.length > 2 ? line[Math.floor(line.length / 2)] : [(line[0][0] + line[1][0]) / 2, (line[0][1] + line[1][1]) / 2];
        const [x, y] = toPx(middle[0], middle[1]);
        return shape('circle', { class: 'middle', cx: x, cy: y, r: 3.5, 'data-edge': i });
      }),
      ...points.map(([u, v], i) => {
        const [x, y] = toPx(u, v);
        return shape('circle', { class: `point${locked[i] ? ' locked' : ''}${picked === i ? ' on' : ''}`, cx: x, cy: y, r: 5, 'data-point': i });
      }),
    );
  };

  svg.addEventListener('pointerdown', (event) => {
    if (event.button !== 0) return;
    event.preventDefault();
    svg.focus();
    const { point, edge } = (event.target as SVGElement).dataset;
    const at = toMm(event);
    svg.setPointerCapture(event.pointerId);
    if (point !== undefined) {
      picked = Number(point);
      // A bound point is still picked, so Delete can be tried on it.
      if (data!.locked[picked]) say({ key: 'fam.err.bound' });
      else drag = { at: picked, from: editing.now };
    } else if (edge !== undefined && (event.shiftKey || event.altKey)) {
      take(setBulge(editing.recipe, id, Number(edge), cycleArc(data!.points[Number(edge)][2] ?? 0)), true);
    } else {
      // The new point follows this one. A press on the middle of edge 2 puts it at index 3; a
      // press elsewhere puts it after the picked point, or at the end when none is picked.
      const before = edge === undefined ? (picked ?? data!.points.length - 1) : Number(edge);
      if (take(insertPoint(editing.recipe, id, before, at), true)) {
        picked = before + 1;
        // what follows belongs to the step that put it in
        if (edge !== undefined) drag = { at: picked, from: null };
      }
    }
    draw();
  });
  svg.addEventListener('pointermove', (event) => {
    if (!drag) return;
    // Starts from the recipe as it stands and not from the step at the press, as the point is set
    // to the pointer's place and not moved by a distance.
    const result = movePoint(editing.recipe, id, drag.at, toMm(event));
    if (!result.ok) return say(result.error);
    say(null);
    editing.drag(editing.with({ recipe: result.fam }));
    draw();
    redraw();
  });
  const release = () => {
    if (!drag) return;
    if (drag.from) editing.finish(drag.from);
    drag = null;
    finished();
  };
  svg.addEventListener('pointerup', release);
  svg.addEventListener('pointercancel', release);
  svg.addEventListener('keydown', (event) => {
    if ((event.key !== 'Delete' && event.key !== 'Backspace') || picked === null) return;
    event.preventDefault();
    // A refused removal leaves the point picked.
    if (take(removePoint(editing.recipe, id, picked), true)) picked = null;
    draw();
  });
  draw();
  return h('div', { class: 'fam-sketch' }, svg as unknown as HTMLElement);
}
