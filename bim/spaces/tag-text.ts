/// What a room's or an area's tag says, and how much room it takes in plan.

/// The lines under number and name: its area, its size, both, none, or a formula after "f:".
export type TagLines = 'area' | 'size' | 'both' | 'none' | `f:${string}`;

export interface TagTexts {
  area?: string; // formatted
  size?: string;
  second?: string; // the tag's Lines setting
  formula?: string; // worked out
}

export interface TagSize {
  hgt: number; // text height, mm in the model
  gap: number; // from line to line
  w: number;
  h: number;
}

export const TAG_PAPER = 2.5; // mm on paper

export function cleanTagLines(value: unknown): TagLines {
  if (typeof value !== 'string') return 'area';
  if (value === 'size' || value === 'both' || value === 'none') return value;
  const formula = value.startsWith('f:') ? value.slice(2).trim() : '';
  return formula ? `f:${formula}` : 'area';
}

export function tagLines(target: { number?: string; name?: string }, { area = '', size = '', second = 'area', formula = '' }: TagTexts = {}): string[] {
  const lines = cleanTagLines(second);
  const extra = lines === 'area' ? [area] : lines === 'size' ? [size] : lines === 'both' ? [area, size] : lines === 'none' ? [] : [formula];
  return [target.number, target.name, ...extra].map((line) => String(line ?? '').trim()).filter(Boolean);
}

export function tagSize(lines: readonly string[], paper?: unknown, scale?: unknown): TagSize {
  const hgt = Math.max(0.1, Number(paper) || TAG_PAPER) * Math.max(1, Number(scale) || 100);
  const longest = Math.max(1, ...lines.map((line) => line.length));
  const gap = 1.5 * hgt;
  return { hgt, gap, w: longest * hgt * 0.6 + hgt, h: Math.max(1, lines.length) * gap + 0.5 * hgt };
}
