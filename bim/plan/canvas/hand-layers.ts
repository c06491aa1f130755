/// The lines of a scene that is drawn by hand. Each layer of ruled lines has its twins here, one for each time that the
/// hand goes over it; they are made when they are first drawn. Cut parts that touch get one outline round all of them.

import type { Point } from '../../../base/plane';
import { runThrough } from '../../../base/slices';
import type { SceneHand, SceneSymbol } from '../scene/scene';
import { JoinedOutlines } from './joined-outlines';
import { PathLayer } from './paths';

/// The lines of a symbol: heavy, thin and dashed ones.
export interface SymbolPaths {
  whole: Path2D;
  thin: Path2D;
  dashed: Path2D | null;
}

export class HandLayers {
  private readonly twins = new Map<PathLayer, { records: readonly object[]; passes: PathLayer[] }>();
  private readonly outlines = new Map<PathLayer, JoinedOutlines>(); // by the layer of the walls
  private symbols = new WeakMap<SceneSymbol, SymbolPaths[]>();

  constructor(readonly hand: SceneHand) {}

  /// What to draw for a layer, in the order of the passes.
  of(layer: PathLayer): readonly PathLayer[] {
    let twin = this.twins.get(layer);
    if (!twin) {
      const passes = this.hand.passes.map((_, pass) => new PathLayer((record: never) => {
        const shape = layer.shapeOf(record);
        return shape && { box: shape.box, trace: (path, ox, oy) => shape.trace(this.hand.tracer(path as Path2D, pass, ox, oy), ox, oy) };
      }));
      this.twins.set(layer, (twin = { records: [], passes }));
    }
    if (twin.records !== layer.records) {
      twin.records = layer.records;
      for (const pass of twin.passes) pass.set(layer.records);
    }
    return twin.passes;
  }

  /// The outline round cut walls and other cut parts.
  round(walls: PathLayer, cuts: PathLayer): PathLayer {
    const outlines = this.outlinesOf(walls);
    runThrough(outlines.follow([walls, cuts]));
    return outlines.layer;
  }

  private outlinesOf(walls: PathLayer): JoinedOutlines {
    let found = this.outlines.get(walls);
    if (!found) this.outlines.set(walls, (found = new JoinedOutlines(this.hand.outline)));
    return found;
  }

  /// A symbol's paths for each pass. `trace` makes them with the hand in place of a path.
  symbol(symbol: SceneSymbol, trace: (pass: number) => SymbolPaths): SymbolPaths[] {
    let made = this.symbols.get(symbol);
    if (!made) this.symbols.set(symbol, (made = this.hand.passes.map((_, pass) => trace(pass))));
    return made;
  }

  /// Makes in steps what drawing would otherwise make at once.
  *making(scale: number, origin: Point, ruled: readonly PathLayer[], walls: PathLayer, cuts: PathLayer): Generator<void> {
    const outlines = this.outlinesOf(walls);
    yield* outlines.follow([walls, cuts]);
    for (const layer of [...ruled, outlines.layer]) for (const pass of this.of(layer)) yield* pass.making(scale, origin);
  }

  /// After the origin moved.
  renew(): void {
    this.symbols = new WeakMap();
    for (const { passes } of this.twins.values()) for (const pass of passes) pass.renew();
  }
}
