/// Tools of the site that draw an open line, corner by corner. Enter or a double click ends it, Backspace takes the last
/// corner back.

import { distance, type Point } from '../../base/plane';
import type { DrawExtension, DrawKit, ToolFace } from '../plan/draw/kit';
import type { ToolOptions } from '../plan/tools/options-ui';
import { createPen, lineKeys } from '../plan/tools/pen-ui';

export interface LineTool {
  tool: string;
  face(): Pick<ToolFace, 'label' | 'icon' | 'hint'>;
  options?: ToolOptions;
  finish(points: Point[]): boolean; // false when it was refused: the line then stays
  closes?: boolean; // by a click on the first point, which then comes last again
}

export function lineTool(kit: () => DrawKit, { tool, face, options, finish, closes }: LineTool): DrawExtension {
  const pen = createPen(kit, (p) => {
    const { S } = kit();
    if (S.chain.length && distance(S.chain[S.chain.length - 1], p) < 1) return;
    S.chain = [...S.chain, p];
    kit().faceChanged();
    if (closes && S.chain.length > 3 && distance(S.chain[0], p) < 1) done();
  });
  const clear = () => {
    kit().S.chain = [];
    pen.rest();
    kit().faceChanged();
  };
  const done = () => {
    const { chain } = kit().S;
    if (chain.length > 1 && finish(chain)) clear();
  };
  return {
    tools: [tool],
    face: () => ({ ...face(), options: options?.element }),
    refresh: () => kit().S.tool === tool && options?.refresh(),
    toolChanged(name) {
      pen.rest();
      if (name === tool) options?.refresh();
    },
    move: pen.move,
    click: pen.click,
    typed: pen.typed,
    ...lineKeys(kit, pen, done, clear),
    overlay(overlay) {
      if (kit().S.tool !== tool) return;
      pen.overlay(overlay);
      const line = [...kit().S.chain, ...(pen.aim ? [pen.aim] : [])];
      overlay.lines.push(...line.slice(1).map((p, i) => [...line[i], ...p]));
      overlay.points.push(...kit().S.chain);
    },
  };
}
