/// OBJ with its MTL: metres, Z up, one material for each paint.

import { type Def, faceTris, pointOf } from '../geometry/def';
import { plainPaint } from '../geometry/paint';
import { apply, det3 } from '../geometry/vec';
import type { Model } from '../model/model';

/**
 * Drops the leading # of a colour, so '#ff8800' becomes 'colour_ff8800'; an empty colour becomes
 * 'plain'. Both exports name materials here, which keeps `newmtl` and `usemtl` in step.
 */
const materialName = (color: string): string => (color ? `colour_${color.slice(1)}` : 'plain');

function paints(model: Model): string[] {
  const found = new Set<string>();
  model.walk((def, _m, _path, color) => {
    // The face's own paint comes first, then the colour handed down by the walk, then ''.
    // `exportOBJ` must choose in the same way, or it would use a material that the MTL doesn't
    // define.
    for (const face of def.faces.values()) found.add(plainPaint(face.color) ?? color ?? '');
  });
  return [...found].sort();
}

export function exportMTL(model: Model): string {
  // Reads two hex digits at `at`: for '#ff8000' and 3 that is '80', 128 / 255 = 0.501961.
  const part = (color: string, at: number) => (color ? (Number.parseInt(color.slice(at, at + 2), 16) / 255).toFixed(6) : '0.800000');
  const materials = paints(model).flatMap((color) => ['', `newmtl ${materialName(color)}`, `Kd ${part(color, 1)} ${part(color, 3)} ${part(color, 5)}`, 'Ka 0 0 0', 'Ks 0 0 0', 'd 1', 'illum 1']);
  return `${['# Wexlan materials', ...materials].join('\n')}\n`;
}

export function exportOBJ(model: Model, materials: string): string {
  const lines = ['# Wexlan, metres, Z up', `mtllib ${materials.replace(/\s/g, '_')}`];
  // OBJ numbers vertices from 1 through the whole file, so the count must not start again with
  // each part.
  let count = 0;
  let used: string | null = null;
  model.walk((def: Def, m, path, color) => {
    if (!def.faces.size) return;
    const corners = new Map<number, number>();
    for (const [v] of def.verts) {
      corners.set(v, ++count);
      lines.push(`v ${apply(m, pointOf(def, v)).map((value) => Number(value.toFixed(6))).join(' ')}`);
    }
    lines.push(`g ${(def.name || (path.length ? 'group' : 'model')).replace(/\s+/g, '_')}_${path.join('_') || '0'}`);
    for (const face of def.faces.values()) {
      const paint = plainPaint(face.color) ?? color ?? '';
      if (paint !== used) lines.push(`usemtl ${materialName((used = paint))}`);
      // a face with holes has no other form here than its triangles
      const rings = face.loops.length === 1 ? [face.loops[0]] : faceTris(def, face);
      // A mirrored placement turns the winding round, and reversing restores it. The copy protects
      // the ring, which may be the definition's own loop.
      for (const ring of rings) lines.push(`f ${(det3(m) < 0 ? [...ring].reverse() : ring).map((v) => corners.get(v)).join(' ')}`);
    }
  });
  return `${lines.join('\n')}\n`;
}

