/// The page's colours, as the 3D view uses them.

import { Color, SRGBColorSpace } from 'three';

export interface ThemeColors {
  bg: Color;
  edge: Color;
  pick: Color;
  cap: Color;
  ink: Color; // as the page writes
}

export function readTheme(): ThemeColors {
  const style = getComputedStyle(document.documentElement);
  const read = (fallback: string, ...names: string[]) => {
    const text = names.map((name) => style.getPropertyValue(name).trim()).find((value) => value);
    return new Color().setStyle(text ?? fallback, SRGBColorSpace);
  };
  const bg = read('#f3f6f8', '--sheet', '--stage');
  const ink = read('#1d232b', '--ink');
  // lines are dark on a dark page too, as light ones would outshine the model; only what is thin stays told from the page
  const edge = luminance(ink) < luminance(bg) ? ink : bg.clone().lerp(ink, 0.045);
  return { bg, edge, ink, pick: read('#2f6fd6', '--layer-blue', '--accent'), cap: read('#4a5562', '--ink-2') };
}

export function isDark({ bg }: Pick<ThemeColors, 'bg'>): boolean {
  return luminance(bg) < 0.2;
}

function luminance({ r, g, b }: Color): number {
  return 0.2126 * r + 0.7152 * g + 0.0722 * b;
}
