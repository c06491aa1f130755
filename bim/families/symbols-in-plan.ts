/// Families that have a drawing of their own show it in plans, in place of the outlines of their solids.

import { turned, type Point } from '../../base/plane';
import { boundsOf, evaluateFamily, symbolGeometry } from '../../engines/family';
import type { DrawExtension, DrawKit } from '../plan/draw/kit';
import type { SceneSymbol } from '../plan/scene/scene';
import { readFamilyElements, type FamilyElement } from './family-elements';
import { evalCtx, familyFor } from './family-store';

/**
 * Both functions work from the same `drawn` list: `ownKeys` claims the keys of its elements on a
 * level, and `scene` pushes a symbol for them under the same key base plus id.
 */
export function familySymbols(kit: () => DrawKit): DrawExtension {
  // Kept until the writer's file is another one or its version changes, so a new plan of an
  // unchanged model doesn't read the elements again.
  let known: { of: unknown; version: number; all: FamilyElement[] } | null = null;
  const drawn = (level: number): FamilyElement[] => {
    const w = kit().writer();
    if (known?.of !== w.file || known.version !== w.file.version) {
      const shown = new Map<string, boolean>();
      const shows = (key: string) => {
        const symbol = shown.has(key) ? null : familyFor(w, key)?.symbol;
        // The answer is kept per family, so a hundred chairs of one family look it up once. A
        // family without symbol parts, or whose mode is 'cut', counts as not shown.
        if (!shown.has(key)) shown.set(key, !!symbol?.parts.length && symbol.mode !== 'cut');
        return shown.get(key)!;
      };
      known = { of: w.file, version: w.file.version, all: readFamilyElements(w).filter(({ family }) => shows(family)) };
    }
    return known.all.filter(({ storey }) => storey === level);
  };

  return {
    tools: [],
    ownKeys(keys, keyBase, { level }) {
      for (const { id } of drawn(level.id)) keys.add(keyBase + id);
    },
    scene(scene, view) {
      if (!view) return;
      const w = kit().writer();
      const ctx = evalCtx(w);
      for (const element of drawn(view.level.id)) {
        const ev = evaluateFamily(familyFor(w, element.family)!, { ...element.values, ...element.instance }, ctx);
        const box = boundsOf(ev);
        if (!box) continue;
        const angle = (element.rot * Math.PI) / 180;
        // Turns first and moves after, so the element's rotation is about its own origin, not that
        // of the plan.
        const at = (p: readonly number[]): Point => {
          const [x, y] = turned([p[0], p[1]], angle);
          return [element.x + x, element.y + y];
        };
        const [x0, y0, , x1, y1] = box;
        const symbol = { key: kit().kb + element.id, guid: element.guid, lines: [] as number[][], thin: [] as number[][], dashed: [] as number[][], fills: [] as Point[][], texts: [] as NonNullable<SceneSymbol['texts']>, poly: [[x0, y0], [x1, y0], [x1, y1], [x0, y1]].map(at) };
        // The cut height is made relative to the element: a cut at 1100 through one standing at
        // 300 asks for the symbol at 800.
        for (const item of symbolGeometry(ev.symbol, scene.cutZ - element.z)) {
          if (item.kind === 'text') {
            symbol.texts.push({ at: at(item.at), text: item.text, size: item.h });
            continue;
          }
          const pts = item.pts.map(at);
          // `i` counts from the sliced list, so `pts[i]` is the point before `p`. Points A, B, C
          // give the segments AB and BC, and a ring adds CA below.
          const segs = pts.slice(1).flatMap((p, i) => [...pts[i], ...p]);
          if (item.kind === 'ring') segs.push(...pts.at(-1)!, ...pts[0]);
          if (item.kind === 'ring' && item.fill !== 'none') symbol.fills.push(pts);
          (item.rule === 'cut' ? symbol.lines : item.rule === 'above' ? symbol.dashed : symbol.thin).push(segs);
        }
        scene.symbols.push(symbol);
      }
    },
  };
}
