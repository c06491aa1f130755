/// How the geometry kernel reads a file: attributes by name with lenient defaults, units, placements and
/// the georeference. Coordinates stay in the file's own length unit and axes. Placements are kept until the
/// file is written to.

import type { IfcFile } from '../model';
import type { StepValue } from '../types';
import { linearPlacement } from './curves/alignment';
import { curvePoints } from './curves/curves';
import { gridFrame, gridOf } from './curves/grid';
import {
  cross,
  dot,
  frame,
  I4,
  isZero,
  mul,
  norm,
  perp,
  rotation,
  scale,
  scaling,
  sub,
  to3,
  translation,
  type Matrix,
  type Vec,
  type Vec3,
} from './math';

type Schema = IfcFile['schema'];
/// An attribute's value; undefined where the line or its class has none of that name.
export type Value = StepValue | undefined;

export interface GeoReference {
  matrix: Matrix; // file coordinates to map coordinates, both in the file's length unit
  rotation: number; // radians, from the map's east axis to the file's x axis, counter-clockwise
  scale: number; // without unit: about 1
}

const PREFIX: Record<string, number> = {
  EXA: 1e18,
  PETA: 1e15,
  TERA: 1e12,
  GIGA: 1e9,
  MEGA: 1e6,
  KILO: 1e3,
  HECTO: 1e2,
  DECA: 1e1,
  DECI: 1e-1,
  CENTI: 1e-2,
  MILLI: 1e-3,
  MICRO: 1e-6,
  NANO: 1e-9,
  PICO: 1e-12,
  FEMTO: 1e-15,
  ATTO: 1e-18,
};

/// The first axis of a placement: its reference direction with the part along z taken away.
export function firstProjAxis(z: Vec, x?: Vec): Vec3 {
  const alongX = Math.abs(z[0]) > 0.999999 && Math.abs(z[1]) < 1e-6 && Math.abs(z[2]) < 1e-6;
  const from = x ?? (alongX ? [0, 1, 0] : [1, 0, 0]);
  const out = norm(sub(from, scale(z, dot(from, z))));
  return isZero(out) ? perp(z) : out;
}

const Z: Vec3 = [0, 0, 1];
const TORN_UNITS = 'A line with the units does not read, so lengths or angles may be wrong';

export class GeoCtx {
  readonly s: Schema;
  lengthUnit = 1; // metres per file length unit
  angleUnit = 1; // radians per file plane angle unit
  readonly notes: string[] = [];
  /// When set, every circle gets this many segments whatever its radius, so that outlines match.
  circleSegments: number | undefined;
  private placements = new Map<number, Matrix>();
  private placedAt = -1; // the file's version that `placements` belongs to

  /// A line that does not read is as good as empty, as for all readers. A `strict` context throws: shapes would
  /// come out wrong instead of missing.
  constructor(
    readonly f: IfcFile,
    private readonly strict = false,
  ) {
    this.s = f.schema;
    this.units();
  }

  a(id: number | undefined, name: string): Value {
    if (id === undefined) return undefined;
    const place = this.s.entity(this.f.type(id) ?? '')?.index[name];
    return place === undefined ? undefined : (this.line(id)?.[place] ?? null);
  }

  private line(id: number): StepValue[] | null {
    return this.strict ? this.f.params(id) : this.f.readable(id);
  }

  ref(v: Value): number | undefined {
    return v !== null && typeof v === 'object' && 'ref' in v ? v.ref : undefined;
  }

  refs(v: Value): number[] {
    if (!Array.isArray(v)) return [];
    const out: number[] = [];
    for (const member of v) {
      const id = this.ref(member);
      if (id !== undefined) out.push(id);
    }
    return out;
  }

  t(id: number | undefined): string | undefined {
    return id === undefined ? undefined : this.f.type(id);
  }

  /// Whether a line is of a class or of one of its subtypes (upper-case name).
  is(id: number | undefined, type: string): boolean {
    const own = this.t(id);
    return own !== undefined && (own === type || this.s.isA(own, type));
  }

  num(v: Value): number | undefined;
  num(v: Value, d: number): number;
  num(v: Value, d?: number): number | undefined {
    const plain = bare(v);
    return typeof plain === 'number' && Number.isFinite(plain) ? plain : d;
  }

  str(v: Value): string | undefined {
    const plain = bare(v);
    return typeof plain === 'string' ? plain : undefined;
  }

  enm(v: Value): string | undefined {
    const plain = bare(v);
    return plain !== null && typeof plain === 'object' && 'enum' in plain ? plain.enum : undefined;
  }

  bool(v: Value): boolean | undefined;
  bool(v: Value, d: boolean): boolean;
  bool(v: Value, d?: boolean): boolean | undefined {
    const plain = bare(v);
    if (typeof plain === 'boolean') return plain;
    const name = this.enm(plain);
    return name === 'T' ? true : name === 'F' ? false : d;
  }

  /// A number attribute by name.
  n(id: number | undefined, name: string): number | undefined;
  n(id: number | undefined, name: string, d: number): number;
  n(id: number | undefined, name: string, d?: number): number | undefined {
    return this.num(this.a(id, name)) ?? d;
  }

  /// A reference attribute by name.
  r(id: number | undefined, name: string): number | undefined {
    return this.ref(this.a(id, name));
  }

  /// The coordinates of an IfcCartesianPoint, two or three as stated; the origin for anything else.
  point(id: number | undefined): number[] {
    const list = id === undefined ? null : this.line(id)?.[0];
    if (!Array.isArray(list) || list.length < 2) return [0, 0, 0];
    const out = new Array<number>(list.length > 2 ? 3 : 2);
    for (let i = 0; i < out.length; i++) {
      const v = list[i];
      out[i] = typeof v === 'number' ? v : this.num(v, 0);
    }
    return out;
  }

  /// The unit vector of an IfcDirection; `d` where there is none or it has no length.
  dir(id: number | undefined): Vec3 | undefined;
  dir(id: number | undefined, d: Vec3): Vec3;
  dir(id: number | undefined, d?: Vec3): Vec3 | undefined {
    const list = id === undefined ? null : this.line(id)?.[0];
    if (!Array.isArray(list)) return d;
    const v = norm([this.num(list[0], 0), this.num(list[1], 0), this.num(list[2], 0)]);
    return isZero(v) ? d : v;
  }

  /// An IfcVector: its orientation times its magnitude.
  vector(id: number | undefined): Vec3 {
    return scale(this.dir(this.r(id, 'Orientation'), [1, 0, 0]), this.n(id, 'Magnitude', 1));
  }

  /// The matrix of an axis placement.
  axis2(id: number | undefined): Matrix {
    switch (this.t(id)) {
      case 'IFCAXIS2PLACEMENT2D': {
        const ref = this.dir(this.r(id, 'RefDirection'), [1, 0, 0]);
        const flat = norm([ref[0], ref[1], 0]);
        const x: Vec3 = isZero(flat) ? [1, 0, 0] : flat;
        const o = this.point(this.r(id, 'Location'));
        return frame([o[0], o[1], 0], x, [-x[1], x[0], 0], Z);
      }
      case 'IFCAXIS1PLACEMENT': {
        const z = this.dir(this.r(id, 'Axis'), Z);
        const x = perp(z);
        return frame(to3(this.point(this.r(id, 'Location'))), x, cross(z, x), z);
      }
      case 'IFCAXIS2PLACEMENT3D': {
        const z = this.dir(this.r(id, 'Axis'), Z);
        const x = firstProjAxis(z, this.dir(this.r(id, 'RefDirection')));
        return frame(to3(this.point(this.r(id, 'Location'))), x, cross(z, x), z);
      }
      case 'IFCAXIS2PLACEMENTLINEAR':
        this.note('Linear placements are drawn at their start point');
        return I4;
      default:
        return I4;
    }
  }

  /// The world matrix of an object placement.
  placement(id: number | undefined): Matrix {
    if (id === undefined) return I4;
    if (this.placedAt !== this.f.version) {
      this.placements.clear();
      this.placedAt = this.f.version;
    }
    const known = this.placements.get(id);
    if (known) return known;
    // stands in while the parents are read, so that a chain that comes back to itself ends
    this.placements.set(id, I4);
    const type = this.t(id);
    const stated = this.r(id, 'PlacementRelTo');
    const parent = this.placement(stated ?? (type === 'IFCGRIDPLACEMENT' ? gridOf(this, id) : undefined));
    const own = this.ownPlacement(id, type);
    const world = own === I4 ? parent : parent === I4 ? own : mul(parent, own);
    this.placements.set(id, world);
    return world;
  }

  private ownPlacement(id: number, type: string | undefined): Matrix {
    switch (type) {
      case 'IFCLOCALPLACEMENT':
        return this.axis2(this.r(id, 'RelativePlacement'));
      case 'IFCLINEARPLACEMENT':
        // the stated position is the file's own reckoning, for readers that can't walk the curve
        return linearPlacement(this, this.r(id, 'RelativePlacement')) ?? this.axis2(this.r(id, 'CartesianPosition'));
      case 'IFCGRIDPLACEMENT':
        return gridFrame(this, id) ?? I4;
      default:
        return I4;
    }
  }

  /// The points of a curve (the context hands this on, since placements need curves and curves the context).
  curve(id: number | undefined, depth = 0): number[][] {
    return curvePoints(this, id, depth);
  }

  /// The matrix of an IfcCartesianTransformationOperator, its axes made as the schema's base axes are.
  operator(id: number | undefined): Matrix {
    const type = this.t(id) ?? '';
    if (!type.startsWith('IFCCARTESIANTRANSFORMATIONOPERATOR')) return I4;
    const axis1 = this.dir(this.r(id, 'Axis1'));
    const axis2 = this.dir(this.r(id, 'Axis2'));
    const o = to3(this.point(this.r(id, 'LocalOrigin')));
    const s1 = this.n(id, 'Scale', 1);
    const s2 = this.n(id, 'Scale2', s1);
    if (type.includes('2D')) {
      let x: Vec3 = [1, 0, 0];
      let y: Vec3 = [0, 1, 0];
      if (axis1) {
        x = axis1;
        y = [-x[1], x[0], 0];
        if (axis2 && dot(axis2, y) < 0) y = scale(y, -1);
      } else if (axis2) {
        y = axis2;
        x = [y[1], -y[0], 0];
      }
      return frame([o[0], o[1], 0], scale(x, s1), scale(y, s2), scale(Z, s1));
    }
    const z = this.dir(this.r(id, 'Axis3'), Z);
    const x = firstProjAxis(z, axis1);
    const right = cross(z, x);
    // a second axis that points the other way mirrors
    const y = axis2 && dot(axis2, right) < 0 ? scale(right, -1) : right;
    return frame(o, scale(x, s1), scale(y, s2), scale(z, this.n(id, 'Scale3', s1)));
  }

  /// Reads the file's length and plane angle unit.
  units(): void {
    this.lengthUnit = 1;
    this.angleUnit = 1;
    for (const unit of this.assignedUnits()) {
      this.unlessBroken(() => {
        const kind = this.enm(this.a(unit, 'UnitType'));
        if (kind === 'LENGTHUNIT') this.lengthUnit = this.unitFactor(unit, 'METRE') ?? 1;
        if (kind === 'PLANEANGLEUNIT') this.angleUnit = this.unitFactor(unit, 'RADIAN') ?? 1;
      });
    }
  }

  /// The units that the file is in. Where the line that lists them does not read, any unit of each kind is a
  /// better guess than metres.
  assignedUnits(): number[] {
    const { f } = this;
    const context = this.firstOf('IFCPROJECT') ?? this.firstOf('IFCCONTEXT');
    const stated = context === undefined ? undefined : this.ref(f.attr(context, 'UnitsInContext'));
    const assignment = stated ?? this.firstOf('IFCUNITASSIGNMENT');
    if (assignment === undefined) return [];
    if (f.readable(assignment)) return this.refs(f.attr(assignment, 'Units'));
    this.note(TORN_UNITS);
    const all = ['IFCSIUNIT', 'IFCCONVERSIONBASEDUNIT'].flatMap((type) => f.ofType(type, true));
    return [...new Map(all.map((unit) => [this.enm(f.attr(unit, 'UnitType')), unit])).values()];
  }

  /// One unreadable line must not keep the whole model from being opened.
  private unlessBroken<T>(read: () => T): T | undefined {
    try {
      return read();
    } catch {
      this.note(TORN_UNITS);
      return undefined;
    }
  }

  /// The first line of a class, subtypes included.
  firstOf(type: string): number | undefined {
    return this.s.has(type) ? this.f.ofType(type, true)[0] : undefined;
  }

  /// The SI value of one of a unit, or undefined where the file does not say. A conversion may rest on
  /// another conversion, a few levels deep.
  unitFactor(u: number | undefined, base?: string, depth = 0): number | undefined {
    if (u === undefined || depth > 8) return undefined;
    const type = this.t(u);
    if (type === 'IFCSIUNIT') return this.siFactor(u);
    if (type !== 'IFCCONVERSIONBASEDUNIT' && type !== 'IFCCONVERSIONBASEDUNITWITHOFFSET') return undefined;
    const conversion = this.r(u, 'ConversionFactor');
    const value = this.n(conversion, 'ValueComponent', 0);
    if (value !== 0) return value * (this.unitFactor(this.r(conversion, 'UnitComponent'), base, depth + 1) ?? 1);
    const name = (this.str(this.a(u, 'Name')) ?? '').toUpperCase();
    if (name.includes('DEGREE') && base === 'RADIAN') return Math.PI / 180;
    if (name.includes('INCH')) return 0.0254;
    if (name.includes('FOOT') || name.includes('FEET')) return 0.3048;
    return undefined;
  }

  /// A prefix belongs to the metre inside a square or cubic metre, and the SI unit of mass is the kilogram.
  private siFactor(u: number): number {
    const prefix = PREFIX[this.enm(this.a(u, 'Prefix')) ?? ''] ?? 1;
    const name = this.enm(this.a(u, 'Name'));
    const kind = this.enm(this.a(u, 'UnitType'));
    if (name === 'SQUARE_METRE' || kind === 'AREAUNIT') return prefix ** 2;
    if (name === 'CUBIC_METRE' || kind === 'VOLUMEUNIT') return prefix ** 3;
    return name === 'GRAM' ? prefix * 1e-3 : prefix;
  }

  /// Where the file's coordinates lie on the map, or undefined when it does not say.
  get georef(): GeoReference | undefined {
    const id = this.firstOf('IFCMAPCONVERSION') ?? this.firstOf('IFCRIGIDOPERATION');
    if (id === undefined) return undefined;
    const mapUnit = this.unitFactor(this.r(this.r(id, 'TargetCRS'), 'MapUnit'), 'METRE') ?? this.lengthUnit;
    const toFile = mapUnit / this.lengthUnit;
    if (this.t(id) === 'IFCRIGIDOPERATION') {
      const first = this.a(id, 'FirstCoordinate');
      // coordinates in degrees give no plane map position
      if (first !== null && typeof first === 'object' && 'typed' in first && first.typed !== 'IFCLENGTHMEASURE') return undefined;
      const moved = [this.num(first, 0), this.n(id, 'SecondCoordinate', 0), this.n(id, 'Height', 0)].map((v) => v * toFile);
      return { matrix: translation(moved[0], moved[1], moved[2]), rotation: 0, scale: 1 };
    }
    const angle = Math.atan2(this.n(id, 'XAxisOrdinate', 0), this.n(id, 'XAxisAbscissa', 1));
    // `Scale` turns project units into map units, which leaves about 1 once the units are taken out. Files
    // that state the bare map scale, none, or its inverse, though the units differ are read as they are meant.
    const stated = Math.abs(this.n(id, 'Scale', 1)) || 1;
    const off = (scale: number) => Math.abs(Math.log(scale));
    const k = [stated, toFile / stated].reduce((best, each) => (off(each) < off(best) - 0.01 ? each : best), stated * toFile);
    const factors = ['FactorX', 'FactorY', 'FactorZ'].map((name) => this.n(id, name, 1));
    const moved = ['Eastings', 'Northings', 'OrthogonalHeight'].map((name) => this.n(id, name, 0) * toFile);
    const matrix = mul(
      translation(moved[0], moved[1], moved[2]),
      mul(rotation(Z, angle), scaling(k * factors[0], k * factors[1], k * factors[2])),
    );
    return { matrix, rotation: angle, scale: k };
  }

  /// Records, once, what the kernel draws otherwise than the file states.
  note(text: string): void {
    if (!this.notes.includes(text)) this.notes.push(text);
  }
}

/// The value inside a typed one.
function bare(v: Value): Value {
  let out = v;
  while (out !== null && typeof out === 'object' && 'typed' in out) out = out.value;
  return out;
}
