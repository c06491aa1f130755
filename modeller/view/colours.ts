/// The view's colours, read from the page's tokens. What no token has stands here: the sides of faces and the fill of
/// cuts are part of the drawing, not of the interface.

export interface Colours {
  dark: boolean;
  bg: string;
  ink: string;
  ink2: string;
  sel: string;
  red: string;
  green: string;
  blue: string;
  magenta: string;
  front: string;
  back: string;
  cap: string;
  section: string;
}

export function readColours(root: HTMLElement = document.documentElement): Colours {
  const style = getComputedStyle(root);
  const token = (name: string, other: string) => style.getPropertyValue(name).trim() || other;
  const dark = root.dataset.space === 'model';
  return {
    dark,
    bg: token('--stage', '#f3f6f8'),
    ink: token('--ink', '#17202b'),
    ink2: token('--ink-3', '#34404e'),
    sel: token('--accent', '#1e48c8'),
    red: token('--bad', '#b3122e'),
    green: token('--good', '#17703a'),
    blue: token('--accent', '#1e48c8'),
    magenta: dark ? '#d889c0' : '#a3237a',
    front: '#f2efe7',
    back: dark ? '#8399ae' : '#a9bacb',
    cap: dark ? '#8d96a0' : '#4b5866',
    section: token('--warn', '#a8641a'),
  };
}

/// The colour in which a snap, or a line in a direction, shows.
export function kindColour(c: Colours, kind: string | undefined): string {
  const colours: Record<string, string> = {
    ...{ 'axis-x': c.red, 'axis-y': c.green, 'axis-z': c.blue, parallel: c.magenta, square: c.magenta },
    ...{ end: c.green, center: c.green, cross: c.green, mid: c.blue, origin: c.section, edge: c.red, face: c.blue, guide: c.magenta, guidept: c.magenta, plane: c.ink2 },
  };
  return colours[kind ?? ''] ?? c.ink;
}
