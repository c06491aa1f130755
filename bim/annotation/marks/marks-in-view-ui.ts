/// The marks of a room's elevation on the screen.

import type { HalvynContext } from '../../core/state';
import { officeTextHeight } from '../../core/office/store';
import { getDisplayUnits } from '../../core/units';
import { tracePolygon, traceSegments } from '../../plan/canvas/paths';
import type { DrawKit } from '../../plan/draw/kit';
import type { SceneSymbol } from '../../plan/scene/scene';
import type { DrawingPart, DrawingWindow } from '../../views/drawings/drawing-ui';
import { marksInView } from './marks-in-view';

const TAG = 2.5; // mm on paper, of capitals
const FITTED = 50; // the scale of a view that has none

/**
 * shown() works the symbols out and keeps them in `symbols`; paint() only draws what the last
 * shown() left there, and draws nothing before the first.
 */
export function interiorMarks(app: HalvynContext, kit: () => DrawKit, window: DrawingWindow): DrawingPart {
  let symbols: SceneSymbol[] = [];
  return {
    shown() {
      const { frame, key } = window;
      const { data, levels } = kit().S;
      const elevations = new Map(levels.map(({ id, elevation }) => [id, elevation]));
      // Without a key, views or a scale, FITTED steps in, so that 2.5 mm on paper becomes 2.5 * 50
      // = 125 mm in the view.
      const scale = (key && app.ST.views?.projectedSettings(key).scale) || FITTED;
      const height = (officeTextHeight(app.cur(), 'tag') ?? TAG) * scale;
      // Without a frame or data the old symbols are dropped. A storey that isn't listed counts as
      // lying at the base of the frame.
      symbols = frame && data ? marksInView(kit().writer(), frame, { ...data, elevationOf: (storey) => elevations.get(storey) ?? frame.base }, height, getDisplayUnits()) : [];
    },
    paint(ctx, frame, colours) {
      ctx.save();
      ctx.textAlign = 'center';
      ctx.textBaseline = 'middle';
      ctx.lineWidth = 0.8;
      for (const { fills = [], thin = [], texts = [] } of symbols) {
        ctx.save();
        // Turns y upwards for tracing alone: restored before the stroke, so that the line width
        // doesn't grow with the scale.
        ctx.transform(frame.scale, 0, 0, -frame.scale, ...frame.toScreen([0, 0]));
        ctx.beginPath();
        for (const fill of fills) tracePolygon(ctx, fill, 0, 0);
        for (const segs of thin) traceSegments(ctx, segs, 0, 0);
        ctx.restore();
        ctx.fillStyle = colours.sheet;
        ctx.strokeStyle = colours.ink2;
        // Filled before the stroke, so that the sheet's colour doesn't cover the inner half of the
        // outline.
        ctx.fill();
        ctx.stroke();
        ctx.fillStyle = colours.ink;
        for (const { at, text, size } of texts) {
          ctx.font = `500 ${size * frame.scale}px ${colours.font}`;
          ctx.fillText(text, ...frame.toScreen(at));
        }
      }
      ctx.restore();
    },
  };
}
