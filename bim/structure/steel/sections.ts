/// Steel sections by name, however the name is written, with their area and outline.

import type { Point } from '../../../base/plane';
import { STEEL_TABLES, type SteelTable } from './tables';

interface Named {
  name: string; // as the tables spell it
  family: string;
  massPub?: number; // kg/m, as published
  density?: number; // kg/m³
}

/// Sizes in mm.
export type SteelSection = Named &
  (
    | { kind: 'I' | 'C'; d: number; bf: number; tw: number; tf: number; r: number; toe?: number } // depth, flange, web, root and toe radius
    | { kind: 'L'; b: number; h?: number; t: number } // `h` is the other leg of an unequal angle
    | { kind: 'RHS'; h: number; b: number; t: number; ro: number; ri: number } // outer and inner corner radius
    | { kind: 'CHS'; D: number; t: number }
  );
export type Plate = { kind: 'PL'; t: number; b: number };

export const STEEL_DENSITY = 7850; // kg/m³
const INCH = 25.4;
const POUND_FOOT = 1.48816; // kg/m

function rowsOf({ family, kind, unit, rows }: SteelTable): SteelSection[] {
  const [length, mass] = unit ? [INCH, POUND_FOOT] : [1, 1];
  return rows.split(';').map((row): SteelSection => {
    const [name, ...texts] = row.trim().split(/\s+/);
    const numbers = texts.map(Number);
    const published = (at: number) => (numbers[at] === undefined ? {} : { massPub: numbers[at] * mass });
    const [p, q, u, v, r] = numbers.map((value) => value * length);
    if (kind === 'I' || kind === 'C') return { name, family, kind, d: p, bf: q, tw: u, tf: v, r, ...published(5), ...(numbers[6] ? { toe: numbers[6] } : {}) };
    if (kind === 'L') return { name, family, kind, b: p, ...(p === q ? {} : { h: q }), t: u, ...published(3) };
    if (kind === 'CHS') return { name, family, kind, D: p, t: q, ...published(2) };
    // corner radii as the standards of hot finished and of cold formed tubes take them
    const [outer, inner] = unit ? [2, 1] : !family.startsWith('CF') ? [1.5, 1] : u <= 6 ? [2, 1] : u <= 10 ? [2.5, 1.5] : [3, 2];
    return { name, family, kind, h: p, b: q, t: u, ro: outer * u, ri: inner * u, ...published(3) };
  });
}

const families = new Map(STEEL_TABLES.map((table) => [table.family, table]));
const read = new Map<string, SteelSection[]>();

/// A family's sections in the order of its table.
export function familyRows(family: string): readonly SteelSection[] {
  let rows = read.get(family);
  const table = families.get(family);
  if (!rows) read.set(family, (rows = table ? rowsOf(table) : []));
  return rows;
}

export const sectionFamilies = (): { id: string }[] => STEEL_TABLES.map(({ family }) => ({ id: family }));
export const sectionNames = (family: string): string[] => familyRows(family).map(({ name }) => name);
/// What a list of a family's sizes says of one: its name without the family's.
export const sectionLabel = (name: string): string => {
  const section = findSection(name);
  return section?.name.slice(section.family.length).replaceAll('x', ' × ') ?? name;
};

let index: Map<string, SteelSection> | null = null;
const byName = () => (index ??= new Map([...families.keys()].flatMap((family) => familyRows(family).map((row): [string, SteelSection] => [row.name.toUpperCase(), row]))));

export function findSection(designation: string): SteelSection | null {
  const name = designation.toUpperCase();
  return byName().get(name) ?? ukAlias(name);
}

const UK = 'UB|UC|PFC|UEA|EA|CFSHS|CFRHS|CFCHS|SHS|RHS|CHS';

/// The section that an upper-case name means in one of the ways in which British sizes are written.
export function ukAlias(written: string): SteelSection | null {
  let name = written.replace(/\s/g, '').replace(/[×*]/g, 'X');
  name = name.replace(new RegExp(`^([\\dX.]+)(${UK})$`), '$2$1');
  name = name.replace(/^HF(?=[SRC]HS)/, '');
  name = name.replace(/^((?:CF)?SHS)([\d.]+)X([\d.]+)$/, '$1$2X$2X$3');
  name = name.replace(/^L([\d.]+)X([\d.]+)X([\d.]+)$/, (_, a: string, b: string, t: string) => `${Number(a) === Number(b) ? 'EA' : 'UEA'}${a}X${b}X${t}`);
  if (!new RegExp(`^(${UK})\\d`).test(name)) return null;
  const all = byName();
  return all.get(name) ?? (/X\d+$/.test(name) ? all.get(`${name}.0`) : undefined) ?? all.get(name.replace(/\.0$/, '')) ?? null;
}

/// The area of a section in mm².
export function exactArea(section: SteelSection | Plate): number {
  switch (section.kind) {
    case 'I':
    case 'C': {
      const { kind, d, bf, tw, tf, r } = section;
      return 2 * bf * tf + (d - 2 * tf) * tw + (kind === 'I' ? (4 - Math.PI) * r * r : 0);
    }
    case 'L':
      return section.t * (section.b + (section.h ?? section.b) - section.t);
    case 'RHS': {
      const { h, b, t, ro, ri } = section;
      return 2 * t * (h + b - 2 * t) - (4 - Math.PI) * (ro * ro - ri * ri);
    }
    case 'CHS':
      return Math.PI * (section.D - section.t) * section.t;
    case 'PL':
      return section.t * section.b;
    default:
      return 0;
  }
}

/// kg/m
export const massOf = (section: SteelSection): number => section.massPub ?? (exactArea(section) * (section.density ?? STEEL_DENSITY)) / 1e6;

/// The size of the box round a section, which stands about the member's axis.
export function boxOf(section: SteelSection | Plate): { width: number; depth: number } {
  switch (section.kind) {
    case 'I':
    case 'C':
      return { width: section.bf, depth: section.d };
    case 'L':
      return { width: section.b, depth: section.h ?? section.b };
    case 'RHS':
      return { width: section.b, depth: section.h };
    case 'CHS':
      return { width: section.D, depth: section.D };
    case 'PL':
      return { width: section.b, depth: section.t };
  }
}

/// The section's loops about the middle of its box, the outer one first, width along x. Round corners take some steps
/// per quarter.
export function outline(section: SteelSection | Plate, steps = 4): Point[][] {
  const { width, depth } = boxOf(section);
  const [x, y] = [width / 2, depth / 2];
  switch (section.kind) {
    case 'RHS': {
      const { t, ro, ri } = section;
      return [roundedRect(width, depth, ro, steps), roundedRect(width - 2 * t, depth - 2 * t, ri, steps, true)];
    }
    case 'CHS':
      return [circle(x, steps), circle(x - section.t, steps).reverse()];
    case 'PL':
      return [[[-x, -y], [x, -y], [x, y], [-x, y]]];
    case 'L': {
      const { t } = section;
      return [[[-x, -y], [x, -y], [x, -y + t], ...fillet([-x + t, -y + t], 1, 1, t, steps).reverse(), [-x + t, y], [-x, y]]];
    }
    case 'C': {
      const { tw, tf, r, toe, d } = section;
      const web = -x + tw;
      // those with round toes get thinner towards them, and have their thickness halfway
      const slope = toe ? (d > 300 ? 0.05 : 0.08) : 0;
      const [root, end] = [tf + slope * (x - tw), tf - slope * x];
      const cut = 0.7 * (toe ?? 0);
      const tips = (sign: 1 | -1): Point[] => (cut ? [[x, sign * (y - end + cut)], [x - cut, sign * (y - end)]] : [[x, sign * (y - end)]]);
      return [[[-x, -y], [x, -y], ...tips(-1), ...fillet([web, -y + root], 1, 1, r, steps).reverse(), ...fillet([web, y - root], 1, -1, r, steps), ...tips(1).reverse(), [x, y], [-x, y]]];
    }
    case 'I': {
      const { tw, tf, r } = section;
      const web = tw / 2;
      return [[
        [-x, -y], [x, -y], [x, -y + tf], ...fillet([web, -y + tf], 1, 1, r, steps).reverse(), ...fillet([web, y - tf], 1, -1, r, steps), [x, y - tf],
        [x, y], [-x, y], [-x, y - tf], ...fillet([-web, y - tf], -1, -1, r, steps).reverse(), ...fillet([-web, -y + tf], -1, 1, r, steps), [-x, -y + tf],
      ]];
    }
  }
}

/// The hollow corner at a point, whose sides run in the directions of two signs: from the upright side to the level one.
function fillet([x, y]: Point, sx: number, sy: number, r: number, steps: number): Point[] {
  if (!(r > 0)) return [[x, y]];
  return Array.from({ length: steps + 1 }, (_, i): Point => {
    const angle = (i / steps) * (Math.PI / 2);
    return [x + sx * r * (1 - Math.cos(angle)), y + sy * r * (1 - Math.sin(angle))];
  });
}

const circle = (r: number, steps: number): Point[] =>
  Array.from({ length: steps * 8 }, (_, i): Point => [r * Math.cos((i * Math.PI) / (4 * steps)), r * Math.sin((i * Math.PI) / (4 * steps))]);

/// A rectangle about the origin with round corners, anticlockwise from the lower right one.
export function roundedRect(w: number, h: number, r: number, seg: number, clockwise = false): Point[] {
  const centres: Point[] = [[w / 2 - r, -h / 2 + r], [w / 2 - r, h / 2 - r], [-w / 2 + r, h / 2 - r], [-w / 2 + r, -h / 2 + r]];
  const points = centres.flatMap(([cx, cy], corner) =>
    Array.from({ length: seg + 1 }, (_, i): Point => {
      const angle = ((corner - 1 + i / seg) * Math.PI) / 2;
      return [cx + r * Math.cos(angle), cy + r * Math.sin(angle)];
    }),
  );
  return clockwise ? points.reverse() : points;
}
