/// The colours that elements are painted with, for light and dark backgrounds. Colours of a scheme travel in
/// files, so they are written as "#rrggbb".

import type { ElementKind } from './kinds';

export type Theme = 'light' | 'dark';

/// For values without an order. The first three also tell removed, added and changed elements apart.
export const CATEGORICAL: Record<Theme, readonly string[]> = {
  light: ['#d24d45', '#54b66e', '#edb345', '#407bc5', '#a569bf', '#40b1b7', '#eb883b', '#e28dae', '#b0c352', '#635ea5', '#8ac7ea', '#978642'],
  dark: ['#e4645a', '#6dc983', '#f8c05c', '#558ed6', '#b77dd0', '#5dc3c9', '#fc9d57', '#f4a1c1', '#c3d66d', '#7471b6', '#9ad3f5', '#a99859'],
};

/// For ranges of numbers, from small to large: the largest stand out most from the background.
export const RANGES: Record<Theme, readonly string[]> = {
  light: ['#ebe8b2', '#a5d692', '#3dc099', '#009fa9', '#1377a0', '#3f5279'],
  dark: ['#3a4c73', '#006f98', '#00949e', '#29b28c', '#95c582', '#d7d49f'],
};

/// Values beyond the listed ones, and elements without a value.
export const OTHER_COLOR: Record<Theme, string> = { light: '#9fa2a5', dark: '#76797c' };
export const NONE_COLOR: Record<Theme, string> = { light: '#dcdee0', dark: '#3b3d40' };

export const WHITE: Record<Theme, string> = { light: '#f7f7f4', dark: '#bcbec0' };

export const PASTEL: Record<ElementKind, Record<Theme, string>> = {
  wall: { light: '#e7ddcc', dark: '#9b9180' },
  curtain: { light: '#a6d2e8', dark: '#59879e' },
  window: { light: '#92d4e4', dark: '#3f899a' },
  door: { light: '#deb58e', dark: '#946b42' },
  floor: { light: '#c2c8cf', dark: '#787e85' },
  roof: { light: '#e3a797', dark: '#985d4d' },
  ceiling: { light: '#e8e9da', dark: '#9c9d8d' },
  stair: { light: '#cabce6', dark: '#80729c' },
  railing: { light: '#a7a7ca', dark: '#605f82' },
  column: { light: '#98b3d7', dark: '#4f6b8f' },
  beam: { light: '#abbcef', dark: '#6172a5' },
  foundation: { light: '#a79d91', dark: '#60564b' },
  furniture: { light: '#e2cc91', dark: '#988141' },
  services: { light: '#96d5b2', dark: '#468a68' },
  electrical: { light: '#eadd8e', dark: '#9f9037' },
  site: { light: '#a8ca96', dark: '#5e804a' },
  room: { light: '#c8e4e6', dark: '#7b999a' },
  other: { light: '#bbbec1', dark: '#727578' },
};

/// A colour as schemes hold it, in lower case, or nothing.
export function cleanColor(value: unknown): string | undefined {
  return typeof value === 'string' && /^#[0-9a-f]{6}$/i.test(value) ? value.toLowerCase() : undefined;
}
