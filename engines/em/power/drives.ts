/// Motor drives and chargers at whole operating points: losses, temperatures and efficiency, without simulating
/// every switching period.

import { msg } from '../messages';
import { problem, type Problem } from '../problem';
import { tableAt, type DeviceTable } from './tables';

/// A switch with its diode.
export interface DeviceRecord {
  vref: number; // volts at which the switching energies were measured …
  kv: number; // … and the exponent by which they grow with the voltage
  qg?: number; // gate charge and drive voltage
  vg?: number;
  rthT: number; // K/W from the switch to the surroundings
  rthD: number; // and from the diode
  tdead?: number; // seconds in which neither switch of a leg is on
  sync?: boolean; // whether the switch also carries current backwards
  von: DeviceTable; // volts by temperature and current
  vsd?: DeviceTable | null;
  eon?: DeviceTable | null; // joules
  eoff?: DeviceTable | null;
  err?: DeviceTable | null;
}

// ---------------------------------------------------------------------------------------- inverter

/// Phase voltages by sine modulation, with a third harmonic when asked: the share of the period on the upper switch.
function dutyAt(m: number, angle: number, inject: boolean): number {
  return 0.5 * (1 + m * Math.sin(angle) + (inject ? (m / 6) * Math.sin(3 * angle) : 0));
}

export interface DcLink {
  mean: number;
  rms: number;
  cap: number; // what the capacitor carries
  meanClosed: number; // the mean by the closed formula
}

/// The current that a three-phase inverter draws from its DC link.
export function dcLink({ ipk, m, cosphi, inject = false, steps = 3600 }: { ipk: number; m: number; cosphi: number; inject?: boolean; steps?: number }): DcLink {
  const phi = Math.acos(Math.min(Math.max(cosphi, -1), 1));
  let [sum, squares] = [0, 0];
  for (let k = 0; k < steps; k++) {
    const angle = ((k + 0.5) / steps) * 2 * Math.PI;
    const [a, b, c] = [0, 1, 2]
      .map((phase) => angle - (2 * Math.PI * phase) / 3)
      .map((at) => ({ duty: dutyAt(m, at, inject), i: ipk * Math.sin(at - phi) }))
      .sort((one, other) => other.duty - one.duty);
    // two upper switches on, then one; with three or none the link carries nothing
    sum += (b.duty - c.duty) * (a.i + b.i) + (a.duty - b.duty) * a.i;
    squares += (b.duty - c.duty) * (a.i + b.i) ** 2 + (a.duty - b.duty) * a.i ** 2;
  }
  const mean = sum / steps;
  const square = squares / steps;
  return { mean, rms: Math.sqrt(square), cap: Math.sqrt(Math.max(square - mean ** 2, 0)), meanClosed: 0.75 * m * ipk * cosphi };
}

export interface LegPoint {
  vdc: number;
  ipk: number;
  m: number;
  cosphi?: number;
  fsw: number;
  tamb?: number; // °C
  inject?: boolean;
}

export interface LegLoss {
  total: number; // watts of both switches and both diodes
  switches: number;
  diodes: number;
  tjT: number; // °C
  tjD: number;
}

const LEG_STEPS = 180;

/// One leg of an inverter: conduction, switching, gate drive and dead time, at the temperatures that they cause.
export function legLoss(dev: DeviceRecord, { vdc, ipk, m, cosphi = 1, fsw, tamb = 25, inject = false }: LegPoint): LegLoss {
  const phi = Math.acos(Math.min(Math.max(cosphi, -1), 1));
  const scale = (vdc / dev.vref) ** dev.kv;
  const dead = Math.min(2 * (dev.tdead ?? 0) * fsw, 1);
  const energy = (table: DeviceTable | null | undefined, temp: number, i: number) => (table ? Math.max(tableAt(table, temp, i), 0) * scale : 0);
  let result: LegLoss = { total: 0, switches: 0, diodes: 0, tjT: tamb, tjD: tamb };
  for (let round = 0; round < 50; round++) {
    const { tjT, tjD } = result;
    let [switches, diodes] = [0, 0];
    for (let k = 0; k < LEG_STEPS; k++) {
      const angle = ((k + 0.5) / LEG_STEPS) * 2 * Math.PI;
      const current = ipk * Math.sin(angle - phi);
      const duty = Math.min(Math.max(dutyAt(m, angle, inject), 0), 1);
      const i = Math.abs(current);
      const forward = current > 0 ? duty : 1 - duty; // the switch's share of the period, the rest flows backwards
      const on = tableAt(dev.von, tjT, i) * i;
      const back = dev.vsd ? tableAt(dev.vsd, tjD, i) * i : on;
      const gap = Math.min(dead, 1 - forward);
      switches += forward * on + (dev.sync ? (1 - forward - gap) * on : 0) + (energy(dev.eon, tjT, i) + energy(dev.eoff, tjT, i)) * fsw;
      diodes += (dev.sync ? gap : 1 - forward) * back + energy(dev.err, tjD, i) * fsw;
    }
    switches = switches / LEG_STEPS + 2 * (dev.qg ?? 0) * (dev.vg ?? 0) * fsw;
    diodes /= LEG_STEPS;
    // each of the two carries half
    result = { total: switches + diodes, switches, diodes, tjT: tamb + (switches / 2) * dev.rthT, tjD: tamb + (diodes / 2) * dev.rthD };
    if (Math.abs(result.tjT - tjT) + Math.abs(result.tjD - tjD) < 0.01) break;
  }
  return result;
}

export interface LossMap {
  currents: number[];
  freqs: number[];
  loss: number[][]; // one row per current
  eff: number[][];
  tj: number[][];
  tjD: number[][];
  pout: number[][];
  over: boolean[][]; // whether a junction is hotter than allowed
}

export function lossMap(
  dev: DeviceRecord,
  op: Omit<LegPoint, 'ipk' | 'fsw'>,
  { currents, freqs, tjmax = 175, phases = 3 }: { currents: readonly number[]; freqs: readonly number[]; tjmax?: number; phases?: number },
): LossMap {
  const points = currents.map((ipk) =>
    freqs.map((fsw) => {
      const leg = legLoss(dev, { ...op, ipk, fsw });
      const loss = leg.total * phases;
      const pout = phases * 0.5 * ((op.m * op.vdc) / 2) * ipk * (op.cosphi ?? 1);
      return { loss, pout, eff: pout > 0 ? pout / (pout + loss) : 0, tj: leg.tjT, tjD: leg.tjD, over: Math.max(leg.tjT, leg.tjD) > tjmax };
    }),
  );
  const grid = <K extends keyof (typeof points)[0][0]>(key: K) => points.map((row) => row.map((point) => point[key]));
  return { currents: [...currents], freqs: [...freqs], loss: grid('loss'), eff: grid('eff'), tj: grid('tj'), tjD: grid('tjD'), pout: grid('pout'), over: grid('over') };
}

// ---------------------------------------------------------------------------------------- machine

/// A synchronous machine with permanent magnets, by its axes.
export interface Machine {
  pp: number; // pole pairs
  psi: number; // flux of the magnets, Wb
  ld: number; // henries along the magnets …
  lq: number; // … and across
  rs: number; // ohms of a phase
}

export interface MachinePoint {
  ok: true;
  ipk: number; // phase current
  m: number; // modulation index, of vdc / 2
  cosphi: number;
  speed: number; // rad/s
  pmech: number; // watts out of the shaft, below 0 while braking
  pelec: number; // watts into the terminals
  pcu: number;
  id: number;
  iq: number;
}

export interface Unreachable {
  ok: false;
  problems: Problem[];
}

export interface MachineOptions {
  torque: number;
  rpm: number;
  vdc: number;
  vmaxFrac?: number; // share of the voltage that the modulation gives which may be used
  iMax?: number;
  inject?: boolean;
}

/// The least current for a torque and speed; above the speed that the voltage allows, the field is weakened.
export function machinePoint({ pp, psi, ld, lq, rs }: Machine, { torque, rpm, vdc, vmaxFrac = 0.95, iMax = Infinity, inject = false }: MachineOptions): MachinePoint | Unreachable {
  const speed = (rpm * 2 * Math.PI) / 60;
  const w = pp * speed;
  const iqFor = (id: number) => torque / (1.5 * pp * (psi + (ld - lq) * id));
  const current = (id: number) => Math.hypot(id, iqFor(id));
  const voltage = (id: number) => Math.hypot(rs * id - w * lq * iqFor(id), rs * iqFor(id) + w * (ld * id + psi));
  const vmax = (vmaxFrac * vdc) / (inject ? Math.sqrt(3) : 2);

  const far = -3 * (psi / ld) - Math.abs(torque / (1.5 * pp * psi));
  let id = torque === 0 || ld === lq ? 0 : lowest(current, far, 0);
  if (voltage(id) > vmax) {
    const least = lowest(voltage, far, id);
    if (voltage(least) > vmax) return { ok: false, problems: [problem('drive.voltage', msg('wjem.drive.voltage'))] };
    let [inside, outside] = [least, id];
    for (let round = 0; round < 60; round++) {
      const middle = (inside + outside) / 2;
      if (voltage(middle) > vmax) outside = middle;
      else inside = middle;
    }
    id = inside;
  }
  const ipk = current(id);
  if (ipk > iMax) {
    const facts = { found: Number(ipk.toPrecision(4)), req: iMax };
    return { ok: false, problems: [problem('drive.current', msg('wjem.drive.current', facts), facts)] };
  }
  const vpk = voltage(id);
  const pmech = torque * speed;
  const pcu = 1.5 * rs * ipk ** 2;
  const pelec = pmech + pcu;
  const apparent = 1.5 * vpk * ipk;
  return { ok: true, ipk, m: (2 * vpk) / vdc, cosphi: apparent > 0 ? pelec / apparent : 1, speed, pmech, pelec, pcu, id, iq: iqFor(id) };
}

/// Where a function with one valley is lowest, by the golden section; the upper end when it is as low.
function lowest(f: (x: number) => number, from: number, to: number): number {
  const golden = (Math.sqrt(5) - 1) / 2;
  let [low, high] = [from, to];
  for (let round = 0; round < 60; round++) {
    const span = golden * (high - low);
    if (f(high - span) < f(low + span)) high = low + span;
    else low = high - span;
  }
  const found = (low + high) / 2;
  return f(to) <= f(found) ? to : found;
}

export interface TractionPoint extends MachinePoint {
  pinv: number; // watts lost in the inverter
  ploss: number; // and together with the copper
  leg: LegLoss | null;
  tjT: number;
  tjD: number;
  pdc: number; // watts from the DC link, while braking into it; with `eff` 0 while braking they are drawn after all
  eff: number;
  idcMean: number;
  capRms: number;
  motoring: boolean;
}

export interface TractionOptions extends MachineOptions {
  fsw: number;
  tamb?: number;
}

export function tractionPoint(machine: Machine, dev: DeviceRecord, options: TractionOptions): TractionPoint | Unreachable {
  const { vdc, fsw, tamb = 25, inject = false, torque, rpm } = options;
  const point = machinePoint(machine, options);
  if (!point.ok) return point;
  const motoring = torque * rpm >= 0;
  if (point.ipk === 0) {
    return { ...point, pinv: 0, ploss: 0, leg: null, tjT: tamb, tjD: tamb, pdc: 0, eff: 0, idcMean: 0, capRms: 0, motoring };
  }
  const at = { ipk: point.ipk, m: Math.min(point.m, 1.2), cosphi: Math.abs(point.cosphi), inject };
  const leg = legLoss(dev, { ...at, vdc, fsw, tamb });
  const pinv = 3 * leg.total;
  const drawn = point.pelec + pinv;
  const { mean, cap } = dcLink(at);
  return {
    ...point,
    pinv,
    ploss: pinv + point.pcu,
    leg,
    tjT: leg.tjT,
    tjD: leg.tjD,
    pdc: Math.abs(drawn),
    eff: motoring ? Math.abs(point.pmech) / (drawn || 1) : drawn < 0 ? -drawn / Math.abs(point.pmech) : 0,
    idcMean: mean,
    capRms: cap,
    motoring,
  };
}

export interface EfficiencyMap {
  torques: number[];
  rpms: number[];
  eff: (number | null)[][]; // one row per torque; null where the point cannot be reached
  ipk: (number | null)[][];
  tj: (number | null)[][];
}

export function efficiencyMap(
  machine: Machine,
  dev: DeviceRecord,
  { torques, rpms, ...options }: { torques: readonly number[]; rpms: readonly number[] } & Omit<TractionOptions, 'torque' | 'rpm'>,
): EfficiencyMap {
  const points = torques.map((torque) => rpms.map((rpm) => tractionPoint(machine, dev, { ...options, torque, rpm })));
  const grid = (value: (point: TractionPoint) => number) => points.map((row) => row.map((point) => (point.ok ? value(point) : null)));
  return { torques: [...torques], rpms: [...rpms], eff: grid(({ eff }) => eff), ipk: grid(({ ipk }) => ipk), tj: grid(({ tjT }) => tjT) };
}

// ---------------------------------------------------------------------------------------- chargers

export interface PfcOptions {
  vrms: number;
  fline?: number;
  pout: number;
  vdc: number;
  fsw: number;
  l: number;
  c?: number;
  rds?: number;
  eon?: number; // joules per ampere
  eoff?: number;
}

export interface PfcStage {
  ipk: number;
  vpk: number;
  irms: number;
  rippleMax: number;
  rippleAtHalf: number; // where the input is half of vdc
  ccm: boolean; // whether the inductor's current never stops
  dcRipple: number;
  pcond: number;
  psw: number;
  ploss: number;
  rdsLoss: number;
}

const LINE_STEPS = 2000;

/// A boost stage on the rectified line that draws a sine of current.
export function pfcStage({ vrms, fline = 50, pout, vdc, fsw, l, c = 0, rds = 0, eon = 0, eoff = 0 }: PfcOptions): PfcStage {
  const vpk = Math.SQRT2 * vrms;
  const ipk = (Math.SQRT2 * pout) / vrms;
  let ccm = true;
  let [rippleMax, sum] = [0, 0];
  for (let k = 0; k < LINE_STEPS; k++) {
    const angle = ((k + 0.5) / LINE_STEPS) * Math.PI;
    const v = Math.min(vpk * Math.sin(angle), vdc);
    const i = ipk * Math.sin(angle);
    const ripple = (v * (1 - v / vdc)) / (l * fsw);
    if (i > 0 && ripple / 2 > i) ccm = false;
    rippleMax = Math.max(rippleMax, ripple);
    sum += (eon + eoff) * i * fsw;
  }
  const psw = sum / LINE_STEPS;
  const pcond = (rds * ipk ** 2) / 2;
  return {
    ipk, vpk, irms: ipk / Math.SQRT2, rippleMax, rippleAtHalf: vdc / (4 * l * fsw), ccm,
    dcRipple: c > 0 ? pout / (2 * Math.PI * fline * c * vdc) : Infinity, pcond, psw, ploss: 2 * pcond + 2 * psw, rdsLoss: pcond,
  };
}

export interface DabWave {
  t: number[];
  i: number[]; // at those times, straight in between
  power: number;
  rms: number;
  peak: number;
  i0: number;
  iphi: number;
  zvs1: boolean; // whether the primary and the secondary switch softly
  zvs2: boolean;
}

/// The inductor's current in a dual active bridge whose secondary switches by `phi` radians later.
export function dabWave(v1: number, v2: number, fs: number, lh: number, phi: number): DabWave {
  const period = 1 / fs;
  const shift = (phi / (2 * Math.PI)) * period;
  const t = [0, shift, period / 2, period / 2 + shift, period];
  const primary = (at: number) => (at < period / 2 ? v1 : -v1);
  const secondary = (at: number) => (at >= shift && at < shift + period / 2 ? v2 : -v2);
  const i = [0];
  const middles = t.slice(1).map((end, k) => (t[k] + end) / 2);
  middles.forEach((at, k) => void i.push(i[k] + ((primary(at) - secondary(at)) / lh) * (t[k + 1] - t[k])));
  const mean = middles.reduce((sum, _, k) => sum + ((i[k] + i[k + 1]) / 2) * (t[k + 1] - t[k]), 0) / period;
  i.forEach((_, k) => void (i[k] -= mean));
  let [energy, squares] = [0, 0];
  middles.forEach((at, k) => {
    const dt = t[k + 1] - t[k];
    energy += primary(at) * ((i[k] + i[k + 1]) / 2) * dt;
    squares += ((i[k] ** 2 + i[k] * i[k + 1] + i[k + 1] ** 2) / 3) * dt;
  });
  return { t, i, power: energy / period, rms: Math.sqrt(squares / period), peak: Math.max(...i.map(Math.abs)), i0: i[0], iphi: i[1], zvs1: i[0] < 0, zvs2: i[1] > 0 };
}

export function dabPower(v1: number, v2: number, fs: number, lh: number, phi: number): number {
  return (v1 * v2 * phi * (1 - Math.abs(phi) / Math.PI)) / (2 * Math.PI * fs * lh);
}

/// The smaller phase shift that carries a power, or null when none does.
export function dabPhase(v1: number, v2: number, fs: number, lh: number, power: number): number | null {
  const inside = 1 - (8 * fs * lh * Math.abs(power)) / (v1 * v2);
  return inside >= 0 ? Math.sign(power) * (Math.PI / 2) * (1 - Math.sqrt(inside)) : null;
}

export interface ChargerOptions extends Pick<PfcOptions, 'vrms' | 'fline' | 'pout' | 'vdc' | 'fsw' | 'l' | 'c'> {
  vbat: number;
  n?: number; // turns of the primary over the secondary
  lh: number;
  fs: number;
  phiMax?: number;
  rdsPfc?: number;
  rLeak?: number;
}

export interface Charger {
  pfc: PfcStage;
  phi: number | null;
  wave: DabWave | null;
  feasible: boolean;
  pDabCond: number;
  ploss: number;
  eff: number;
  pmaxDab: number;
}

/// An on-board charger: a power-factor stage, then a dual active bridge to the battery.
export function charger({ vbat, n = 1, lh, fs, phiMax = Math.PI / 2, rdsPfc = 0, rLeak = 0, ...line }: ChargerOptions): Charger {
  const { pout, vdc } = line;
  const pfc = pfcStage({ ...line, rds: rdsPfc });
  const phi = dabPhase(vdc, n * vbat, fs, lh, pout);
  const wave = phi === null ? null : dabWave(vdc, n * vbat, fs, lh, phi);
  const pDabCond = wave ? rLeak * wave.rms ** 2 : 0;
  const ploss = pfc.ploss + pDabCond;
  return {
    pfc, phi, wave, pDabCond, ploss, eff: pout / (pout + ploss), pmaxDab: dabPower(vdc, n * vbat, fs, lh, Math.PI / 2),
    // a boost stage can only step up from the line's peak
    feasible: phi !== null && phi <= phiMax && vdc > pfc.vpk,
  };
}
