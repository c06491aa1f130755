/// What a hazard study is asked, as typed, and what it finds.

import { floodRun, groundMotion, quakeRun, staticSway, windRun, type BadBuilding, type FloodRun, type QuakeRun, type WindRun } from '../../../engines/structure';
import { floodScene, hazardBuilding, hazardFrameBuilding, hazardStoreys, windStoreys, type HazardBuilding } from './building';
import type { DefaultNames } from '../analysis/settings';
import type { ModelWriter } from '../../write/writer';

/**
 * Keeps the inputs of a hazard study as text and turns them into engine runs. The text is read as
 * numbers at the last moment, and a value that can't be read falls back to a usual one. runHazard
 * builds the rooms or the storeys, calls the engine for the chosen kind and returns either the
 * result or a text key. hazardProblems then holds that result against the limits, and playEvery
 * supplies the clock for showing it over time.
 */
const KEY = 'halvyn.hazard';
/**
 * All values are strings, so a field can hold anything typed. The keys here also decide what is
 * read back from storage.
 */
const USUAL = {
  kind: 'wind', peak: '1', rise: '6', hold: '24', fall: '24', tol: '0.05', wind: '30', gust: '1.2', dir: 'x', mass: '800', source: 'storeys', T1: '',
  pga: '2', motion: 'ricker', hz: '1.5', dur: '20', zeta: '0.05', drift: '0.005', scText: '', year: '', clKind: 'times',
};
export type HazardInputs = typeof USUAL;

export function readInputs(): HazardInputs {
  try {
    const kept = JSON.parse(localStorage.getItem(KEY) ?? '{}') as Record<string, unknown>;
    // Unknown keys are dropped, and missing ones or those that aren't strings take the usual
    // value, so older stored inputs still load.
    return Object.fromEntries(Object.entries(USUAL).map(([key, usual]) => [key, typeof kept[key] === 'string' ? kept[key] : usual])) as HazardInputs;
  } catch {
    // A copy, as the caller changes its inputs in place and would otherwise change the usual
    // values.
    return { ...USUAL };
  }
}

export function keep(inputs: HazardInputs): void {
  try {
    localStorage.setItem(KEY, JSON.stringify(inputs));
  } catch {
    // a private window keeps it for this page only
  }
}

/// NaN for what is no number.
export const numberIn = (text: string): number => (text.trim() ? Number(text.trim().replace(',', '.')) : NaN);

/// What later years bring, between the years that a person wrote down.
export function scenarioAt(text: string, year: number): number | null {
  // Lines without a year from 1900 on and a finite value are skipped; NaN fails both tests. Order
  // doesn't matter, as the rows are sorted by year.
  const rows = text.split('\n').map((line) => line.trim().split(/[\s;]+/).map(numberIn)).filter(([at, value]) => at >= 1900 && Number.isFinite(value)).sort((a, b) => a[0] - b[0]);
  if (!rows.length || !Number.isFinite(year)) return null;
  // Before the first year its value holds, and after the last year that one's. This return also
  // makes sure that a row before the next one exists further down.
  if (year <= rows[0][0]) return rows[0][1];
  const next = rows.findIndex(([at]) => at >= year);
  if (next < 0) return rows[rows.length - 1][1];
  const [[a, from], [b, to]] = [rows[next - 1], rows[next]];
  // With "2050 1.2" and "2100 1.5", the year 2075 gives 1.2 + 0.3 · 25 / 50 = 1.35. A year written
  // twice can't divide by zero, since the earlier row lies strictly before the asked year.
  return from + ((to - from) * (year - a)) / (b - a);
}

export type HazardRun =
  | { kind: 'wind'; building: HazardBuilding; out: Extract<WindRun, { ok: true }>; drift: number[] }
  | { kind: 'quake'; building: HazardBuilding; out: QuakeRun; drift: number[] }
  | { kind: 'flood'; out: FloodRun };

/// A text key where it can't be run.
export function runHazard(w: ModelWriter, inputs: HazardInputs, names: DefaultNames): HazardRun | string {
  const value = (key: keyof HazardInputs, otherwise: number) => {
    const found = numberIn(inputs[key]);
    return Number.isFinite(found) ? found : otherwise;
  };
  if (inputs.kind === 'flood') {
    const { rooms, doors } = floodScene(w);
    if (!rooms.length) return 'hazard.err.norooms';
    const later = scenarioAt(inputs.scText, numberIn(inputs.year));
    const peak = value('peak', 1);
    // A peak of 1 m and a later value of 1.2 give 1.2 m when multiplied and 2.2 m when added.
    // Without a usable scenario or year the peak stays as typed.
    return { kind: 'flood', out: floodRun({ rooms, doors, peak: later === null ? peak : inputs.clKind === 'plus' ? peak + later : peak * later, rise: value('rise', 6), hold: value('hold', 24), fall: value('fall', 24) }) };
  }
  const dir = inputs.dir === 'y' ? 'y' : 'x';
  const mass = Math.max(1, value('mass', 800));
  // A blank T1 becomes 0, which makes hazardBuilding estimate the period from the height.
  const found: HazardBuilding | BadBuilding = inputs.source === 'frame' ? hazardFrameBuilding(w, { mass, dir, names }) : hazardBuilding(hazardStoreys(w), { mass, T1: value('T1', 0) });
  if (!found.ok) return `hazard.err.${found.reason}`;
  if (inputs.kind === 'wind') {
    const out = windRun({ V10: value('wind', 0), G: value('gust', 1.2), storeys: windStoreys(found.storeys, dir) });
    return out.ok ? { kind: 'wind', building: found, out, drift: staticSway(found, out.floors).drift } : `hazard.err.${out.reason}`;
  }
  // The ground motion and the response must use the same step, so both get this one.
  const dt = 0.01;
  // The limits keep odd input workable: shaking lasts 1 to 120 s, frequency is at least 0.1 Hz and
  // damping isn't negative.
  const out = quakeRun(found, groundMotion({ kind: inputs.motion, pga: value('pga', 2), duration: Math.min(120, Math.max(1, value('dur', 20))), dt, f: Math.max(0.1, value('hz', 1.5)) }), dt, Math.max(0, value('zeta', 0.05)));
  return { kind: 'quake', building: found, out, drift: out.peak.drift };
}

export interface HazardProblem {
  code: 'hazard.flood' | 'hazard.drift';
  key: string;
  vars: Record<string, string | number>;
  req: { op: '<='; value: number; unit: string };
  found: { value: number; unit: string };
}

/// Rooms that get too wet, and storeys that drift too far. A blank limit asks for nothing.
export function hazardProblems(run: HazardRun, { tol, drift }: HazardInputs): HazardProblem[] {
  if (run.kind === 'flood') {
    const most = numberIn(tol);
    // Written as a negation so that NaN, from a blank field, also means no limit. Zero counts as a
    // limit here, though not for drift.
    return !(most >= 0) ? [] : run.out.rooms.filter(({ maxDepth }) => maxDepth > most + 1e-9).map(({ name, maxDepth }) => {
      // Rounded for the report after the comparison, so a depth just over the limit can read the
      // same as it.
      const depth = Math.round(maxDepth * 100) / 100;
      return { code: 'hazard.flood', key: 'hazard.p.flood', vars: { room: name, d: `${depth.toFixed(2)} m`, tol: `${most} m` }, req: { op: '<=', value: most, unit: 'm' }, found: { value: depth, unit: 'm' } };
    });
  }
  const limit = numberIn(drift);
  return !(limit > 0) ? [] : run.building.storeys.flatMap(({ name, h }, at): HazardProblem[] => {
    // A drift of 0.02 m over 3 m gives 0.0067, which is over a limit of 0.005.
    const ratio = Math.abs(run.drift[at]) / h;
    const r = Math.round(ratio * 1e4) / 1e4;
    return ratio > limit ? [{ code: 'hazard.drift', key: 'hazard.p.drift', vars: { name, r, lim: limit }, req: { op: '<=', value: limit, unit: 'ratio' }, found: { value: r, unit: 'ratio' } }] : [];
  });
}

/// Calls with the number of steps that are due; a slow or hidden page catches up at most eight at once.
export function playEvery(everyMs: number, step: (n: number) => void): () => void {
  let left = 0;
  let last = performance.now();
  let frame = requestAnimationFrame(function tick(now) {
    // The cap drops time beyond eight steps, so a page that was hidden for a minute doesn't leap
    // ahead.
    left = Math.min(left + Math.max(0, now - last), 8 * everyMs); // the first frame may have begun before the click
    last = now;
    const n = Math.floor(left / everyMs);
    // Asked for before step is called, so that a step that cancels the playback cancels this frame
    // and not the one already running.
    frame = requestAnimationFrame(tick);
    if (!n) return;
    // The remainder carries over: 100 ms at 40 ms a step makes two steps and leaves 20 ms, so the
    // pace holds on average.
    left -= n * everyMs;
    step(n);
  });
  return () => cancelAnimationFrame(frame);
}
