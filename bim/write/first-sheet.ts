/// The first sheet of a new building: its lowest plan on paper, in the middle of the drawing area.

export interface StartSheet {
  number: string;
  title: string; // "{level}" stands for the name of the level shown; empty for the caller's own words
  paper: string;
  ratio: number; // 1 : ratio
}

export interface SheetSpec extends StartSheet {
  x: number; // mm from the paper's left edge, where the view's middle stands
  y: number; // and from its lower edge
}

/// Papers, landscape, as [width, height] in mm.
export const PAPERS: Readonly<Record<string, readonly [number, number]>> = {
  a4: [297, 210],
  a3: [420, 297],
  a2: [594, 420],
  a1: [841, 594],
  a0: [1189, 841],
  letter: [279.4, 215.9],
  tabloid: [431.8, 279.4],
  archc: [609.6, 457.2],
  archd: [914.4, 609.6],
};

const TITLE_BLOCK = 28; // mm, the strip at the paper's lower edge
const LONGEST_TITLE = 120;

export function firstSheet({ metric, title = '' }: { metric: boolean; title?: string }): StartSheet {
  const usual = metric ? { paper: 'a3', ratio: 100 } : { paper: 'tabloid', ratio: 96 };
  return { number: 'A-101', title: title.slice(0, LONGEST_TITLE), ...usual };
}

/// The sheet as it is written, or null when none is wanted.
export function sheetSpec(
  { sheet }: { sheet: StartSheet | null },
  { titleOf, levelName, papers = PAPERS }: { titleOf(level: string): string; levelName: string; papers?: typeof PAPERS },
): SheetSpec | null {
  if (!sheet) return null;
  const paper = [sheet.paper, 'tabloid'].find((each) => papers[each] ?? PAPERS[each])!;
  const [width, height] = papers[paper] ?? PAPERS[paper];
  const title = (sheet.title.replaceAll('{level}', levelName) || titleOf(levelName)).slice(0, LONGEST_TITLE);
  const round = (mm: number) => Math.round(mm * 10) / 10;
  return { number: sheet.number, title, paper, ratio: sheet.ratio, x: round(width / 2), y: round((height + TITLE_BLOCK) / 2) };
}

/// An office's choice: a sheet, null for none, and nothing when it is not one.
export function readSheet(given: unknown): StartSheet | null | undefined {
  if (given === 'none') return null;
  if (typeof given !== 'object' || given === null) return undefined;
  const { number, title, paper, ratio } = given as Record<string, unknown>;
  if (typeof paper !== 'string' || !Object.hasOwn(PAPERS, paper)) return undefined;
  const words = (value: unknown, most: number) => (typeof value === 'string' ? value.trim().slice(0, most) : '');
  return { number: words(number, 40) || 'A-101', title: words(title, LONGEST_TITLE), paper, ratio: Number.isFinite(ratio) && (ratio as number) > 0 ? (ratio as number) : 100 };
}
