/// Several scans of one place, each in its scanner's own coordinates, brought into one frame: that of the first scan,
/// which stays where it is. A session holds the scans with a placement each, the point pairs that a person picked,
/// and a log of how each placement came to be. It can be written as a project and taken up again on the same files.

import { refuse } from '../../../base/refusal';
import type { LoadedCloud } from '../../../formats/clouds/read';
import type { Refined } from './refine';
import { apply, distance, type Fit, fitRigid, IDENTITY, inverse, isRigid, type Matrix, multiply, type Point, shiftM, spansPlane, transformPts } from './rigid';

export const LIMIT = {
  scans: 60,
  workPoints: 150_000,
  fitPoints: 1_500_000, // of all scans that one is fitted to
  project: 8 * 1024 ** 2, // bytes
};

const FORMAT = 'orvane-scan-registration';
const LOGGED = 200;
const LEAST_PAIRS = 3;
const MOST_PAIRS = 1000;

export interface Pair {
  p: Point; // of the scan, in its own file coordinates
  target: Point | null; // where that point belongs; null until it is typed
}

export interface Scan {
  name: string;
  size: number; // bytes; 0 when unknown
  head: string; // tells files of the same name apart; empty when unknown
  cloud: LoadedCloud;
  M: Matrix; // from the scan's file coordinates into the registered frame
  how: Placing | null; // how it came to its placement; null while nothing placed it
  hist: { M: Matrix; how: Placing | null }[]; // placements before this one
  pairs: Pair[];
  work: Float64Array; // working points, relative to the session's origin, where the scan has them
}

export interface Placing {
  method: string; // "pairs", "fit", "project"
  rms: number;
  pairs: number; // used
}

export interface LogEntry extends Placing {
  scan: number;
  when: string; // ISO 8601
}

export interface ScanProject {
  format: typeof FORMAT;
  version: 1;
  created: string;
  scans: { file: { name: string; size: number; head: string }; matrix: number[]; pairs: { p: number[]; target: number[] | null }[] }[];
  log: LogEntry[];
}

export class Session {
  readonly scans: Scan[] = [];
  origin: [number, number, number] = [0, 0, 0];
  readonly log: LogEntry[] = [];

  constructor(
    readonly workPoints = LIMIT.workPoints,
    private readonly now = () => new Date(),
  ) {}

  addScan({ name, size, head, cloud }: Pick<Scan, 'name' | 'size' | 'head' | 'cloud'>): number {
    if (this.scans.length >= LIMIT.scans) refuse('reg.too_many_scans', { code: 'too_many_scans', most: LIMIT.scans });
    if (!this.scans.length) this.origin = cloud.origin.map((value) => Math.round(value) + 0) as [number, number, number]; // + 0: no negative zero
    const stride = Math.max(1, Math.ceil(cloud.n / this.workPoints));
    const work = new Float64Array(Math.ceil(cloud.n / stride) * 3);
    const shift = cloud.origin.map((value, k) => value - this.origin[k]);
    for (let to = 0, from = 0; to < work.length; from += stride * 3) {
      for (let k = 0; k < 3; k++) work[to++] = cloud.pos[from + k] + shift[k];
    }
    return this.scans.push({ name, size, head, cloud, M: IDENTITY, how: null, hist: [], pairs: [], work }) - 1;
  }

  /// The placement for working points.
  local(i: number): number[] {
    return shiftM(this.scans[i].M, this.origin);
  }

  /// Whether a scan has its place: the first one has, the others once something placed them.
  placed(i: number): boolean {
    return i === 0 || this.scans[i].how !== null;
  }

  setMatrix(i: number, M: Matrix, method: string, { rms = 0, pairs = 0 } = {}): void {
    const scan = this.scans[i];
    scan.hist.push({ M: scan.M, how: scan.how });
    scan.M = [...M];
    scan.how = { method, rms, pairs };
  }

  /// Back to the placement before this one.
  takeBack(i: number): void {
    const scan = this.scans[i];
    const { M } = scan;
    Object.assign(scan, scan.hist.pop());
    if (i === 0) this.follow(M);
  }

  /// The first scan is the frame: when it moves, everything that was placed in it goes with it.
  private follow(before: Matrix): void {
    const motion = multiply(this.scans[0].M, inverse(before));
    for (const scan of this.scans.slice(1)) {
      for (const placing of [scan, ...scan.hist]) if (placing.how) placing.M = multiply(motion, placing.M);
      for (const pair of scan.pairs) if (complete(pair.target)) pair.target = apply(motion, pair.target);
    }
  }

  // ---- pairs

  pairs(i: number): readonly Pair[] {
    return this.scans[i].pairs;
  }

  addPair(i: number, p: Point, target: Point | null): void {
    this.scans[i].pairs.push({ p, target });
  }

  removePair(i: number, k: number): void {
    this.scans[i].pairs.splice(k, 1);
  }

  /// How far each pair's point is from its target as the scan stands now. Before it has a place, that tells nothing.
  pairResiduals(i: number): (number | null)[] {
    const { M, pairs } = this.scans[i];
    return pairs.map(({ p, target }) => (complete(target) && this.placed(i) ? distance(apply(M, p), target) : null));
  }

  /// Places a scan by its pairs, by least squares.
  solvePairs(i: number): { M: number[]; rms: number; residuals: (number | null)[]; used: number } {
    const { pairs } = this.scans[i];
    const whole = pairs.filter((pair): pair is { p: Point; target: Point } => complete(pair.target));
    if (whole.length < LEAST_PAIRS) refuse('reg.pairs.few', { n: LEAST_PAIRS - whole.length, least: LEAST_PAIRS });
    if (!spansPlane(whole.map(({ p }) => p)) || !spansPlane(whole.map(({ target }) => target))) refuse('reg.pairs.line');
    const fit: Fit = fitRigid(
      whole.map(({ p }) => p),
      whole.map(({ target }) => target),
    );
    this.place(i, fit.M, 'pairs', fit.rms, whole.length);
    const left = [...fit.residuals];
    return { M: fit.M, rms: fit.rms, residuals: pairs.map(({ target }) => (complete(target) ? left.shift()! : null)), used: whole.length };
  }

  // ---- fitting

  /// What the fitting of a scan starts from: its working points, and those of all other scans that have their place.
  fitInput(i: number): { moving: Float64Array; fixed: Float64Array; M: number[] } {
    const placed = this.scans.flatMap((_, k) => (k !== i && this.placed(k) ? [k] : []));
    const most = Math.ceil(LIMIT.fitPoints / placed.length); // points come in a mixed order: the first ones are spread over the scan
    const others = placed.map((k) => transformPts(this.scans[k].work.subarray(0, most * 3), this.local(k)));
    const fixed = new Float64Array(others.reduce((sum, { length }) => sum + length, 0));
    let at = 0;
    for (const points of others) {
      fixed.set(points, at);
      at += points.length;
    }
    return { moving: this.scans[i].work, fixed, M: this.local(i) };
  }

  takeFit(i: number, { M, rms, pairs }: Pick<Refined, 'M' | 'rms' | 'pairs'>): void {
    this.place(i, shiftM(M, this.origin, true), 'fit', rms, pairs);
  }

  private place(i: number, M: Matrix, method: string, rms: number, pairs: number): void {
    const before = this.scans[i].M;
    this.setMatrix(i, M, method, { rms, pairs });
    if (i === 0) this.follow(before);
    this.log.push({ scan: i, method, rms, pairs, when: this.now().toISOString() });
  }

  /// The scans as they are exported.
  registered(): { name: string; cloud: LoadedCloud; M: Matrix }[] {
    return this.scans.map(({ name, cloud, M }) => ({ name, cloud, M }));
  }

  // ---- projects

  toProject(): ScanProject {
    return {
      format: FORMAT,
      version: 1,
      created: this.now().toISOString(),
      scans: this.scans.map(({ name, size, head, M, pairs }) => ({
        file: { name, size, head },
        matrix: [...M],
        pairs: pairs.map(({ p, target }) => ({ p: [...p], target: complete(target) ? [...target] : null })),
      })),
      log: this.log.slice(-LOGGED),
    };
  }

  /// A project out of a file: whole, or a refusal whose `why` tells what is wrong with it. What the log has beyond
  /// its fields is dropped.
  static checkProject(given: unknown): ScanProject {
    const wrong = (why: string): never => {
      throw Object.assign(new Error(`Not a registration project: ${why}.`), { why });
    };
    const object = record(given) ?? wrong('no object');
    if (object.format !== FORMAT) wrong('format');
    if (object.version !== 1) wrong(`version ${String(object.version)}`);
    if (!Array.isArray(object.scans) || object.scans.length > LIMIT.scans) return wrong('scans');
    const scans = object.scans.map((each: unknown, n): ScanProject['scans'][number] => {
      const scan = record(each) ?? wrong(`scan ${n + 1}`);
      const file = record(scan.file);
      if (typeof file?.name !== 'string' || !file.name) return wrong(`file ${n + 1}`);
      if (!Array.isArray(scan.matrix) || !isRigid(scan.matrix)) return wrong(`matrix ${n + 1}`);
      const pairs = scan.pairs ?? [];
      if (!Array.isArray(pairs) || pairs.length > MOST_PAIRS) return wrong(`pairs ${n + 1}`);
      return {
        file: { name: file.name, size: typeof file.size === 'number' && file.size > 0 ? file.size : 0, head: typeof file.head === 'string' ? file.head : '' },
        matrix: scan.matrix,
        pairs: pairs.map((pair: unknown) => {
          const { p, target } = record(pair) ?? {};
          if (!complete(p) || (target != null && !complete(target))) return wrong(`pairs ${n + 1}`);
          return { p: [...p], target: complete(target) ? [...target] : null };
        }),
      };
    });
    const log = (Array.isArray(object.log) ? object.log : []).flatMap((each: unknown): LogEntry[] => {
      const { scan, method, rms, pairs, when } = record(each) ?? {};
      const good = Number.isInteger(scan) && typeof method === 'string' && typeof rms === 'number' && typeof pairs === 'number' && typeof when === 'string';
      return good ? [{ scan: scan as number, method, rms, pairs, when }] : [];
    });
    return { format: FORMAT, version: 1, created: typeof object.created === 'string' ? object.created : '', scans, log: log.slice(-LOGGED) };
  }

  /// Gives the project's placements and pairs to the scans whose files it names, each once.
  applyProject(project: ScanProject): { matched: number[]; missing: number[] } {
    const matched: number[] = [];
    const missing: number[] = [];
    const taken = new Set<Scan>();
    for (const [n, { file, matrix, pairs }] of project.scans.entries()) {
      const i = this.scans.findIndex(
        (scan) =>
          !taken.has(scan) && scan.name === file.name && (!scan.size || !file.size || scan.size === file.size) && (!scan.head || !file.head || scan.head === file.head),
      );
      if (i < 0) {
        missing.push(n);
        continue;
      }
      const scan = this.scans[i];
      taken.add(scan);
      matched.push(n);
      const last = project.log.filter((entry) => entry.scan === n).at(-1);
      this.setMatrix(i, matrix, 'project', last);
      if (n && !last && matrix.every((value, k) => value === IDENTITY[k])) scan.how = null; // it was not placed yet
      scan.pairs = pairs.map(({ p, target }) => ({ p: [...p] as [number, number, number], target: target && ([...target] as [number, number, number]) }));
    }
    return { matched, missing };
  }
}

const complete = (point: unknown): point is Point => Array.isArray(point) && point.length === 3 && point.every(Number.isFinite);

const record = (value: unknown): Record<string, unknown> | null => (value && typeof value === 'object' && !Array.isArray(value) ? (value as Record<string, unknown>) : null);
