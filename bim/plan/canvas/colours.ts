/// The style tokens that the plan is drawn with, read from its element once for each colour space.

const TOKENS = {
  ink: '--ink',
  ink2: '--ink-2',
  ink3: '--ink-3',
  faint: '--faint',
  line: '--line',
  grid: '--grid',
  gridMinor: '--grid-minor',
  sheet: '--sheet',
  sheet2: '--sheet-2',
  action: '--action',
  actionSoft: '--action-soft',
  poche: '--poche',
  cutFill: '--cut-fill',
  hatch: '--hatch',
  blue: '--layer-blue',
  red: '--layer-red',
  font: '--font',
  // pens that a person gives a view
  'ink-3': '--ink-3',
  'layer-red': '--layer-red',
  'layer-orange': '--layer-orange',
  'layer-ochre': '--layer-ochre',
  'layer-green': '--layer-green',
  'layer-cyan': '--layer-cyan',
  'layer-blue': '--layer-blue',
  'layer-violet': '--layer-violet',
  'layer-magenta': '--layer-magenta',
} as const;

const PALE = 0.7; // how far linked models fade towards the sheet

export type PlanColours = Record<keyof typeof TOKENS | 'pale', string>;

export function readColours(element: Element): PlanColours {
  const style = getComputedStyle(element);
  const colours = Object.fromEntries(Object.entries(TOKENS).map(([name, token]) => [name, style.getPropertyValue(token).trim()])) as PlanColours;
  return { ...colours, pale: paleMix(colours.ink2, colours.sheet, PALE) };
}

/// A colour moved towards the paper by a share, 0 to 1. Colours are "#rrggbb"; another form stays as it is.
export function paleMix(colour: string, paper: string, share: number): string {
  const [from, to] = [colour, paper].map((each) => /^#([0-9a-f]{2})([0-9a-f]{2})([0-9a-f]{2})$/i.exec(each)?.slice(1).map((part) => parseInt(part, 16)));
  if (!from || !to) return colour;
  return `#${from.map((part, i) => Math.round(part + (to[i] - part) * share).toString(16).padStart(2, '0')).join('')}`;
}

/// The colour of a pen, or another one where it has none.
export function penColour(colours: PlanColours, pen: { color: string } | undefined, missing: string): string {
  if (!pen?.color) return missing;
  return pen.color.startsWith('#') ? pen.color : ((colours as Record<string, string | undefined>)[pen.color] ?? missing);
}

const DASHES: Readonly<Record<string, readonly number[]>> = { dashed: [6, 4], dotted: [1.5, 3], dashdot: [9, 3, 2, 3] }; // px

/// The dashes of a pen for a canvas on which a pixel is that large.
export const penDash = (pen: { dash: string } | undefined, px = 1): number[] => (pen ? (DASHES[pen.dash] ?? []) : []).map((part) => part * px);
