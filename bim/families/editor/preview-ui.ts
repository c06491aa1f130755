/// The family as it will stand, and the grips that size it. It is turned by dragging beside it and zoomed by the wheel.

import {
  boundsOf, dragHandle, exprFields, formatNumber, hotspotHandles, literal, setSolidField, sizeHandles, snap, type Evaluation, type FamilyRecipe, type Handle, type Said, type Vec3,
} from '../../../engines/family';
import { h } from '../../../shell/look/h';
import { familyMeshes } from '../family-mesh';
import { drawSolids, fitted, paint, projected, type Camera, type PictureMesh } from '../../library/solid-picture';
import type { EditorStep, FamilyEditing } from './editor';

const SVG = 'http://www.w3.org/2000/svg';
const STEP = 10; // mm, to which a dragged face goes
/**
 * Pairs the label of a box field with the index of its axis: y1 goes with 1, so its grip moves
 * along y. faceGrips finds the field by this label.
 */
const FACES = [['x0', 0], ['x1', 0], ['y0', 1], ['y1', 1], ['z0', 2], ['z1', 2]] as const;

export type GripMode = 'size' | 'solid' | 'hotspot';

interface Grip extends Omit<Handle, 'target'> {
  target: Handle['target'] | { kind: 'face'; solid: string; field: number };
}

export interface Preview {
  element: HTMLElement;
  /// Shows what the editor holds now.
  refresh(fit?: boolean): void;
  mode: GripMode;
}

export interface PreviewHost {
  editing: FamilyEditing;
  label: string;
  solid(): string; // the selected one
  say(problem: Said | null): void;
  dragged(): void; // the values on the way of a drag
  finished(): void;
}

/**
 * build evaluates the recipe, replaces meshes and box, lists the grips and draws. draw paints the
 * canvas, then lays the SVG arrows over it with the same camera. Dragging a grip edits the family
 * and builds again, while turning and zooming only draw. Nothing is evaluated before the first
 * refresh.
 */
export function createPreview({ editing, label, solid, say, dragged, finished }: PreviewHost): Preview {
  const canvas = h('canvas', { role: 'img', 'aria-label': label });
  const overlay = document.createElementNS(SVG, 'svg');
  const element = h('div', { class: 'fam-preview' }, canvas, overlay);
  let camera: Camera | null = null;
  let turn = { yaw: editing.recipe.host === 'wall' ? -25 : 150, pitch: 24 };
  // Multiplies the fitted scale. A resize fits the camera anew but keeps this, while refresh(true)
  // puts it back to 1.
  let zoom = 1;
  let meshes: PictureMesh[] = [];
  let grips: Grip[] = [];
  let box: readonly number[] = [0, 0, 0, 1, 1, 1];

  const size = (): [number, number] => [Math.max(1, element.clientWidth), Math.max(1, element.clientHeight)];
  const fit = () => {
    const [width, height] = size();
    camera = fitted(box, width, height, turn, 0.14);
  };
  const draw = (fine = 2) => {
    const [width, height] = size();
    if (!camera) fit();
    paint(canvas, drawSolids(meshes, { ...camera!, ...turn, scale: camera!.scale * zoom }, width, height, fine));
    drawGrips();
  };
  const view = (): Camera => ({ ...camera!, ...turn, scale: camera!.scale * zoom });
  const at = (p: Vec3) => projected(view(), ...size(), p);

  const listGrips = (ev: Evaluation) => {
    const { recipe, values } = editing;
    if (!ev.ok) grips = [];
    else if (preview.mode === 'hotspot') grips = hotspotHandles(recipe, values, editing.context());
    else if (preview.mode === 'solid') grips = faceGrips(recipe, solid(), ev);
    else grips = sizeHandles(recipe, values, editing.context());
  };
  /// An arrow at each grip, along its axis.
  const drawGrips = () => {
    const [width, height] = size();
    overlay.setAttribute('viewBox', `0 0 ${width} ${height}`);
    overlay.replaceChildren(
      ...grips.flatMap((grip, i) => {
        const [x, y] = at(grip.p);
        const [tx, ty] = at(along(grip, 100));
        const length = Math.hypot(tx - x, ty - y);
        // An axis that points at the viewer has no direction on screen. Leaving its arrow out also
        // keeps the division by dx and dy in pointermove away from zero. data-grip still holds the
        // index in grips, not a count of the arrows.
        if (length < 1) return [];
        const angle = (Math.atan2(ty - y, tx - x) * 180) / Math.PI;
        const g = document.createElementNS(SVG, 'g');
        g.setAttribute('class', 'grip');
        g.setAttribute('data-grip', String(i));
        g.setAttribute('transform', `translate(${x.toFixed(1)} ${y.toFixed(1)})`);
        const title = document.createElementNS(SVG, 'title');
        title.textContent = grip.label;
        const arrow = document.createElementNS(SVG, 'path');
        arrow.setAttribute('d', 'M-13 0L-6 -5.5V-2H6V-5.5L13 0L6 5.5V2H-6V5.5Z');
        arrow.setAttribute('transform', `rotate(${angle.toFixed(1)})`);
        g.append(title, arrow);
        return [g];
      }),
    );
  };

  // from is the step at the press, and each move is worked out from it and not from the move
  // before, so rounding doesn't add up. dx and dy are the pixels that 100 mm along the axis take
  // on screen.
  let drag: { grip: Grip; from: EditorStep; x: number; y: number; dx: number; dy: number } | null = null;
  let orbit: { x: number; y: number; yaw: number; pitch: number } | null = null;
  element.addEventListener('pointerdown', (event) => {
    if (event.button !== 0) return;
    const place = (event.target as Element).closest<SVGElement>('[data-grip]')?.dataset.grip;
    element.setPointerCapture(event.pointerId);
    if (place === undefined) {
      orbit = { x: event.clientX, y: event.clientY, ...turn };
      return;
    }
    const grip = grips[Number(place)];
    const [x, y] = at(grip.p);
    const [tx, ty] = at(along(grip, 100));
    drag = { grip, from: editing.now, x: event.clientX, y: event.clientY, dx: tx - x, dy: ty - y };
  });
  element.addEventListener('pointermove', (event) => {
    if (orbit) {
      // Half a degree of yaw and 0.4 of pitch for each pixel: 50 px down turns a pitch of 24 into
      // 44. The limit of 89 stops short of looking straight up or down.
      turn = { yaw: orbit.yaw - (event.clientX - orbit.x) * 0.5, pitch: Math.min(89, Math.max(-89, orbit.pitch + (event.clientY - orbit.y) * 0.4)) };
      draw(1);
    }
    if (!drag) return;
    const { grip, from, dx, dy } = drag;
    // The pointer's way projected onto the arrow, in mm. With dx 50 and dy 0, a move of 25 px
    // right and 40 down gives 25 * 50 / 2500 * 100 = 50, so what goes across the arrow counts for
    // nothing.
    const travel = (((event.clientX - drag.x) * dx + (event.clientY - drag.y) * dy) / (dx * dx + dy * dy)) * 100;
    const axis = grip.axis.findIndex((value) => value !== 0);
    const wanted = snap(grip.p[axis] + travel * grip.axis[axis], event.shiftKey ? 1 : STEP);
    const moved = moveGrip(from, grip, wanted);
    if ('key' in moved) return say(moved);
    say(null);
    editing.drag(moved);
    build(1);
    dragged();
  });
  // A face is written into its field as a number and changes the recipe; the other handles keep
  // the recipe and change the values. Either way the new step is built on the step at the press.
  const moveGrip = (from: EditorStep, { target }: Grip, wanted: number): EditorStep | Said => {
    const { recipe } = from;
    if (target.kind === 'face') {
      const result = setSolidField(recipe, target.solid, target.field, formatNumber(wanted));
      return result.ok ? editing.with({ recipe: result.fam }, from) : result.error;
    }
    const result = dragHandle(recipe, from.sizes[from.at].values, { target }, wanted, editing.context());
    return result.ok ? editing.with({ recipe, values: result.values }, from) : result.error;
  };
  const release = () => {
    // Both are cleared before finished is called, so that nothing it sets off finds a drag still
    // on. A turn has no step to finish and only needs the final drawing.
    const had = drag;
    if (!drag && !orbit) return;
    drag = orbit = null;
    if (had) {
      editing.finish(had.from);
      finished();
    }
    draw();
  };
  element.addEventListener('pointerup', release);
  element.addEventListener('pointercancel', release);
  element.addEventListener(
    'wheel',
    (event) => {
      event.preventDefault();
      // Wheel steps multiply, so equal steps in and out cancel: a deltaY of 100 gives a factor of
      // about 0.89, one of -100 about 1.13.
      zoom = Math.min(12, Math.max(0.3, zoom * Math.exp(-event.deltaY * 0.0012)));
      draw(1);
      clearTimeout(later);
      later = window.setTimeout(draw, 200);
    },
    { passive: false },
  );
  let later = 0;
  new ResizeObserver(() => {
    // Taking the element out of the page also reports a size, and fitting to that would spoil the
    // camera.
    if (!element.isConnected) return;
    fit();
    draw();
  }).observe(element);

  const build = (fine = 2) => {
    const ev = editing.evaluate();
    // When the recipe fails, the last good meshes and box stay in sight, marked stale, but
    // listGrips leaves no grips to pull.
    if (ev.ok) {
      meshes = familyMeshes(ev);
      box = boundsOf(ev) ?? box;
    }
    element.classList.toggle('stale', !ev.ok);
    listGrips(ev);
    draw(fine);
    return ev;
  };
  const preview: Preview = {
    element,
    mode: 'size',
    refresh(refit = false) {
      const { error } = build();
      if (refit) {
        zoom = 1;
        fit();
        draw();
      }
      if (error) say(error);
    },
  };
  return preview;
}

const along = ({ p, axis }: Pick<Grip, 'p' | 'axis'>, by: number): Vec3 => [p[0] + axis[0] * by, p[1] + axis[1] * by, p[2] + axis[2] * by];

/// Grips on those faces of a box that stand at a plain number.
function faceGrips(recipe: FamilyRecipe, id: string, ev: Evaluation): Grip[] {
  const own = recipe.solids.find((each) => each.id === id);
  const built = ev.solids.get(id);
  if (own?.op !== 'box' || built?.op !== 'box') return [];
  const fields = exprFields(own);
  return FACES.flatMap(([label, axis]): Grip[] => {
    const field = fields.findIndex((each) => each.label === label);
    const value = literal(fields[field].get());
    // A face placed by a formula has no plain number to overwrite, so it gets no grip.
    if (value === null) return [];
    // The middle of the face: for x1 at 600 on a box of 600 by 300 by 720 from the origin, that is
    // 600, 150, 360.
    const p = [0, 1, 2].map((i) => (i === axis ? value : (built.box[i] + built.box[i + 3]) / 2)) as Vec3;
    return [{ p, axis: [0, 1, 2].map((i) => Number(i === axis)) as Vec3, label, target: { kind: 'face', solid: id, field } }];
  });
}
