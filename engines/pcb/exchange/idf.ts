/// Reads IDF 3 component libraries, which carry the body shapes of parts between design tools.

import { boxOf, distance, same, type Box, type Point } from '../geometry/plane';
import { msg } from '../messages';
import { problem, type Problem } from '../problem';

export interface IdfSection {
  name: string; // the keyword in capitals, without its point
  args: string[];
  rows: string[][];
}

export interface IdfPart {
  pkg: string;
  pn: string;
  height: number; // mm
  outline: Point[];
  box: Box;
  kind: 'electrical' | 'mechanical';
}

const THOU = 0.0254; // mm

export function readIdfSections(input: string, problems: Problem[]): IdfSection[] {
  const sections: IdfSection[] = [];
  const warn = (code: string, key: string, fills: Record<string, unknown>, line: number) => problems.push(problem(`idf.read.${code}`, msg(`vadizavir.m.idf.${key}`, fills), { severity: 'warning', line }));
  let open: IdfSection | null = null;
  const lines = input.replace(/^\uFEFF/, '').split('\n');
  lines.forEach((raw, i) => {
    const line = raw.trim();
    if (!line || line.startsWith('#')) return;
    if (/^\.END_/i.test(line)) {
      if (line.split(/\s+/)[0].toUpperCase() !== `.END_${open?.name}`) warn('end', 'a_section_end_does_not', { line: line.slice(0, 40) }, i + 1);
      open = null;
    } else if (/^\.[a-z_]/i.test(line)) {
      if (open) warn('unclosed', 'section_is_not_closed', { name: open.name }, i + 1);
      const [keyword, ...args] = words(line);
      open = { name: keyword.slice(1).toUpperCase(), args, rows: [] };
      sections.push(open);
    } else open?.rows.push(words(line));
  });
  const last = sections.at(-1);
  if (open && last) warn('unclosed', 'section_is_not_closed', { name: last.name }, lines.length);
  return sections;
}

/// Words by white space; a name with blanks stands in double quotes.
const words = (line: string): string[] => [...line.matchAll(/"([^"]*)"|\S+/g)].map(([word, quoted]) => quoted ?? word);

/// The components by geometry name and part number, joined by a zero character.
export function readIdfLibrary(input: string, { segments = 32 }: { segments?: number } = {}): { parts: Map<string, IdfPart>; problems: Problem[] } {
  const problems: Problem[] = [];
  const parts = new Map<string, IdfPart>();
  for (const { name, rows } of readIdfSections(input, problems)) {
    if (name !== 'ELECTRICAL' && name !== 'MECHANICAL') continue;
    const [[pkg = '', pn = '', units = '', height = ''] = [], ...rest] = rows;
    const scale = units.toUpperCase() === 'THOU' ? THOU : 1;
    const points = rest.filter(([label]) => label === '0').map((row) => row.slice(1, 4).map(Number));
    const outline = loopOf(points.filter((row) => row.length > 1 && row.every(Number.isFinite)), segments).map(([x, y]): Point => [x * scale, y * scale]);
    if (outline.length < 3) {
      problems.push(problem('idf.read.component', msg('vadizavir.m.idf.component_has_no_outline_skipped', { h: pkg || '?' }), { severity: 'warning', key: pkg }));
      continue;
    }
    parts.set(`${pkg}\0${pn}`, { pkg, pn, height: (Number.isFinite(Number(height)) ? Number(height) : 0) * scale, outline, box: boxOf(outline), kind: name === 'ELECTRICAL' ? 'electrical' : 'mechanical' });
  }
  return { parts, problems };
}

/// A loop of places, each with the angle of the arc that leads to it. At 360 degrees the place before is the middle of
/// a full circle.
function loopOf(rows: readonly number[][], segments: number): Point[] {
  const points: Point[] = [];
  for (const [x, y, angle = 0] of rows) {
    const [to, from] = [[x, y] as Point, points.at(-1)];
    if (!from || !angle) {
      points.push(to);
      continue;
    }
    const full = Math.abs(angle) >= 360;
    const sweep = ((full ? 360 : angle) * Math.PI) / 180;
    const centre = full ? from : centreOf(from, to, sweep);
    const start = full ? to : from;
    if (full) points.pop();
    const steps = Math.max(2, Math.ceil((Math.abs(sweep) / (2 * Math.PI)) * segments));
    const [r, first] = [distance(start, centre), Math.atan2(start[1] - centre[1], start[0] - centre[0])];
    for (let i = 1; i <= steps; i++) points.push([centre[0] + r * Math.cos(first + (i * sweep) / steps), centre[1] + r * Math.sin(first + (i * sweep) / steps)]);
  }
  if (points.length > 1 && same(points[0], points[points.length - 1])) points.pop();
  return points;
}

function centreOf([ax, ay]: Point, [bx, by]: Point, sweep: number): Point {
  const far = 1 / (2 * Math.tan(sweep / 2)); // from the chord's middle, in chord lengths to the left
  return [(ax + bx) / 2 - (by - ay) * far, (ay + by) / 2 + (bx - ax) * far];
}
