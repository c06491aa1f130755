/// The cross-sections of analysed members, as the steel tables, profiles and bodies give them.

import { figuresOf, iShapeJ, openJ, rectangleJ, tubeJ, type FrameSection, type OpenShape, type SectionFigures, type SectionShape } from '../../../engines/structure';
import { boxOf, exactArea, familyRows, findSection, outline, sectionFamilies, type SteelSection } from '../steel/sections';

export type Section = Omit<FrameSection, 'id'>;

const TESTED = /^(W|S|IPE|HEA|HEB|UB|UC)$/;
const near = (value: number | undefined, of: number) => value !== undefined && Math.abs(value - of) <= Math.max(0.5, of / 100);

/// The name of the rolled I-section with these sizes, the first that one of the texts names; null when none has them.
export function rolledIShape(names: readonly unknown[], { d, bf, tw, tf }: { d?: number; bf?: number; tw?: number; tf?: number }): string | null {
  for (const name of names) {
    const row = namedSection(name);
    if (row?.kind === 'I' && TESTED.test(row.family) && near(d, row.d) && near(bf, row.bf) && near(tw, row.tw) && near(tf, row.tf)) return row.name;
  }
  return null;
}

/// A steel section that a text names, blanks and "HE200A" for "HEA200" allowed.
export function namedSection(name: unknown): SteelSection | null {
  if (typeof name !== 'string' || !name.trim()) return null;
  const plain = name.replace(/\s+/g, '').toUpperCase();
  return findSection(plain.replace(/^HE(\d+)([AB])$/, 'HE$2$1'));
}

export interface Measured {
  width: number;
  depth: number;
  A: number;
  Iy: number; // the larger one
  Iz: number;
}

/// How far a drawn section is from one of the tables, or infinite when it is another. Drawn ones often lack fillets.
function unlike(row: SteelSection, { width, depth, A }: Measured): number {
  const box = boxOf(row);
  const sides = near(Math.min(width, depth), Math.min(box.width, box.depth)) && near(Math.max(width, depth), Math.max(box.width, box.depth));
  const off = Math.abs(exactArea(row) / A - 1);
  return sides && off < 0.06 ? off : Infinity;
}

/// An angle may be as wide, deep and heavy as a tube.
function bendsAlike(row: SteelSection, { Iy, Iz }: Measured): boolean {
  const own = figuresOf(outline(row));
  const [large, small] = [Math.max(own.Iy, own.Iz), Math.min(own.Iy, own.Iz)];
  return Math.abs(large / Iy - 1) < 0.06 && Math.abs(small / Iz - 1) < 0.06;
}

/// The section of the tables that was drawn: the first that one of the texts names, or else the one that is most like it.
export function fittingSection(names: readonly unknown[], measured: Measured): SteelSection | null {
  for (const name of names) {
    const row = namedSection(name);
    if (row && unlike(row, measured) < Infinity) return row;
  }
  if (measured.A > 0.45 * measured.width * measured.depth) return null; // solid
  let best: SteelSection | null = null;
  for (const { id } of sectionFamilies()) {
    for (const row of familyRows(id)) if (unlike(row, measured) < (best ? unlike(best, measured) : Infinity) && bendsAlike(row, measured)) best = row;
  }
  return best;
}

/// Its outline is drawn finely, since the fillets are part of its area.
export function steelSection(row: SteelSection): Section {
  const shape = shapeOf(row);
  const figures = figuresOf(outline(row, 16), torsionOf(row));
  const open = shape ? null : openOf(row, figures);
  return { name: row.name, ...withoutCentre(figures), ...(shape ? { shape } : {}), ...(open ? { open } : {}) };
}

function openOf(row: SteelSection, { centre: [cx, cy], roll }: SectionFigures): OpenShape | null {
  if (row.kind !== 'C' && row.kind !== 'L') return null;
  const [points] = outline(row);
  const turned = (degrees: number) => {
    const [c, s] = [Math.cos((degrees * Math.PI) / 180), Math.sin((degrees * Math.PI) / 180)];
    return points.map(([x, y]): [number, number] => [(x - cx) * c + (y - cy) * s, (y - cy) * c - (x - cx) * s]);
  };
  // in its principal axes nothing is left to turn
  const own = [turned(roll), turned(-roll)].reduce((a, b) => (Math.abs(figuresOf([a]).roll) <= Math.abs(figuresOf([b]).roll) ? a : b));
  const far = (axis: 0 | 1) => Math.max(...own.map((p) => Math.abs(p[axis])));
  if ('tf' in row) return { kind: 'C', t: row.tf, ey: far(1), ez: far(0), Av: row.d * row.tw, flange: (row.bf - row.tw - row.r) / row.tf, web: (row.d - 2 * row.tf - 2 * row.r) / row.tw };
  const { b, h = b, t } = row;
  // EN 1993-1-1, table 5.2: 15 for each leg and 11.5 for both, where others have 14
  return { kind: 'L', t, ey: far(1), ez: far(0), Av: Math.max(b, h) * t, flange: 14 * Math.max(Math.max(b, h) / t / 15, (b + h) / (2 * t) / 11.5), web: 0 };
}

const withoutCentre = ({ A, Iy, Iz, J, roll }: SectionFigures) => ({ A, Iy, Iz, J, roll });

export function torsionOf(row: SteelSection): number {
  switch (row.kind) {
    case 'I':
      return iShapeJ(row.d, row.bf, row.tw, row.tf, row.r);
    case 'C':
      return openJ([[row.bf, row.tf], [row.bf, row.tf], [row.d - row.tf, row.tw]]);
    case 'L':
      return openJ([[row.b, row.t], [(row.h ?? row.b) - row.t, row.t]]);
    case 'CHS':
      return (Math.PI * (row.D ** 4 - (row.D - 2 * row.t) ** 4)) / 32;
    case 'RHS': {
      const { h, b, t, ro, ri } = row;
      const r = (ro + ri) / 2;
      const inside = (h - t) * (b - t) - (4 - Math.PI) * r * r;
      return tubeJ(inside, 2 * (h + b - 2 * t) - 2 * (4 - Math.PI) * r, t);
    }
  }
}

export function shapeOf(row: SteelSection): SectionShape | null {
  const hot = /^[SRC]HS\d/i.test(row.name);
  switch (row.kind) {
    case 'I':
      return { kind: 'I', d: row.d, bf: row.bf, tw: row.tw, tf: row.tf, r: row.r || 0 };
    case 'RHS':
      return { kind: 'RHS', h: row.h, b: row.b, t: row.t, ro: row.ro || 2 * row.t, hot };
    case 'CHS':
      return { kind: 'CHS', D: row.D, t: row.t, hot };
    default:
      return null;
  }
}

export const rectangle = (width: number, depth: number): Section => ({
  name: `${Math.round(width)} × ${Math.round(depth)}`,
  A: width * depth,
  Iy: (width * depth ** 3) / 12,
  Iz: (depth * width ** 3) / 12,
  J: rectangleJ(width, depth),
  roll: 0,
});
