/// The person's settings: where they are kept, and what they change on the page. A suite-wide record
/// comes before each application's own; the page's first-paint script reads the same keys.

import { dispose, type Dispose } from '../../base/dispose';
import type { Space } from '../look/space';

export const SUITE_KEY = 'wj-settings-global';
export const SPACE_KEY = 'wj-space';
export const appKey = (app: string) => `wj-app-settings:${app}`;

export interface Settings {
  ui?: number; // interface scale, 0.8 to 1.4
  density?: 'compact' | 'comfortable';
  sound?: boolean; // a tone when long work ends; on unless false
  cube?: 'bottom'; // the corner of a 3D view that the view cube stands in; else the top one
  asDelay?: number; // seconds without an edit before a recovery copy is written
  asMax?: number; // seconds after which it is written in any case
}

export const SCALES = [0.8, 0.9, 1, 1.1, 1.25, 1.4];

/// What autosave does until the person says otherwise, and how far they may go, in seconds.
export const AUTOSAVE = { delay: 5, max: 60, least: 1, most: 3600 };

export function readSettings(app: string): Settings {
  const suite = parse(SUITE_KEY);
  const own = parse(appKey(app));
  const { ui, sound, cube, asDelay, asMax } = { ...own, ...suite };
  return {
    // a suite-wide scale counts even when it is out of range; a density counts only when it is one
    ui: typeof ui === 'number' && ui >= 0.8 && ui <= 1.4 ? ui : undefined,
    density: [suite.density, own.density].find((value) => value === 'compact' || value === 'comfortable'),
    sound: sound === false ? false : undefined,
    cube: cube === 'bottom' ? cube : undefined,
    asDelay: finite(asDelay),
    asMax: finite(asMax),
  };
}

/// Keeps the changed fields, suite-wide and for the application, and follows them at once.
/// `undefined` takes a field back to its default. Fields of others in the records stay.
export function changeSettings(app: string, change: Settings): void {
  for (const key of [SUITE_KEY, appKey(app)]) store(key, JSON.stringify({ ...parse(key), ...change }));
  applySettings(readSettings(app));
  if ('asDelay' in change || 'asMax' in change) dispatchEvent(new Event('wj-autosave-setting'));
}

/// One setting of a single feature, as it was kept.
export const readSetting = (app: string, name: string): unknown => parse(appKey(app))[name];

/// `undefined` takes it back to its default.
export function keepSetting(app: string, name: string, value: unknown): void {
  store(appKey(app), JSON.stringify({ ...parse(appKey(app)), [name]: value }));
}

/// Null follows the system.
export function chooseSpace(space: Space | null): void {
  store(SPACE_KEY, space);
  applySpace(space);
}

export function chosenSpace(): Space | null {
  const space = stored(SPACE_KEY);
  return space === 'paper' || space === 'model' ? space : null;
}

/// Follows the system's colour scheme, and settings that are changed in another page of the suite.
export function followSettings(app: string): Dispose {
  const elsewhere = (event: StorageEvent) => {
    if (event.key === null || event.key === SPACE_KEY) applySpace(chosenSpace());
    if (event.key === null || event.key === SUITE_KEY || event.key === appKey(app)) applySettings(readSettings(app));
  };
  const system = () => {
    if (!chosenSpace()) applySpace(null);
  };
  const dark = matchMedia('(prefers-color-scheme: dark)');
  addEventListener('storage', elsewhere);
  dark.addEventListener('change', system);
  return dispose(
    () => removeEventListener('storage', elsewhere),
    () => dark.removeEventListener('change', system),
  );
}

function applySpace(space: Space | null): void {
  const dark = matchMedia('(prefers-color-scheme: dark)').matches;
  document.documentElement.dataset.space = space ?? (dark ? 'model' : 'paper');
}

function applySettings({ ui = 1, density, cube }: Settings): void {
  const root = document.documentElement;
  root.classList.toggle('shell-ui-sized', ui !== 1);
  if (ui === 1) root.style.removeProperty('--shell-ui');
  else root.style.setProperty('--shell-ui', String(ui));
  if (density === 'compact') root.dataset.wjDensity = density;
  else delete root.dataset.wjDensity;
  if (cube) root.dataset.cube = cube;
  else delete root.dataset.cube;
  dispatchEvent(new Event('resize')); // canvases measure themselves again
}

function parse(key: string): Record<string, unknown> {
  try {
    const record: unknown = JSON.parse(stored(key) ?? 'null');
    return typeof record === 'object' && record !== null && !Array.isArray(record) ? (record as Record<string, unknown>) : {};
  } catch {
    return {};
  }
}

function stored(key: string): string | null {
  try {
    return localStorage.getItem(key);
  } catch {
    return null;
  }
}

function store(key: string, value: string | null): void {
  try {
    if (value === null) localStorage.removeItem(key);
    else localStorage.setItem(key, value);
  } catch {
    // a browser without storage follows the setting until the page is left
  }
}

const finite = (value: unknown) => (typeof value === 'number' && Number.isFinite(value) ? value : undefined);
