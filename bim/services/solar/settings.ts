/// What a person set in the Solar panel. It stays for the next time.

import { cleanModule, DEFAULT_CODE, DEFAULT_LOSSES, DEFAULT_STRING, STARTER_INVERTER, STARTER_MODULE, type Orient, type PvModule, type Sky, type SolarSite } from '../../../engines/solar';
import { siteOf } from '../../model/site';
import type { ModelEntry } from '../../core/state';

/**
 * Under this key localStorage holds the settings as one JSON text.
 */
const STORE = 'halvyn.pv';

/**
 * These are the defaults and also the pattern for what is read back: `filled` walks these keys, so
 * a stored key that is missing here is dropped.
 */
const usual = {
  place: { lat: null as number | null }, // for models that don't say where they stand
  modules: [STARTER_MODULE] as PvModule[],
  roof: { module: STARTER_MODULE.id, orient: 'portrait' as Orient, setback: 300, gap: 20 },
  rows: { perRow: 10, stack: 2, rows: 3, tilt: 30, azimuth: 180, hours: 0 },
  sky: { mode: 'clear' as Sky['mode'], factor: 1, ghi: '', air: 20 },
  losses: { ...DEFAULT_LOSSES },
  inverter: { ...STARTER_INVERTER, count: 1 },
  limits: { ...DEFAULT_STRING },
  line: { name: 'PV system', panel: 'Main board', voltage: 400, phases: 3 as 1 | 3, wire: DEFAULT_CODE.wire.map(({ size, amps }) => `${size}; ${amps}`).join('\n'), ocpd: DEFAULT_CODE.ocpd.join(' ') },
};
export type SolarSettings = typeof usual;

/// The usual value where the stored one is of another kind.
function filled<T>(model: T, kept: unknown): T {
  // A null default stands for a number not given yet, as with the latitude, so a stored number is
  // taken and anything else becomes null.
  if (model === null) return (typeof kept === 'number' ? kept : null) as T;
  // Lists are taken whole, with no look at their entries. That is why `load` checks the modules
  // itself.
  if (Array.isArray(model)) return (Array.isArray(kept) ? kept : model) as T;
  if (typeof model !== 'object') return (typeof kept === typeof model ? kept : model) as T;
  return Object.fromEntries(Object.entries(model).map(([key, value]) => [key, filled(value, (kept as Record<string, unknown> | null)?.[key])])) as T;
}

function load(): SolarSettings {
  let kept: unknown = null;
  try {
    kept = JSON.parse(localStorage.getItem(STORE) ?? 'null');
  } catch {
    // nothing that can be read
  }
  // The copy keeps later changes out of `usual`.
  const settings = filled(structuredClone(usual), kept);
  settings.modules = settings.modules.filter((module) => cleanModule(module).ok);
  // Keeps the list from being empty, which chosenModule relies on when it falls back to the first
  // entry.
  if (!settings.modules.length) settings.modules = [STARTER_MODULE];
  return settings;
}

let now: SolarSettings | undefined;
/**
 * Read once and then shared: the rows tool and the panel change this same object, and keepSettings
 * writes it out.
 */
export const solarSettings = (): SolarSettings => (now ??= load());
export const keepSettings = (): void => localStorage.setItem(STORE, JSON.stringify(solarSettings()));

/**
 * If the chosen id is no longer in the list, the first module takes its place.
 */
export const chosenModule = ({ modules, roof }: SolarSettings = solarSettings()): PvModule => modules.find(({ id }) => id === roof.module) ?? modules[0];

/// Where the model says that it stands, else where the person says.
export function solarSite({ ifc }: ModelEntry): (SolarSite & { stated: boolean }) | null {
  const site = siteOf(ifc.api, ifc.mid);
  if (site) return { lat: site.lat, north: site.north, stated: true };
  const { lat } = solarSettings().place;
  // A latitude typed by hand says nothing of north, so the model's y axis is taken for it.
  return lat === null ? null : { lat, north: [0, 1], stated: false };
}
