/// Colours as they are shown: "ink" is the theme's own, all others are "#rrggbb".

import type { Color } from '../../formats/dwg/colors';

export type Rgb = [r: number, g: number, b: number]; // 0 to 255

const BASIC = ['#ff0000', '#ffff00', '#00ff00', '#00ffff', '#0000ff', '#ff00ff', 'ink', '#808080', '#c0c0c0'];
const GREYS = ['#333333', '#505050', '#696969', '#828282', '#bebebe', 'ink'];
const VALUES = [1, 0.8, 0.6, 0.5, 0.3];

/// The colour of an index. The brightness steps are those of a screen, not of the drawing format's own table.
export function aciColor(index: number): string {
  if (!(index >= 1 && index <= 255)) return 'ink';
  if (index < 10) return BASIC[index - 1];
  if (index >= 250) return GREYS[index - 250];
  const step = (index - 10) % 10;
  return hsvHex(15 * Math.floor((index - 10) / 10), step % 2 ? 0.5 : 1, VALUES[step >> 1]);
}

export const displayColor = ({ rgb, index = 7 }: Color): string => (rgb === undefined ? aciColor(index) : `#${rgb.toString(16).padStart(6, '0')}`);

const hex = (channels: readonly number[]) => `#${channels.map((channel) => Math.max(0, Math.min(255, Math.round(channel))).toString(16).padStart(2, '0')).join('')}`;

export function hsvHex(hue: number, saturation: number, value: number): string {
  const channel = (n: number) => {
    const k = (n + hue / 60) % 6;
    return 255 * value * (1 - saturation * Math.max(0, Math.min(k, 4 - k, 1)));
  };
  return hex([channel(5), channel(3), channel(1)]);
}

/// Any text that is no "#rrggbb" gives the middle grey.
export function rgb(color: string): Rgb {
  const digits = /^#?([0-9a-f]{6})$/i.exec(color.trim())?.[1];
  if (!digits) return [128, 128, 128];
  const value = Number.parseInt(digits, 16);
  return [value >> 16, (value >> 8) & 255, value & 255];
}

/// The relative luminance of sRGB, 0 to 1.
export function luminance(color: string): number {
  const [r, g, b] = rgb(color).map((channel) => {
    const v = channel / 255;
    return v <= 0.03928 ? v / 12.92 : ((v + 0.055) / 1.055) ** 2.4;
  });
  return 0.2126 * r + 0.7152 * g + 0.0722 * b;
}

/// From `a` towards `b` by the fraction `t`.
export function mix(a: string, b: string, t: number): string {
  const [from, to] = [rgb(a), rgb(b)];
  return hex(from.map((channel, i) => channel + (to[i] - channel) * t));
}

/// A drawing colour that can be read on the background: pale ones are darkened on light, dark ones lightened on dark.
export function readable(color: string, dark: boolean): string {
  const light = luminance(color);
  if (!dark && light > 0.6) return mix(color, '#000000', 0.45);
  if (dark && light < 0.12) return mix(color, '#ffffff', 0.45);
  return color;
}
