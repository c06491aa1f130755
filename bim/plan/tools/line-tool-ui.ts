/// Tools that draw lines from point to point, each an element and an undo step of its own: separators, beams,
/// grid lines.

import { distance, type Point } from '../../../base/plane';
import type { DrawExtension, DrawKit, OverlayRecord, ToolFace } from '../draw/kit';
import type { ToolOptions } from './options-ui';
import { createPen } from './pen-ui';

export interface LineTool {
  tool: string;
  face(drawing: boolean): Pick<ToolFace, 'label' | 'icon' | 'hint'>;
  options?: ToolOptions;
  single?: boolean; // every line stands alone; else the next one goes on from the last
  least?: number; // mm; a click nearer than that is taken for an unsteady hand,
  short?: string; // unless this text key says otherwise
  draw(a: Point, b: Point): boolean; // false when it was refused
  preview?(overlay: OverlayRecord, a: Point, b: Point): void;
}

export function lineTool(kit: () => DrawKit, { tool, face, options, single, least = 1, short, draw, preview }: LineTool): DrawExtension {
  const mine = () => kit().S.tool === tool;
  const pen = createPen(kit, (p) => {
    const { S, status, t } = kit();
    const from = S.chain.at(-1);
    if (!from) S.chain = [p];
    else if (distance(from, p) < least) return short && status(t(short), true);
    else if (draw(from, p)) S.chain = single ? [] : [p];
    kit().faceChanged();
  });
  const end = () => {
    if (!kit().S.chain.length) return false;
    kit().S.chain = [];
    pen.rest();
    kit().tracker.clear();
    kit().faceChanged();
    return true;
  };
  return {
    tools: [tool],
    face: () => ({ ...face(kit().S.chain.length > 0), options: options?.element }),
    refresh: () => mine() && options?.refresh(),
    toolChanged(name) {
      if (name === tool) options?.refresh();
      else pen.rest();
    },
    move: pen.move,
    click: pen.click,
    typed: pen.typed,
    dbl: end,
    key: (_, key) => key === 'enter' && end(),
    escape: end,
    overlay(overlay) {
      if (!mine()) return;
      pen.overlay(overlay);
      const from = kit().S.chain.at(-1);
      const to = pen.aim;
      if (!from || !to || distance(from, to) < least) return;
      if (preview) preview(overlay, from, to);
      else overlay.lines.push([...from, ...to]);
    },
  };
}
