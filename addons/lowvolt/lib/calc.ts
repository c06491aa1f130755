/// Works out an installation from the supply down: currents, cables, voltage drops, faults, disconnection, selectivity.

import { coordinate, transformerZ, type Complex, type Selectivity } from '../../../engines/network';
import { arcFlash, type ArcFlash } from './arc-flash';
import { capacityInUse, dropVolts, INSULATION, parseCapacity, pickSize, rPerM, SIZES, SQ3, tempFactor, withstandK, X_DEFAULT, type CapacityRow } from './cable';
import { curves, type Curves } from './devices';
import { cleanProject, type Circuit, type Project, type Source } from './model';
import { settingOf, type SettingKey } from './requirements';
import { applyRoutes, type Fill } from './trayfill';

export const ISSUES = ['unfed', 'nodevice', 'nosize', 'overload', 'capacity', 'drop', 'trip', 'icu', 'withstand', 'withstandpe', 'letthrough', 'touch'] as const;
/**
 * One error makes the circuit fail; an info leaves it open.
 */
export interface Issue {
  code: (typeof ISSUES)[number];
  severity: 'error' | 'info';
  values: Record<string, number>;
}

export interface CircuitResult {
  id: string;
  board: string;
  number: string;
  name: string;
  poles: number;
  phases: 1 | 3;
  volts: number;
  feeds: string;
  ib: number;
  in: number | null;
  mm2: number | null;
  peMm2: number | null;
  /**
   * True when `pickSize` chose the size, false when the cable brought its own or none was found.
   */
  picked: boolean;
  lengthM: number;
  /**
   * Null without a size, or where the capacity table doesn't have it.
   */
  iz: number | null;
  dropPct: number;
  /**
   * The circuit's own drop added to that of the feeders above it, each in percent of its own
   * voltage.
   */
  dropTotalPct: number;
  ikMaxBoard: number | null;
  ik1Min: number | null;
  tTrip: number | null;
  byRcd: boolean;
  tLimit: number;
  selectivity: Selectivity | null;
  status: 'ok' | 'open' | 'fail'; // open: something couldn't be judged
  device: Curves;
  issues: Issue[];
  /**
   * The least k²·S² in A²s that the device's let-through energy must stay within; filled where
   * that energy counts but isn't given.
   */
  letThroughMax: number | null;
}

export interface BoardResult {
  id: string;
  name: string;
  tag: string;
  feeder: string | null;
  ikMax: number | null;
  z: Complex | null; // of the way that a current takes there and back, Ω
}

export interface Result {
  circuits: CircuitResult[];
  boards: BoardResult[];
  pairs: { down: string; downName: string; upName: string }[];
  arc: ({ board: string; name: string } & ArcFlash)[];
  fills: Fill[];
  project: Project;
}

const plus = (...all: Complex[]): Complex => [all.reduce((sum, [re]) => sum + re, 0), all.reduce((sum, [, im]) => sum + im, 0)];
const times = ([re, im]: Complex, by: number): Complex => [re * by, im * by];
const size = ([re, im]: Complex): number => Math.hypot(re, im);

/// The impedance of magnitude `z` whose X is `ratio` times its R.
export function zOf(z: number, ratio: number): Complex {
  // With z = 0.5 and a ratio of 0.75 the root is 1.25, which gives R = 0.4 and X = 0.3.
  const R = z / Math.sqrt(1 + ratio ** 2);
  return [R, R * ratio];
}

interface Supply {
  z1max: Complex;
  z1min: Complex;
  z0max: Complex;
  z0min: Complex;
  single: boolean;
  loopMax: Complex;
  loopMin: Complex;
  earthMin: Complex;
}

function supplyOf({ kind, volts, phases, kva, ukPct, lossKW, ikKA, xr, zeOhm }: Source, cMax: number): Supply {
  const single = phases === 1;
  // Without known losses the resistive part is taken as 1.1 %, but no more than the whole: a
  // `ukPct` of 0.8 gives 0.8.
  const losses = lossKW === null ? { ur: Math.min(ukPct, 1.1) } : { Pk: lossKW / 1000 };
  // 16 kA at 400 V with a factor of 1.05 gives 420 / (1.732 · 16000), about 0.0152 Ω. On a
  // single-phase supply the root of three drops out, and the result is already the loop there and
  // back.
  const z = kind === 'transformer' ? transformerZ({ Ur: volts / 1000, Sr: kva / 1000, uk: ukPct, ...losses, cmax: cMax }).Z : zOf((cMax * volts) / ((single ? 1 : SQ3) * ikKA * 1000), xr);
  // a declared earth-fault loop is (2·Z1 + Z0) / 3 at the origin; a star point earthed beside it makes Z0 as large as Z1
  const declared = zeOhm === null ? null : zOf(zeOhm, xr);
  // The loop formula solved for Z0, that is three times the declared loop less twice Z1.
  const z0 = declared ? plus(times(declared, 3), times(z, -2)) : z;
  // Largest and least share one source impedance; what parts them later is the voltage factor and
  // the temperature of the conductors.
  return { z1max: z, z1min: z, z0max: z0, z0min: z0, single, loopMax: z, loopMin: z, earthMin: declared ?? z };
}

/// What lies between the supply and a point.
interface Path {
  /**
   * The line cold, at 20 °C, for the largest fault current; the two below are at the insulation's
   * limit, for the least.
   */
  l20: Complex;
  lHot: Complex;
  peHot: Complex;
}
const AT_SUPPLY: Path = { l20: [0, 0], lHot: [0, 0], peHot: [0, 0] };

/// The protective conductor that goes with a line where nobody says more (IEC 60364-5-54, table 54.2).
export function peOf(mm2: number): number {
  // 10 mm² keeps 10, 25 mm² gets 16, and 95 mm² asks for 47.5, which is then raised to the next
  // listed size.
  const least = mm2 <= 16 ? mm2 : mm2 <= 35 ? 16 : mm2 / 2;
  return SIZES.find((each) => each + 1e-9 >= least) ?? least;
}

const T_RCD = 0.04; // s at five times what it is made for (IEC 61008-1)
const PHASES = 'ABC';

/**
 * Sums the loads upwards, then works through the circuits from the supply down. `work` asks
 * `pathTo` for its board, which works out the feeder first, so the order of the circuits in the
 * project doesn't matter; the maps keep what is done. Selectivity, boards and arcs come after, as
 * they need the finished rows.
 */
export function calculate(given: unknown): Result {
  const { project } = applyRoutes(cleanProject(given));
  const { source, boards, circuits } = project;
  const setting = (key: SettingKey) => settingOf(project.settings, key);
  const [cMax, cMin] = [setting('cMax'), setting('cMin')];
  const supply = supplyOf(source, cMax);
  const U = source.volts;
  const U0 = supply.single ? U : U / SQ3;
  const tt = source.earthing === 'TT';
  const tables = new Map(project.tables.map(({ name, text }) => [name, parseCapacity(text).rows]));
  // No name means the first table. A name that isn't found gives no rows, so the capacity stays
  // unjudged and the circuit can't be better than open.
  const rowsOf = (table: string): CapacityRow[] => tables.get(table) ?? (table ? [] : ([...tables.values()][0] ?? []));
  // Keyed by the board that is fed, so of two circuits that feed the same board the later one
  // counts.
  const feeders = new Map(circuits.filter(({ feeds, board }) => feeds && feeds !== board).map((circuit) => [circuit.feeds, circuit]));
  const loads = new Map(project.loads.map((load) => [load.id, load]));

  /// The feeders above a board, from it up to the supply; null when they run in a circle.
  const above = (board: string): Circuit[] | null => {
    const way: Circuit[] = [];
    for (let feeder = feeders.get(board); feeder; feeder = feeders.get(feeder.board)) {
      if (way.includes(feeder)) return null;
      way.push(feeder);
    }
    return way;
  };

  // ---- what flows: active and reactive power by phase, from the last board up

  const drawn = new Map<string, Complex[]>();
  const draws = (circuit: Circuit): Complex[] => {
    const known = drawn.get(circuit.id);
    if (known) return known;
    const sum: Complex[] = [[0, 0], [0, 0], [0, 0]];
    drawn.set(circuit.id, sum); // a feeder that feeds itself ends here
    if (circuit.feeds) {
      // The feeder's diversity applies to what comes from below, by phase: two circuits of 1000 W
      // on phase A at 0.8 add 1600 W there. Its own loads are added without it.
      for (const each of circuits) if (each.board === circuit.feeds) draws(each).forEach((power, phase) => (sum[phase] = plus(sum[phase], times(power, circuit.diversity))));
    }
    const own = circuit.loads.reduce<Complex>((total, id) => {
      const { watts, qty, pf, factor, managedW } = loads.get(id)!;
      // Load management caps the connected power before the factor: two of 7400 W managed to 11000
      // W count as 11000.
      const P = Math.min(watts * qty, managedW ?? Infinity) * factor;
      // Reactive power from the power factor: 1000 W at 0.8 bring 750 var.
      return plus(total, [P, P * Math.tan(Math.acos(pf))]);
    }, [0, 0]);
    const place = circuits.filter(({ board }) => board === circuit.board).indexOf(circuit);
    // Without a named phase the circuits of a board take turns by their place, so the fourth is on
    // A again. A circuit on two phases, such as 'AB', puts half of its load on each.
    const letters = supply.single ? 'A' : circuit.poles > 2 ? PHASES : circuit.phase || PHASES[place % 3];
    for (const letter of letters) sum[PHASES.indexOf(letter)] = plus(sum[PHASES.indexOf(letter)], times(own, 1 / letters.length));
    return sum;
  };

  // ---- faults

  const closedAt = (path: Path | null): { ikMax: number; ik1Min: number; xr: number } | null => {
    if (!path) return null;
    const electrodes: Complex = [source.ra + source.rb, 0];
    // The floor keeps a path without resistance from dividing by zero.
    const ratio = ([R, X]: Complex) => X / Math.max(1e-12, R);
    if (supply.single) {
      // The line counts twice, there and back through the neutral; the supply's part is a loop
      // already.
      const most = plus(supply.loopMax, times(path.l20, 2));
      // With TT earthing the two electrodes take the place of the protective conductor on the way
      // back.
      const least = tt ? plus(supply.loopMin, path.lHot, electrodes) : plus(supply.earthMin, path.lHot, path.peHot);
      return { ikMax: (cMax * U) / size(most), ik1Min: (cMin * U) / size(least), xr: ratio(most) };
    }
    const Z1 = plus(supply.z1max, path.l20);
    const Z1m = plus(supply.z1min, path.lHot);
    // `Z1m` holds the hot line already, so twice that and once more, with three times the
    // protective conductor, all divided by three, leaves the supply's loop plus one line and one
    // protective conductor.
    const loop = tt ? plus(Z1m, electrodes) : times(plus(times(Z1m, 2), supply.z0min, path.lHot, times(path.peHot, 3)), 1 / 3);
    return { ikMax: (cMax * U) / (SQ3 * size(Z1)), ik1Min: (cMin * U0) / size(loop), xr: ratio(Z1) };
  };

  // ---- circuit by circuit, those nearer to the supply first

  const paths = new Map<string, Path | null>();
  const dropTo = new Map<string, number>();
  const results = new Map<string, CircuitResult>();
  const pathTo = (board: string): Path | null => {
    if (paths.has(board)) return paths.get(board)!;
    const feeder = feeders.get(board);
    // A board that nothing feeds counts as standing at the supply, with no drop before it.
    if (!feeder) {
      paths.set(board, AT_SUPPLY);
      dropTo.set(board, 0);
    } else if (!above(board)) paths.set(board, null);
    else {
      const { end, row } = work(feeder);
      paths.set(board, end);
      dropTo.set(board, row.dropTotalPct);
    }
    return paths.get(board)!;
  };
  const ends = new Map<string, Path | null>();

  function work(circuit: Circuit): { end: Path | null; row: CircuitResult } {
    const done = results.get(circuit.id);
    if (done) return { end: ends.get(circuit.id)!, row: done };
    const { cable, device, poles, feeds } = circuit;
    const start = pathTo(circuit.board);
    const before = dropTo.get(circuit.board) ?? 0;
    const phases = poles > 2 && !supply.single ? 3 : 1;
    // Unless the circuit has its own voltage, three phases or two named ones get the voltage
    // between lines, and one gets that to neutral.
    const volts = circuit.volts ?? (phases === 3 || circuit.phase.length === 2 ? U : U0);
    const power = draws(circuit);
    const total = plus(...power);
    // On three phases the most loaded one decides: 2300, 4600 and 2300 VA at 400 V give 4600 /
    // 230.9, about 19.9 A.
    const ib = phases === 3 ? Math.max(...power.map(size)) / (volts / SQ3) : size(total) / volts;
    const pf = size(total) > 0 ? total[0] / size(total) : 1;
    const curve = curves(device);
    const issues: Issue[] = [];
    const flag = (code: Issue['code'], values: Issue['values'] = {}, severity: Issue['severity'] = 'error') => {
      // One issue for each code, and the first stays: if the conductor fails at both fault
      // currents, the values are those of the first check.
      if (!issues.some((each) => each.code === code)) issues.push({ code, severity, values });
    };

    const { material, insulation, parallel, kGroup, kOther } = cable;
    const rows = rowsOf(cable.table);
    const kTemp = tempFactor(cable.ambientC, insulation);
    const hot = INSULATION[insulation].maxC;
    const x = (cable.xMohmPerM ?? X_DEFAULT) / 1000;
    const lengthM = cable.lengthM + cable.extraM;
    // The length is asked first because `every` is true for an empty list, which would give a bare
    // feeder the limit for lighting.
    const lighting = circuit.loads.length > 0 && circuit.loads.every((id) => loads.get(id)!.kind === 'light');
    const limit = setting(lighting ? 'dropLightPct' : 'dropPct');
    const line = { amps: ib, lengthM, x, pf, phases, parallel } as const;
    const rating = device.ratingA;
    // The cable has to carry what the device lets pass, so 18 A behind a 20 A device need 20.
    const need = Math.max(ib, rating ?? 0);
    // What the feeders have used is gone: with a limit of 5 % and 2 % before this circuit, 3 % are
    // left. A feeder must keep to its own limit as well.
    const best = cable.sizeMm2 ? null : pickSize({ rows, need, i2: curve.i2, volts, material, tempC: hot, kTemp, kGroup, kOther, ...line, maxDropPct: feeds ? setting('dropFeederPct') : Infinity, roomPct: Math.max(0, limit - before) });
    const mm2 = cable.sizeMm2 ?? best?.mm2 ?? null;
    const { iz } = mm2 ? capacityInUse(rows, mm2, { kTemp, kGroup, kOther, parallel }) : { iz: null };
    const dropPct = mm2 ? (dropVolts({ ...line, r: rPerM(material, mm2, hot) }) / volts) * 100 : 0;
    const dropTotalPct = before + dropPct;
    const peMm2 = mm2 && (cable.peMm2 ?? peOf(mm2));

    // Parallel cables share the current, so two of them halve both parts.
    const along = (area: number, tempC: number): Complex => [(rPerM(material, area, tempC) * lengthM) / parallel, (x * lengthM) / parallel];
    // Without a size the path ends here, and the circuits on the board below are flagged as unfed.
    const end: Path | null = start && mm2 && peMm2 ? { l20: plus(start.l20, along(mm2, 20)), lHot: plus(start.lHot, along(mm2, hot)), peHot: plus(start.peHot, along(peMm2, hot)) } : null;
    // Stored along with the row in `results`, since the early return above takes both.
    ends.set(circuit.id, end);
    const atBoard = closedAt(start);
    const atEnd = closedAt(end);
    const ik1Min = atEnd?.ik1Min ?? null;
    // A device without a rating counts as 0 A, which makes the circuit a final one unless it feeds
    // a board.
    const final = !feeds && (rating ?? 0) <= setting('finalA');
    const tLimit = setting(tt ? (final ? 'tFinalTT' : 'tDistTT') : final ? 'tFinalTN' : 'tDistTN');
    const tDevice = ik1Min === null || !curve.ok ? null : curve.slow(ik1Min);
    // The residual current device counts from five times its rating: 0.15 A for 30 mA.
    const rcd = circuit.rcdMA !== null && ik1Min !== null && ik1Min >= (5 * circuit.rcdMA) / 1000;
    // It is named as what trips only where the other device is too slow or its time is unknown.
    const byRcd = rcd && (tDevice === null || tDevice > tLimit);
    const tTrip = byRcd ? T_RCD : tDevice;

    if (!start) flag('unfed');
    if (!curve.ok) flag('nodevice');
    if (!mm2) flag('nosize');
    if (rating && ib > rating + 1e-9) flag('overload', { ib, in: rating });
    // The second test is for slow overloads: a cable for 20 A allows a device whose `i2` is up to
    // 29 A.
    if (iz !== null && (need > iz + 1e-9 || curve.i2 > 1.45 * iz + 1e-9)) flag('capacity', { iz, in: need });
    if (dropTotalPct > limit + 1e-9) flag('drop', { drop: dropTotalPct, limit });
    if (tTrip !== null && tTrip > tLimit + 1e-9) flag('trip', { t: tTrip, limit: tLimit, ik: ik1Min! });
    // The voltage on the electrode when the rated residual current flows: 200 Ω and 300 mA make 60
    // V.
    if (tt && circuit.rcdMA !== null && (source.ra * circuit.rcdMA) / 1000 > setting('touchV')) flag('touch', { v: (source.ra * circuit.rcdMA) / 1000, limit: setting('touchV') });
    if (atBoard && device.icuKA && atBoard.ikMax / 1000 > device.icuKA) flag('icu', { ik: atBoard.ikMax, limit: device.icuKA * 1000 });

    let letThroughMax: number | null = null;
    /// Whether the conductor is still whole when the fault is over: I²·t against k²·S².
    const check = (I: number | null, S: number | null, code: 'withstand' | 'withstandpe'): number | null => {
      if (!I || !S || !(I > 0)) return null;
      // With k = 115 and 2.5 mm² this is 287.5², about 82 660 A²s, so 1000 A may flow for 0.083 s.
      const k2s2 = (withstandK(cable) * S * parallel) ** 2;
      const tw = k2s2 / I ** 2;
      // The short time holds for the earth fault at the far end alone; at the board's largest
      // current the device's own curve decides.
      const td = byRcd && I === ik1Min ? T_RCD : curve.slow(I);
      if (td <= tw + 1e-9) return tw;
      // below a tenth of a second only the energy that the device lets through counts (IEC 60364-4-43, 434.5.2)
      if (td <= 0.1 + 1e-12) {
        if (device.i2t === null) {
          // Several checks can end here, and the smallest conductor sets the bound.
          letThroughMax = Math.min(letThroughMax ?? Infinity, k2s2);
          flag('letthrough', { k2s2: letThroughMax, ik: I }, 'info');
        } else if (device.i2t > k2s2 + 1e-6) flag(code, { t: td, limit: tw, ik: I });
        return tw;
      }
      flag(code, { t: td, limit: tw, ik: I });
      return tw;
    };
    if (curve.ok) {
      // Checked at both ends: the largest current heats fastest, but the smallest may trip the
      // device so late that it does more harm.
      check(atBoard?.ikMax ?? null, mm2, 'withstand');
      check(ik1Min, mm2, 'withstand');
      if (!tt) check(ik1Min, peMm2, 'withstandpe'); // else the current returns through the ground
    }

    // Selectivity is null until all rows exist, since it needs the device above.
    const row: CircuitResult = {
      id: circuit.id, board: circuit.board, number: circuit.number, name: circuit.name, poles, phases, volts, feeds, ib, in: rating, mm2, peMm2, picked: !!best, lengthM, iz, dropPct, dropTotalPct,
      ikMaxBoard: atBoard?.ikMax ?? null, ik1Min, tTrip, byRcd, tLimit, selectivity: null, device: curve, issues, letThroughMax,
      status: issues.some(({ severity }) => severity === 'error') ? 'fail' : iz === null || issues.length ? 'open' : 'ok',
    };
    results.set(circuit.id, row);
    return { end, row };
  }
  // The rows keep the order of the circuits, which the tray filling at the end relies on to match
  // them by index.
  const rows = circuits.map((circuit) => work(circuit).row);

  // ---- devices above each other

  const guard = source.device && curves(source.device);
  // A board without a feeder is guarded by the supply's device, if there is one. Feeders are
  // looked up in `results`, so this works only after the rows are made.
  const upOf = (board: string): { curve: Curves; name: string } | null => {
    const feeder = feeders.get(board);
    if (feeder) return { curve: results.get(feeder.id)!.device, name: feeder.name || feeder.number };
    return guard ? { curve: guard, name: source.name } : null;
  };
  const pairs: Result['pairs'] = [];
  for (const row of rows) {
    const up = upOf(row.board);
    if (!up?.curve.ok || !row.device.ok || !row.ikMaxBoard) continue;
    // Compared from where the lower device surely trips up to the largest fault current at its
    // board.
    row.selectivity = coordinate(row.device, up.curve, { from: row.device.i2, upTo: row.ikMaxBoard });
    pairs.push({ down: row.id, downName: row.name || row.number, upName: up.name });
  }
  const found = boards.map(({ id, name, tag }): BoardResult => {
    const path = pathTo(id);
    const z = path && (supply.single ? plus(supply.loopMax, times(path.l20, 2)) : plus(supply.z1max, path.l20));
    return { id, name, tag, feeder: feeders.get(id)?.id ?? null, ikMax: closedAt(path)?.ikMax ?? null, z };
  });
  const arc = found.map(({ id, name, tag, ikMax }) => {
    const up = upOf(id);
    // With no usable device above, the arc isn't cut off, and `arcFlash` holds the time to its own
    // maximum.
    const opens = (amps: number) => (up?.curve.ok ? up.curve.slow(amps) : Infinity);
    // An unknown fault current becomes 0 kA, which is below the measured range and so gives nulls.
    return { board: id, name: name || tag, ...arcFlash({ volts: U, ikKA: (ikMax ?? 0) / 1000, distanceMm: setting('arcDistanceMm'), opens }) };
  });
  // the sizes that were picked fill the trays as well
  const { fills } = applyRoutes({ ...project, circuits: circuits.map((each, at) => ({ ...each, cable: { ...each.cable, sizeMm2: rows[at].mm2 } })) });
  return { circuits: rows, boards: found, pairs, arc, fills, project };
}
