/// Tools that draw a closed outline: corner by corner, or as a rectangle from two opposite corners. The first
/// corner, Enter or a double click closes it; Backspace takes the last corner back.

import { centroidOf, distance, polygonArea, type Point } from '../../../base/plane';
import type { DrawExtension, DrawKit, ToolFace } from '../draw/kit';
import { fmtArea, lenMark } from '../../core/units';
import { polyProblem } from '../geometry/space-geometry';
import { POLY_KEYS } from '../geometry/floor-outline';
import type { ToolOptions } from './options-ui';
import { createPen } from './pen-ui';

export interface OutlineTool {
  tool: string;
  face(): Pick<ToolFace, 'label' | 'icon'> & { hint?: string };
  options?: ToolOptions;
  rectangle?(): boolean;
  /// What stands in the outline while it is drawn; its area when absent.
  measure?(area: number): string;
  /// Takes the outline. False when it was refused: the drawing then stays.
  finish(points: Point[]): boolean;
  /// What is wrong with an outline and where, for tools that say it better than in general; null when nothing is.
  check?(points: readonly Point[]): { said: string; at: Point[] } | null;
  /// What is said, as a text key, of an outline that this tool can't use.
  refused?: string;
  /// The tool was dropped, or Escape was pressed without a corner; true when something ended by it.
  dropped?(): boolean;
}

const CLOSE = 1; // mm

export function outlineTool(kit: () => DrawKit, { tool, face, options, rectangle = () => false, measure = (area) => fmtArea(area, kit().units), finish, check, refused, dropped }: OutlineTool): DrawExtension {
  const mine = () => kit().S.tool === tool;
  const corners = (points: readonly Point[], to: Point | null): Point[] => {
    if (!to) return [...points];
    if (!rectangle() || !points.length) return [...points, to];
    const [from] = points;
    return rectangleOf(from, to, kit().pv.turn);
  };

  const pen = createPen(kit, (p) => {
    const { S } = kit();
    const { chain } = S;
    if (chain.length && distance(chain[chain.length - 1], p) < CLOSE) return;
    if (rectangle() && chain.length) return close(corners(chain, p));
    if (chain.length > 2 && distance(chain[0], p) < CLOSE) return close(chain);
    S.chain = [...chain, p];
    kit().faceChanged();
  }, rectangle);

  const close = (points: Point[]) => {
    const { status, t } = kit();
    const found = points.length > 2 ? check?.(points) : null;
    const problem = polyProblem(points);
    if (found) status(found.said, true);
    else if (problem) status(t(refused ?? POLY_KEYS[problem]), true);
    else if (finish(points)) clear();
  };
  const clear = () => {
    kit().S.chain = [];
    pen.rest();
    kit().tracker.clear();
    kit().faceChanged();
  };

  return {
    tools: [tool],
    face() {
      const { t, S } = kit();
      const { length } = S.chain;
      const own = rectangle() ? ['building.hint.rect', 'building.hint.rect2'][Math.min(length, 1)] : length > 2 ? 'building.hint.close' : length ? 'building.hint.corner' : 'building.hint.outline';
      return { hint: t(own), ...face(), options: options?.element };
    },
    refresh: () => mine() && options?.refresh(),
    toolChanged(name) {
      if (name === tool) options?.refresh();
      else {
        pen.rest();
        dropped?.();
      }
    },
    move: pen.move,
    click: pen.click,
    boxes: () => rectangle() && !kit().S.chain.length,
    typed: pen.typed,
    dbl: () => kit().S.chain.length > 2 && close(kit().S.chain),
    key(_, key) {
      const { chain } = kit().S;
      if (!chain.length) return false;
      if (key === 'enter') {
        if (chain.length > 2 || refused) close(chain);
        if (chain.length < 3) clear();
      }
      if (key === 'backspace') pen.back();
      return true;
    },
    escape() {
      if (!kit().S.chain.length) return !!dropped?.();
      clear();
      return true;
    },
    overlay(overlay) {
      if (!mine()) return;
      const { S, units } = kit();
      pen.overlay(overlay);
      const shape = corners(S.chain, pen.aim);
      if (shape.length > 2) {
        overlay.walls.push(shape);
        overlay.bad ||= polyProblem(shape) === 'cross';
        if (overlay.bad) overlay.points.push(...(check?.(shape)?.at ?? []));
        overlay.hud = { p: centroidOf(shape), text: measure(Math.abs(polygonArea(shape))) };
        if (rectangle()) for (const [a, b] of [[shape[0], shape[1]], [shape[1], shape[2]]]) overlay.dims.push({ a, b, text: lenMark(distance(a, b), units) });
      } else if (shape.length === 2) overlay.lines.push([...shape[0], ...shape[1]]);
      overlay.points.push(...S.chain);
    },
  };
}

/// A rectangle that stands level on the page, also in a turned view.
export function rectangleOf(from: Point, to: Point, turn = 0): Point[] {
  const angle = (turn * Math.PI) / 180;
  const [c, s] = [Math.cos(angle), Math.sin(angle)];
  const [dx, dy] = [to[0] - from[0], to[1] - from[1]];
  const [u, v] = [dx * c - dy * s, dx * s + dy * c]; // on the page
  const at = (x: number, y: number): Point => [from[0] + x * c + y * s, from[1] - x * s + y * c];
  return [from, at(u, 0), to, at(0, v)];
}
