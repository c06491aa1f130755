/// The drawing aids that the person switches: catching points, steps of the angle, drawing straight, tracking, the
/// background grid. They are remembered from visit to visit.

import type { Dispose } from '../../../base/dispose';
import { iconNames } from '../../../shell/icons/icon';
import { changeSnaps, readSnaps, SNAP_EVENT } from '../snap/snap-settings';
import { getDisplayUnits, lenMark } from '../../core/units';
import type { Aid } from './plan-status';

/**
 * Keeps the plan's drawing switches in local storage and turns them into buttons that show and
 * flip their own state. Snap, straight and grid are stored together as one JSON text, tracking has
 * a key of its own, and the angle steps live in the snap settings. The buttons work on the
 * caller's state object itself: a toggle flips the field in place, stores the whole object and
 * then calls back. Storage that can't be read counts as empty, so the defaults apply.
 */
export interface AidState {
  snap: boolean;
  straight: boolean;
  grid: boolean;
}

const KEY = 'halvyn.plan.aids';
const TRACK = 'halvyn.otrack';
const [magnet, turn, angle, route, dots] = iconNames('magnet', 'geometry', 'angle', 'route-2', 'grid-dots');

export function readAids(): AidState {
  const kept: Partial<Record<keyof AidState, unknown>> = parsed(stored(KEY));
  const flag = (value: unknown, otherwise: boolean) => (typeof value === 'boolean' ? value : otherwise);
  // Only real booleans are taken over. A stored {"snap":false,"grid":1} gives snap false, straight
  // false as nothing was kept, and grid true, since 1 is no boolean.
  return { snap: flag(kept.snap, true), straight: flag(kept.straight, false), grid: flag(kept.grid, true) };
}

export function writeAids(state: AidState, tracking: boolean): void {
  store(KEY, JSON.stringify(state));
  keepTracking(tracking);
}

/// Tells of changes that were made elsewhere than in the plan's own buttons.
export function onAidsChange(changed: () => void): Dispose {
  const stop = new AbortController();
  addEventListener(SNAP_EVENT, changed, { signal: stop.signal });
  // The browser sends this event for writes by other documents. When the whole storage is cleared
  // the key is null, the optional call gives undefined, and that counts as a change too.
  addEventListener('storage', ({ key }) => key?.startsWith('halvyn.') !== false && changed(), { signal: stop.signal });
  return () => stop.abort();
}

/**
 * Tracking is on unless '0' was stored, so a first visit or unreadable storage starts with it on.
 */
export const trackingKept = (): boolean => stored(TRACK) !== '0';

export function keepTracking(on: boolean): void {
  store(TRACK, on ? '1' : '0');
}

export interface AidParts {
  state: AidState;
  tracking: { on: boolean };
  more: readonly Aid[]; // the switches that tools bring
  setTrack(on: boolean, say: boolean): void;
  changed(): void;
  t(key: string): string;
}

export function listAids({ state, tracking, more, setTrack, changed, t }: AidParts): Aid[] {
  const own = (name: keyof AidState, icon: string): Aid => ({
    id: name,
    label: t(`plan.aid.${name}`),
    tip: t(`plan.aid.${name}.tip`),
    icon,
    pressed: () => state[name],
    toggle: () => {
      state[name] = !state[name];
      store(KEY, JSON.stringify(state));
      changed();
    },
  });
  const track: Aid = { id: 'track', label: t('plan.aid.track'), tip: t('plan.aid.track.tip'), icon: route, pressed: () => tracking.on, toggle: () => setTrack(!tracking.on, true) };
  const steps: Aid = {
    id: 'steps',
    // A getter, so each reading gives the settings and units of that moment. With steps on, 15
    // degrees and a length of 0, the label is just "15°", because the empty part is filtered out.
    get label() {
      const { steps: on, angle: degrees, length } = readSnaps();
      return [on ? `${degrees}°` : t('snap.set.off'), typeof length === 'number' && length > 0 ? lenMark(length, getDisplayUnits()) : ''].filter(Boolean).join(' ');
    },
    tip: t('plan.aid.steps.tip'),
    icon: turn,
    pressed: () => readSnaps().steps,
    toggle: () => changeSnaps({ steps: !readSnaps().steps }),
  };
  // The switches that tools bring stand between tracking and the grid.
  return [own('snap', magnet), steps, own('straight', angle), track, ...more, own('grid', dots)];
}

function stored(key: string): string | null {
  try {
    return localStorage.getItem(key);
  } catch {
    return null;
  }
}

function store(key: string, value: string): void {
  try {
    localStorage.setItem(key, value);
  } catch {
    // it then holds until the page closes
  }
}

function parsed(text: string | null): Record<string, unknown> {
  try {
    // A missing text is parsed as 'null' and ends as an empty object, like numbers and strings. An
    // array passes, but has none of the named fields, so the defaults still apply.
    const value: unknown = JSON.parse(text ?? 'null');
    return typeof value === 'object' && value !== null ? (value as Record<string, unknown>) : {};
  } catch {
    return {};
  }
}
