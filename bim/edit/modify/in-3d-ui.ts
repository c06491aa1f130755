/// Tools of the plan that take points, in the 3D view. A point is where the pointer meets a corner of the model, else
/// the floor of the storey shown; what the tool moves follows as lines. A move in the plan shows here as well.

import { dispose, type Dispose } from '../../../base/dispose';
import type { Point } from '../../../base/plane';
import { h } from '../../../shell/look/h';
import type { HalvynContext } from '../../core/state';
import type { DrawExtension, DrawKit } from '../../plan/draw/kit';
import type { Motion } from '../../model/moving/motions';
import { Ghosts3D } from './ghosts-3d-ui';
import { planPoint, planSpace, viewerPoint, type PlanSpace } from '../../plan/plan-space';

const CLICK = 4; // px

/// A tool that moves something by points.
export interface PointTool extends DrawExtension {
  /// What it would do if the pointer were clicked now.
  motions(): Motion[];
  /// The length, angle or factor that goes with it, in words.
  readout(): string;
}

export interface In3DParts {
  /// Whether the tool in hand takes points now; before, a click picks as always.
  active(): boolean;
  /// Gives the ghosts what the tool moves, when that is another thing than the last time.
  take(ghosts: Ghosts3D, space: PlanSpace): void;
}

export interface In3D {
  ghosts: Ghosts3D;
  /// Another tool is in hand, or something else is picked.
  follow(): void;
  /// Shows what the tool would do now.
  refresh(): void;
  dispose: Dispose;
}

export function pointsIn3D(app: HalvynContext, kit: () => DrawKit, tool: PointTool, { active, take }: In3DParts): In3D {
  const { viewer } = app.ST;
  const ghosts = new Ghosts3D(viewer);
  const tag = h('div', { class: 'pick-tag', 'aria-hidden': 'true', 'data-pick3d-tag': '', hidden: true });
  app.stage.view3d.append(tag);
  let space: PlanSpace | null = null;
  let press: { x: number; y: number } | null = null;

  const follow = () => {
    const { S } = kit();
    const entry = app.cur();
    space = active() && entry && S.level ? planSpace(viewer, entry, S.level) : null;
    if (space) {
      viewer.placing = placing;
      viewer.placeY = viewerPoint(space, [0, 0])[1];
      return;
    }
    if (viewer.placing === placing) viewer.placing = null;
    ghosts.show([], null);
    tag.hidden = true;
  };
  const refresh = () => {
    const motions = space ? tool.motions() : [];
    if (space && motions.length) take(ghosts, space);
    ghosts.show(motions, space);
  };

  /// A corner or an edge of the model under the pointer, else the floor.
  const at = (event: MouseEvent): Point | null => {
    if (!space) return null;
    const found = viewer.measureAt(event.clientX, event.clientY);
    if (found && found.snap !== 'face') return planPoint(space, found.point);
    const floor = viewer.planeHit(event.clientX, event.clientY, viewer.placeY);
    return 'p' in floor ? planPoint(space, floor.p) : null;
  };
  const moved = (event: MouseEvent) => {
    const p = at(event);
    if (p) tool.move?.(p, event);
    refresh();
    const text = p ? tool.readout() : '';
    tag.hidden = !text;
    tag.textContent = text;
    const { left, top } = app.stage.view3d.getBoundingClientRect();
    tag.style.translate = `${event.clientX - left + 14}px ${event.clientY - top + 16}px`;
  };
  const placing = { move: (_: unknown, event: PointerEvent) => moved(event) };
  const down = (event: PointerEvent) => {
    press = viewer.placing === placing && event.button === 0 ? { x: event.clientX, y: event.clientY } : null;
  };
  const up = (event: PointerEvent) => {
    const from = press;
    press = null;
    if (!from || Math.hypot(event.clientX - from.x, event.clientY - from.y) > CLICK) return;
    const p = at(event);
    if (p) tool.click?.(p, event);
    refresh();
  };
  const left = () => void (tag.hidden = true);
  viewer.canvas.addEventListener('pointerdown', down, true);
  viewer.canvas.addEventListener('pointerup', up);
  viewer.canvas.addEventListener('pointerleave', left);

  return {
    ghosts,
    follow,
    refresh,
    dispose: dispose(
      app.on('selection', follow),
      app.on('edit', follow),
      () => viewer.canvas.removeEventListener('pointerdown', down, true),
      () => viewer.canvas.removeEventListener('pointerup', up),
      () => viewer.canvas.removeEventListener('pointerleave', left),
      () => ghosts.dispose(),
      () => tag.remove(),
    ),
  };
}

/// The tool with what it does in 3D in step.
export function joined(tool: PointTool, in3d: () => In3D): DrawExtension {
  return {
    ...tool,
    toolChanged(name) {
      tool.toolChanged?.(name);
      in3d().follow();
    },
    overlay(overlay) {
      tool.overlay?.(overlay);
      in3d().refresh();
    },
  };
}
