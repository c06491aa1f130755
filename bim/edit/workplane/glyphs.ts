/// Text as polygons, from the outlines of a font.

import type { Font, PathCommand } from 'opentype.js';
import { inPolygon, polygonArea, type Point } from '../../../base/plane';

export interface GlyphPolygon {
  poly: Point[]; // anticlockwise
  holes: Point[][];
}

export interface TextPolygons {
  polys: GlyphPolygon[]; // the line begins at 0, 0 and runs along x
  width: number; // of the whole line
  missing: string[]; // characters that no font has
}

const CURVE = 6; // steps of a curve
const CAP = 0.7; // height of capitals where a font doesn't state it

/// Capitals are as high as `height`. Of several fonts, each character comes from the first that has it.
export function textPolygons(fonts: Font | readonly Font[], text: string, { height }: { height: number }): TextPolygons {
  const all = [fonts].flat() as Font[];
  const result: TextPolygons = { polys: [], width: 0, missing: [] };
  let before = null as { font: Font; index: number } | null;
  for (const character of text.normalize('NFC')) {
    const font = all.find((each) => each.charToGlyphIndex(character) > 0);
    if (!font) {
      if (!result.missing.includes(character)) result.missing.push(character);
      before = null;
      continue;
    }
    const scale = height / (Number(font.tables.os2?.sCapHeight) || font.unitsPerEm * CAP);
    const glyph = font.charToGlyph(character);
    if (before?.font === font) result.width += kerning(font, before.index, glyph.index) * scale;
    const left = result.width;
    result.polys.push(...polygonsOf(contoursOf(glyph.path.commands).map((contour) => contour.map(([x, y]): Point => [left + x * scale, y * scale]))));
    result.width += (glyph.advanceWidth ?? 0) * scale;
    before = { font, index: glyph.index };
  }
  return result;
}

function kerning(font: Font, left: number, right: number): number {
  try {
    return font.getKerningValue(font.glyphs.get(left), font.glyphs.get(right)) || 0;
  } catch {
    return 0; // a table that the reader doesn't know
  }
}

/// The closed lines of a glyph, in the font's own units.
function contoursOf(commands: readonly PathCommand[]): Point[][] {
  const contours: Point[][] = [];
  let now: Point[] = [];
  let at: Point = [0, 0];
  const curve = (points: readonly Point[]) => {
    for (let step = 1; step <= CURVE; step++) now.push(bezier([at, ...points], step / CURVE));
  };
  for (const command of commands) {
    if (command.type === 'Z') {
      if (now.length > 2) contours.push(now);
      now = [];
      continue;
    }
    const to: Point = [command.x, command.y];
    if (command.type === 'M') now = [to];
    else if (command.type === 'L') now.push(to);
    else if (command.type === 'Q') curve([[command.x1, command.y1], to]);
    else curve([[command.x1, command.y1], [command.x2, command.y2], to]);
    at = to;
  }
  return contours.map((contour) => contour.filter((p, i) => p[0] !== contour[(i + 1) % contour.length][0] || p[1] !== contour[(i + 1) % contour.length][1]));
}

function bezier(points: readonly Point[], t: number): Point {
  if (points.length === 1) return points[0];
  return bezier(points.slice(1).map((q, i): Point => [points[i][0] + (q[0] - points[i][0]) * t, points[i][1] + (q[1] - points[i][1]) * t]), t);
}

/// Contours inside an odd number of others are holes of the innermost one round them.
function polygonsOf(contours: readonly Point[][]): GlyphPolygon[] {
  const around = contours.map((contour) => contours.filter((other) => other !== contour && inPolygon(other, contour[0])));
  const turn = (contour: Point[], way: number) => (Math.sign(polygonArea(contour)) === way ? contour : contour.toReversed());
  const polys = new Map(contours.filter((_, i) => around[i].length % 2 === 0).map((contour) => [contour, { poly: turn(contour, 1), holes: [] as Point[][] }]));
  contours.forEach((contour, i) => {
    if (around[i].length % 2 === 0) return;
    const [outer] = around[i].toSorted((a, b) => Math.abs(polygonArea(a)) - Math.abs(polygonArea(b)));
    polys.get(outer)?.holes.push(turn(contour, -1));
  });
  return [...polys.values()];
}

export const areaOf = (polys: readonly GlyphPolygon[]): number =>
  polys.reduce((sum, { poly, holes }) => sum + Math.abs(polygonArea(poly)) - holes.reduce((cut, hole) => cut + Math.abs(polygonArea(hole)), 0), 0);
