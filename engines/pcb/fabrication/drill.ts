/// Excellon drill files: one for plated holes, one for bare ones.

import type { Board } from '../board/board';
import { msg } from '../messages';
import { problem, type Problem } from '../problem';
import { MAKER, NO_DATE, tenths } from './numbers';

/**
 * The counts are of holes, not of tools, and a kind without holes has a count of 0 and no file.
 */
export interface DrillFiles {
  files: Record<string, string>; // "PTH.drl" and "NPTH.drl", where there are such holes
  counts: { plated: number; nonplated: number };
}

export function writeDrill(board: Board, { date = NO_DATE }: { date?: string } = {}): DrillFiles {
  const drills = board.drills();
  const files: DrillFiles['files'] = {};
  const [plated, bare] = [true, false].map((kind) => drills.filter((drill) => drill.plated === kind));
  for (const [name, holes, fn] of [['PTH.drl', plated, 'Plated'], ['NPTH.drl', bare, 'NonPlated']] as const) {
    if (!holes.length) continue;
    // Sizes are told apart in tenths of a micrometre and sorted as numbers, so T1 is the smallest.
    // Holes of 0.8 and 0.8004 mm give 8000 and 8004, thus two tools, though both are printed as
    // C0.800.
    const sizes = [...new Set(holes.map(({ drill }) => tenths(drill)))].sort((a, b) => a - b);
    files[name] = [
      'M48',
      `; DRILL file {${MAKER.vendor} ${MAKER.application}} date ${date}`,
      '; FORMAT={-:-/ absolute / metric / decimal}',
      `; #@! TF.FileFunction,${fn},1,${board.copper},${name.slice(0, -4)}`,
      '; #@! TF.FilePolarity,Positive',
      `; #@! TF.GenerationSoftware,${MAKER.vendor},${MAKER.application},${MAKER.version}`,
      'FMAT,2',
      'METRIC',
      ...sizes.map((size, i) => `T${i + 1}C${(size / 1e4).toFixed(3)}`),
      '%',
      'G90',
      'G05',
      ...sizes.flatMap((size, i) => [`T${i + 1}`, ...holes.filter(({ drill }) => tenths(drill) === size).map(({ x, y }) => `X${place(x)}Y${place(y)}`)]),
      'M30',
      '',
    ].join('\n');
  }
  return { files, counts: { plated: plated.length, nonplated: bare.length } };
}

/**
 * The rounded count divided by 1e4 has no more than four decimals, so nothing is lost in print:
 * 56.5 mm becomes 565000 and is written as 56.5000.
 */
const place = (mm: number): string => (tenths(mm) / 1e4).toFixed(4);

export interface DrillReading {
  tools: Record<string, number>; // diameters by "T1" and on
  holes: { x: number; y: number; dia: number | null }[];
  attrs: string[];
  problems: Problem[];
}

export function readDrill(text: string): DrillReading {
  const reading: DrillReading = { tools: {}, holes: [], attrs: [], problems: [] };
  // Until a tool is picked its name is empty, which is no key of `tools`, so a hole that comes too
  // early finds no diameter.
  let [body, metric, tool] = [false, false, ''];
  text.split('\n').forEach((raw, i) => {
    const line = raw.trim();
    if (line.startsWith('; #@!')) reading.attrs.push(line.slice(5).trim());
    else if (line === '%') body = true;
    else if (line === 'METRIC') metric = true;
    // Before the percent sign T1C0.800 defines a tool; after it a bare T1 picks one. Number makes
    // T01 and T1 the same key in both places.
    const defined = !body && /^T(\d+)C([\d.]+)/.exec(line);
    if (defined) reading.tools[`T${Number(defined[1])}`] = Number(defined[2]);
    if (!body) return;
    const picked = /^T(\d+)$/.exec(line);
    if (picked) tool = `T${Number(picked[1])}`;
    const hole = /^X(-?[\d.]+)Y(-?[\d.]+)$/.exec(line);
    if (!hole) return;
    const dia = reading.tools[tool] ?? null;
    // The hole is still kept, with null for its diameter, so that its place is not lost.
    if (dia === null) reading.problems.push(problem('drill.read.no-tool', msg('vadizavir.m.gerber.a_hole_before_any_tool'), { severity: 'error', line: i + 1 }));
    reading.holes.push({ x: Number(hole[1]), y: Number(hole[2]), dia });
  });
  // Numbers are taken as they stand and not converted, whatever the unit.
  if (!metric) reading.problems.push(problem('drill.read.units', msg('vadizavir.m.gerber.the_drill_file_is_not'), { severity: 'warning' }));
  return reading;
}
