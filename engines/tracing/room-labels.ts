/// The names of rooms among the texts of a plan: neither sizes nor numbers nor scales, the largest first.

export interface PageText {
  s: string;
  x: number; // where it begins
  y: number;
  h: number;
  w?: number;
  rot: number; // radians
}

export interface RoomLabel {
  name: string;
  at: [x: number, y: number]; // its middle
  h: number;
}

const MOST = 400;
const LONGEST = 40;
const WIDTH = 0.55; // of a letter, by its height

interface Run {
  s: string;
  x: number;
  y: number;
  h: number;
  w: number;
}

/// `k` is the size of the page's unit.
export function roomLabels(texts: readonly PageText[], k = 1): RoomLabel[] {
  const level = texts.filter(({ s, x, y, h, rot }) => s.trim() && Number.isFinite(x) && Number.isFinite(y) && h > 0 && Math.abs(Math.sin(rot)) < 0.1);
  const upright = level.filter(({ rot }) => Math.cos(rot) > 0);
  // texts that stand on their heads are read with the page turned round
  const turned = level.filter(({ rot }) => Math.cos(rot) <= 0).map((text) => ({ ...text, x: -text.x, y: -text.y }));
  const labels = (runs: readonly Run[], sign: number) =>
    runs.filter(({ s }) => isName(s)).map(({ s, x, y, h, w }): RoomLabel => ({ name: s.trim().replace(/\s+/g, ' ').slice(0, LONGEST), at: [sign * (x + w / 2) * k, sign * (y + 0.35 * h) * k], h: h * k }));
  return [...labels(runsOf(upright), 1), ...labels(runsOf(turned), -1)].sort((a, b) => b.h - a.h).slice(0, MOST);
}

function runsOf(texts: readonly PageText[]): Run[] {
  const runs: Run[] = [];
  const sorted = texts.map(({ s, x, y, h, w }) => ({ s: s.trim(), x, y, h, w: w && w > 0 ? w : s.trim().length * h * WIDTH })).sort((a, b) => b.y - a.y || a.x - b.x);
  const tallest = sorted.reduce((most, { h }) => Math.max(most, h), 0);
  let from = 0; // runs before it lie above all that comes
  for (const text of sorted) {
    while (from < runs.length && runs[from].y - text.y >= tallest / 2) from++;
    const run = runs.find((each, i) => i >= from && Math.abs(each.y - text.y) < 0.5 * each.h && Math.abs(each.h - text.h) < 0.25 * each.h && text.x >= each.x && text.x - (each.x + each.w) <= 1.5 * each.h);
    if (!run) runs.push({ ...text });
    else {
      run.s += ` ${text.s}`;
      run.w = Math.max(run.w, text.x + text.w - run.x);
    }
  }
  return runs;
}

function isName(text: string): boolean {
  const name = text.trim();
  const letters = name.match(/\p{L}/gu)?.length ?? 0;
  const digits = name.match(/\p{Nd}/gu)?.length ?? 0;
  return name.length <= LONGEST && letters >= 2 && letters > digits && !/^\d+\s*[:/]\s*\d+$/.test(name);
}
