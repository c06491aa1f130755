/// Pipes, ducts and trays of other programs that lie above the height at which a plan is cut. They show as those drawn
/// here do: whole, at whatever height of the storey.

import type { Point } from '../../base/plane';
import { meshOf, runsOf, type Run } from '../plan/cut/element-mesh';
import { viewerToPlan } from '../plan/cut/plane-cut';
import { EDGE, TopEdges } from '../plan/cut/top-edges';
import type { DrawExtension, DrawKit } from '../plan/draw/kit';
import type { SceneSymbol } from '../plan/scene/scene';
import { viewerToModel } from '../plan/scene/storey-plans';
import type { LoadedModel } from '../model/types';
import { convexHull } from '../write/library-item';

const CLASSES = [
  ...['PIPE', 'DUCT', 'CABLECARRIER', 'FLOW'].flatMap((kind) => [`IFC${kind}SEGMENT`, `IFC${kind}FITTING`]),
  'IFCVALVE', 'IFCDAMPER', 'IFCDUCTSILENCER', 'IFCAIRTERMINAL', 'IFCFLOWCONTROLLER',
];

interface Known {
  /**
   * Kept with `run` to tell whether the mesh is still the one that the symbol was made from.
   */
  elems: Run['batch']['elems'];
  run: number;
  low: number;
  symbol: SceneSymbol;
}

export function runsOfOthers(kit: () => DrawKit, model: () => LoadedModel | undefined): DrawExtension {
  const edges = new TopEdges();
  let own: ReadonlySet<number> = new Set();
  let storey = '';
  let known = new Map<number, Known>();

  const read = (key: number, runs: readonly Run[], toPlan: number[]): Known => {
    const [{ batch, run }] = runs;
    const last = known.get(key);
    // Compared by identity: while the viewer holds the same elements, the costly search for edges
    // is spared.
    if (last?.elems === batch.elems && last.run === run) return last;
    const { X, Y, Z, triangles } = meshOf(runs, toPlan);
    const found = edges.find(X, Y, Z, triangles, Infinity);
    const lines: number[] = [];
    // An edge holds x, y and z of both its ends; the plan needs no heights, so places 2 and 5 are
    // left out.
    for (let i = 0; i < found.length; i += EDGE) lines.push(found[i], found[i + 1], found[i + 3], found[i + 4]);
    const poly = convexHull(Array.from(X, (x, i): Point => [x, Y[i]]));
    return { elems: batch.elems, run, low: Z.reduce((low, z) => Math.min(low, z), Infinity), symbol: { key, lines: [lines], poly } };
  };

  return {
    tools: [],
    ownKeys(keys) {
      own = keys; // every tool adds its own to it
    },
    scene(scene, view) {
      const { S, kb, writer, levelAbove } = kit();
      const loaded = model();
      if (!view || !loaded || S.kind !== 'plan' || scene.draftingView) return;
      const w = writer();
      const { level, range } = view;
      // Schemas differ in their classes, so each is looked up before its elements are asked for.
      // Adding `kb` turns line ids into the viewer's keys, in which `own` is kept too.
      const keys = new Set(CLASSES.flatMap((name) => (w.file.schema.entity(name) ? w.index.ofType(name) : [])).map((id) => kb + id).filter((key) => !own.has(key)));
      if (!keys.size) return;
      const matrix = w.storeyWorld(level.id);
      const now = `${loaded.keyBase} ${matrix.join()}`;
      // Symbols are in the axes of a storey, so another storey, a moved one or another model makes
      // the kept ones useless.
      if (now !== storey) known = new Map();
      storey = now;
      const toPlan = viewerToPlan(viewerToModel(w), matrix);
      // The first that isn't 0 counts: the view's range, the distance to the storey above, the
      // storey's height, else 3000 mm.
      const top = range.top || (levelAbove ? levelAbove.elevation - level.elevation : 0) || level.height || 3000;
      // Built anew from the present keys, so elements that are gone drop out, while `read` still
      // finds the former entries in `known`.
      known = new Map([...runsOf(loaded, keys)].map(([key, runs]) => [key, read(key, runs, toPlan)]));
      // With a cut at 1200 and a top of 3000, a duct whose underside is at 2600 is added; one that
      // starts at 1200 or lower is not.
      for (const { low, symbol } of known.values()) if (low > scene.cutZ && low < top) scene.symbols.push(symbol);
    },
  };
}
