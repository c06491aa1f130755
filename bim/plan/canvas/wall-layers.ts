/// The layers of cut walls, for close views. They are worked out when a wall first shows, and kept with its
/// record.

import type { Box, Point } from '../../../base/plane';
import type { ProjectMaterial } from '../../model/project/material';
import type { SceneWall } from '../scene/scene';
import type { PlanColours } from './colours';
import { boxOfNumbers, traceLine, tracePolygon, traceSegments } from './paths';

interface Layer {
  fill: ProjectMaterial['fill'];
  color: string;
  fillColor: string;
  area: Path2D;
  hatch: Path2D;
}

interface Layers {
  box: Box;
  layers: Layer[];
  lines: Path2D; // between them
  membranes: Path2D;
}

const LINE = 0.6; // px
const TINT = 0.55; // how strong materials show their colours

export class WallLayers {
  private known = new WeakMap<SceneWall, Layers>();
  private materials: readonly ProjectMaterial[] = [];
  private origin: Point = [0, 0];

  use(materials: readonly ProjectMaterial[], origin: Point): void {
    if (materials === this.materials && origin === this.origin) return;
    this.materials = materials;
    this.origin = origin;
    this.known = new WeakMap();
  }

  /// Draws over the filled walls: in quiet tones with a hatch for insulation and concrete, or, without one, in
  /// the colours of the materials.
  draw(ctx: CanvasRenderingContext2D, walls: readonly SceneWall[], view: Box, px: number, colours: PlanColours, crossing: string | CanvasPattern | null): void {
    ctx.lineWidth = LINE * px;
    for (const wall of walls) {
      const { box, layers, lines, membranes } = this.of(wall);
      if (!layers.length || box.x0 > view.x1 || box.x1 < view.x0 || box.y0 > view.y1 || box.y1 < view.y0) continue;
      for (const { fill, color, fillColor, area, hatch } of layers) {
        if (crossing && fill === 'diagonal') continue; // has the hatch of the whole wall
        ctx.fillStyle = crossing && fill === 'crosshatch' ? crossing : fill === 'none' ? colours.sheet : colours.cutFill;
        ctx.fill(area);
        if (crossing || fill === 'none') continue;
        ctx.globalAlpha = TINT;
        ctx.fillStyle = color;
        ctx.fill(area);
        ctx.strokeStyle = fillColor;
        ctx.stroke(hatch);
        ctx.globalAlpha = 1;
      }
      ctx.strokeStyle = colours.ink3;
      ctx.stroke(lines);
      ctx.setLineDash([6 * px, 3 * px]);
      ctx.stroke(membranes);
      ctx.setLineDash([]);
    }
  }

  private of(wall: SceneWall): Layers {
    let layers = this.known.get(wall);
    if (!layers) this.known.set(wall, (layers = this.read(wall)));
    return layers;
  }

  private read({ layers: layersOf, pieces }: SceneWall): Layers {
    const [ox, oy] = this.origin;
    const { layers, boundaries } = layersOf?.(this.materials, pieces) ?? { layers: [], boundaries: [] };
    const [lines, membranes] = [new Path2D(), new Path2D()];
    for (const { paths, membrane } of boundaries) for (const points of paths) traceLine(membrane ? membranes : lines, points, ox, oy);
    return {
      box: boxOfNumbers(...pieces.map((piece) => piece.flat())),
      lines,
      membranes,
      layers: layers.map(({ fill, color, fillColor, polys, hatch }) => {
        const [area, hatched] = [new Path2D(), new Path2D()];
        for (const polygon of polys) tracePolygon(area, polygon, ox, oy);
        traceSegments(hatched, hatch, ox, oy);
        return { fill, color, fillColor, area, hatch: hatched };
      }),
    };
  }
}
