/// How a person works: what they see first and which drawing aids are on. The aids are kept where the plan
/// editor reads them; a preset is a name for one setting of them all.

import { readAids, trackingKept, writeAids } from '../../plan/draw/aids';
import { SNAP_EVENT } from '../../plan/snap/snap-settings';
import { keepWallChoices, readWallChoices } from '../../walls/tools/wall-settings';

export interface StyleValues {
  views: 'split' | 'plan' | '3d'; // shown when a model opens
  snap: boolean;
  straight: boolean;
  track: boolean;
  grid: boolean;
  lengths: boolean; // of every wall, and not only of the selected ones
}

export interface WorkStyle {
  preset: string; // "custom" when the values are the person's own
  values: StyleValues;
  template: string; // that a new building starts from
  count: number; // values that differ from the first preset
}

export const PRESETS: Readonly<Record<string, StyleValues>> = {
  draw: { views: 'split', snap: true, straight: false, track: true, grid: true, lengths: false },
  exact: { views: 'split', snap: true, straight: true, track: true, grid: false, lengths: true },
  review: { views: '3d', snap: true, straight: false, track: false, grid: false, lengths: false },
};

export const STYLE_KEY = 'halvyn.workstyle';
export const STYLE_EVENT = SNAP_EVENT;

export function readStyle(): WorkStyle {
  const { views, template } = record();
  const { snap, straight, grid } = readAids();
  const values: StyleValues = {
    views: views === 'plan' || views === '3d' ? views : 'split',
    snap,
    straight,
    grid,
    track: trackingKept(),
    lengths: readWallChoices().dims === 'all',
  };
  const names = Object.keys(values) as (keyof StyleValues)[];
  const same = (other: StyleValues) => names.filter((name) => other[name] === values[name]).length;
  return {
    preset: Object.keys(PRESETS).find((preset) => same(PRESETS[preset]) === names.length) ?? 'custom',
    values,
    template: typeof template === 'string' ? template : '',
    count: names.length - same(PRESETS.draw),
  };
}

export function setPreset(preset: string): void {
  if (Object.hasOwn(PRESETS, preset)) write(PRESETS[preset]);
}

export function setOne(name: string, value: unknown): void {
  const known = readStyle().values;
  if (!Object.hasOwn(known, name)) return;
  const fits = name === 'views' ? ['split', 'plan', '3d'].includes(String(value)) : typeof value === 'boolean';
  if (fits) write({ ...known, [name]: value });
}

export const setStyleTemplate = (template: string): void => keep({ ...record(), template });

function write({ views, track, lengths, ...aids }: StyleValues): void {
  keep({ ...record(), views });
  writeAids(aids, track);
  keepWallChoices({ dims: lengths ? 'all' : 'selected' });
  dispatchEvent(new Event(STYLE_EVENT));
}

function record(): Record<string, unknown> {
  try {
    const value: unknown = JSON.parse(localStorage.getItem(STYLE_KEY) ?? '{}');
    return typeof value === 'object' && value !== null ? (value as Record<string, unknown>) : {};
  } catch {
    return {};
  }
}

function keep(value: Record<string, unknown>): void {
  try {
    localStorage.setItem(STYLE_KEY, JSON.stringify(value));
  } catch {
    // without a store every visit begins as the first one
  }
}
