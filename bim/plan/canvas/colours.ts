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
} as const;

export type PlanColours = Record<keyof typeof TOKENS, string>;

export function readColours(element: Element): PlanColours {
  const style = getComputedStyle(element);
  return Object.fromEntries(Object.entries(TOKENS).map(([name, token]) => [name, style.getPropertyValue(token).trim()])) as PlanColours;
}
