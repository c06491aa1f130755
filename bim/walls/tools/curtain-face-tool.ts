/// A curtain wall on a face of the model: any flat face that is clicked in the 3D view, upright, sloping or level.

import { boxOf, polygonArea, type Point } from '../../../base/plane';
import { fromPlane, toPlane, type Frame, type Vector, planeOfFace } from '../../../base/plane-frame';
import { iconNames } from '../../../shell/icons/icon';
import { h } from '../../../shell/look/h';
import type { HalvynContext } from '../../core/state';
import { modelSpace } from '../../plan/plan-space';
import { apply } from '../../ifc/geometry/math';
import { lengthInput, optionField } from '../../plan/draw/fields';
import type { DrawExtension, DrawKit } from '../../plan/draw/kit';
import { placeCurtain } from '../curtain/curtain-ops';
import { CURTAIN_DEFAULTS } from '../curtain/layout';
import { unionEdges } from '../graphics/plan-graphics';

/**
 * Turns a click in the 3D view into a curtain wall on the flat face that was hit. While the tool
 * is on, viewer.placing holds its placing object, whose move marks the face under the pointer, and
 * listeners on the canvas tell a click from a drag. faceAt brings the triangles of the face into a
 * frame and outline in model space, and take commits these with the spacings from the options. A
 * click in the plan only brings up the 3D view.
 */
const [faceIcon] = iconNames('cube-unfolded');
const CLICK = 4; // px

interface Face {
  frame: Frame;
  outline: Point[];
  key: number | null; // of the element that it belongs to
  tris: number[]; // as the 3D view draws them
}

export function curtainFaceTool(app: HalvynContext, kit: () => DrawKit): DrawExtension {
  const { viewer } = app.ST;
  const settings = { spacingU: CURTAIN_DEFAULTS.spacingU, spacingV: CURTAIN_DEFAULTS.spacingU };
  let options: HTMLElement | null = null;
  let press: [x: number, y: number] | null = null;
  let wired: HTMLElement | null = null;

  const fill = () => {
    const { t, status } = kit();
    options ??= h('div', { class: 'plan-options' });
    const field = (key: keyof typeof settings, label: string) =>
      optionField(t(label), lengthInput(settings[key], `cwf${key}`, (mm) => void (settings[key] = mm), { zero: true, refused: () => status(t('model.err.length'), true) }));
    options.replaceChildren(field('spacingU', 'curtain.spacing.u'), field('spacingV', 'curtain.spacing.v'));
    return options;
  };

  // Points go from the viewer's space to the model's and then to u and v on the plane of the face.
  // The result is null when there is no model space, no face, no plane or no outline.
  const faceAt = (x: number, y: number): Face | null => {
    const entry = app.cur();
    const space = entry && modelSpace(viewer, entry);
    const hit = viewer.measureAt(x, y);
    // The triangles are one flat list of x, y and z, so 9 numbers are the least that make one. 18
    // numbers give 6 points below, and those 2 triangles.
    if (!space || !hit?.face || hit.face.tris.length < 9) return null;
    const own = (p: readonly number[]): Vector => apply(space.fromViewer, p[0], p[1], p[2]);
    const { tris } = hit.face;
    const points = Array.from({ length: tris.length / 3 }, (_, i) => own(tris.slice(3 * i, 3 * i + 3)));
    const plane = planeOfFace(points.flat(), own(hit.point), own(viewer.camera.position.toArray()));
    if (!plane) return null;
    const flat = points.map((p) => toPlane(plane, p).slice(0, 2) as unknown as Point);
    const triangles = Array.from({ length: flat.length / 3 }, (_, i) => flat.slice(3 * i, 3 * i + 3));
    // The loop with the largest area is taken as the outer edge, and smaller ones, such as holes,
    // are left out. The sign is dropped because it only tells which way a loop winds.
    const [outer] = unionEdges(triangles).sort((a, b) => Math.abs(polygonArea(b)) - Math.abs(polygonArea(a)));
    if (!outer) return null;
    // it stands on the face, and its own axes begin at the lower left corner
    const { x0, y0 } = boxOf(outer);
    // Half the mullion depth is added along the normal: a depth of 100 puts the origin 50 off the
    // face.
    const frame = { ...plane, o: fromPlane(plane, x0, y0, CURTAIN_DEFAULTS.mullion.depth / 2) };
    return { frame, outline: outer.map(([u, v]): Point => [u - x0, v - y0]), key: hit.key, tris };
  };

  const take = (x: number, y: number) => {
    const { commit, level, status, t, writer, kb } = kit();
    const face = faceAt(x, y);
    if (!face) return status(t('curtain.err.noface'), true);
    const w = writer();
    // Taking off kb turns the 3D view's key into the writer's. The storey of the clicked element
    // comes first, and the level shown is used only when that gives no guid.
    const storey = face.key === null ? null : w.storeyOf(face.key - kb);
    const guid = (storey !== null && w.guidOf(storey)) || level?.guid;
    if (!guid) return;
    commit(placeCurtain({ storey: guid, source: 'face', frame: face.frame, outline: face.outline, ...settings }), { label: t('curtain.system'), verb: t('model.verb.drew') });
  };

  // This must stay one object, because comparing it with viewer.placing is how the code knows that
  // the tool still holds the view. A miss passes an empty list of faces, which leaves none marked.
  const placing = { move: (_: unknown, event: PointerEvent) => viewer.setMeasureOverlay({ faces: [faceAt(event.clientX, event.clientY)?.tris ?? []].filter(({ length }) => length) }) };
  const wire = () => {
    // Listeners are added once for a canvas; adding them again would place two walls with one
    // click.
    if (wired === viewer.canvas) return;
    wired = viewer.canvas;
    wired.addEventListener('pointerdown', (event) => {
      // The listeners stay after the tool is left, so a press counts only while this tool holds
      // the view, and only for the main button.
      press = viewer.placing === placing && event.button === 0 ? [event.clientX, event.clientY] : null;
    }, true);
    // A release up to 4 px away is still a click: 3 across and 2 down is about 3.6 and counts, 3
    // and 3 is about 4.2 and is a drag.
    wired.addEventListener('pointerup', ({ clientX, clientY }) => {
      const from = press;
      press = null;
      // the 3D view finishes its own work on the click first
      if (from && Math.hypot(clientX - from[0], clientY - from[1]) <= CLICK) setTimeout(() => take(clientX, clientY));
    });
  };

  return {
    tools: ['byface'],
    face: () => ({ label: kit().t('curtain.tool.face'), icon: faceIcon, options: options ?? fill(), hint: kit().t('curtain.hint.face') }),
    toolChanged(name) {
      if (name === 'byface') {
        fill();
        wire();
        app.ST.modelUi?.ensure3d();
        viewer.placing = placing;
      } else if (viewer.placing === placing) {
        viewer.placing = null;
        viewer.setMeasureOverlay({});
      }
    },
    click() {
      app.ST.modelUi?.ensure3d();
    },
  };
}
