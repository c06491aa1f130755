/// What an IFC 4.3 file says about infrastructure: its elements with the quantities it states for them,
/// where along which alignment they stand, the stations of its referents and the lengths of its
/// alignments. Reading never fails; what is missing reads as the defaults.

import { GeoCtx } from '../geometry/context';
import { measure } from '../geometry/curves/alignment';
import type { IfcFile } from '../model';

/// The SI value of one file unit of each kind.
export interface UnitScales {
  length: number; // metres
  area: number; // square metres
  volume: number; // cubic metres
  mass: number; // kilograms
}

/// Where an element stands along a curve, in file length units.
export interface LinearPosition {
  distance: number;
  lateral: number;
  vertical: number;
  longitudinal: number;
  curve: number | undefined; // line id of the basis curve
}

export interface Quantity {
  kind: 'length' | 'area' | 'volume' | 'mass' | 'count';
  value: number; // SI units
}

export interface InfraElement {
  id: number;
  cls: string; // "IfcCourse"
  predefined: string; // enumeration text, or empty
  group: string;
  name: string;
  quantities: Map<string, Quantity>; // by "<set>.<quantity>", in stored order
  linear: LinearPosition | undefined;
}

export interface InfraReading {
  scales: UnitScales;
  elements: InfraElement[];
  alignments: { id: number; name: string; length: number | undefined }[]; // metres
  referents: { id: number; name: string; station: number | undefined; linear: LinearPosition | undefined }[]; // metres
}

export function unitScales(g: GeoCtx): UnitScales {
  const scales: UnitScales = { length: g.lengthUnit, area: 1, volume: 1, mass: 1 };
  const project = g.firstOf('IFCPROJECT');
  const assignment = project === undefined ? g.firstOf('IFCUNITASSIGNMENT') : g.r(project, 'UnitsInContext');
  for (const unit of g.refs(g.a(assignment, 'Units'))) {
    const kind = KINDS[g.enm(g.a(unit, 'UnitType')) ?? ''];
    if (kind) scales[kind] = g.unitFactor(unit) || scales[kind];
  }
  return scales;
}

const KINDS: Record<string, 'area' | 'volume' | 'mass' | undefined> = { AREAUNIT: 'area', VOLUMEUNIT: 'volume', MASSUNIT: 'mass' };

/// The linear placement behind an object placement, up to six relative placements away.
export function linearOf(g: GeoCtx, placement: number | undefined, depth = 0): LinearPosition | undefined {
  if (placement === undefined || depth > 6) return undefined;
  const type = g.t(placement);
  if (type === 'IFCLOCALPLACEMENT') return linearOf(g, g.r(placement, 'PlacementRelTo'), depth + 1);
  if (type !== 'IFCLINEARPLACEMENT') return undefined;
  const own = g.r(placement, 'RelativePlacement');
  const at = g.t(own) === 'IFCAXIS2PLACEMENTLINEAR' ? g.r(own, 'Location') : undefined;
  if (g.t(at) !== 'IFCPOINTBYDISTANCEEXPRESSION') return undefined;
  return {
    distance: measure(g, g.a(at, 'DistanceAlong')),
    lateral: g.n(at, 'OffsetLateral', 0),
    vertical: g.n(at, 'OffsetVertical', 0),
    longitudinal: g.n(at, 'OffsetLongitudinal', 0),
    curve: g.r(at, 'BasisCurve'),
  };
}

const SEGMENTED = new Set(['IFCCOMPOSITECURVE', 'IFCGRADIENTCURVE', 'IFCSEGMENTEDREFERENCECURVE']);

/// The length of an alignment curve as its segments state it, in file units.
export function segmentLength(g: GeoCtx, curve: number | undefined): number | undefined {
  if (!SEGMENTED.has(g.t(curve) ?? '')) return undefined;
  let sum: number | undefined;
  for (const segment of g.refs(g.a(curve, 'Segments'))) {
    if (g.t(segment) !== 'IFCCURVESEGMENT') return undefined;
    const length = g.num(g.a(segment, 'SegmentLength'));
    if (length !== undefined) sum = (sum ?? 0) + Math.abs(length);
  }
  return sum;
}

/// The curves of an alignment: those it is drawn as, each followed by the one it rises over.
function curvesOf(g: GeoCtx, alignment: number): number[] {
  const out: number[] = [];
  for (const rep of g.refs(g.a(g.r(alignment, 'Representation'), 'Representations'))) {
    for (const item of g.refs(g.a(rep, 'Items'))) {
      let curve: number | undefined = item;
      for (let deep = 0; deep < 4 && curve !== undefined; deep++) {
        out.push(curve);
        curve = g.r(curve, 'BaseCurve');
      }
    }
  }
  return out;
}

/// Where an element stands along an alignment, in metres; undefined for one that is placed otherwise.
export function alongAlignment(file: IfcFile, id: number): (LinearPosition & { alignment: string }) | undefined {
  if (!file.schema.has('IFCLINEARPLACEMENT')) return undefined;
  const g = new GeoCtx(file);
  const linear = linearOf(g, g.r(id, 'ObjectPlacement'));
  if (!linear) return undefined;
  const m = (value: number): number => value * g.lengthUnit;
  const alignment = file.ofType('IFCALIGNMENT', true).find((one) => curvesOf(g, one).includes(linear.curve ?? -1));
  return {
    alignment: g.str(g.a(alignment, 'Name')) ?? '',
    curve: linear.curve,
    distance: m(linear.distance),
    lateral: m(linear.lateral),
    vertical: m(linear.vertical),
    longitudinal: m(linear.longitudinal),
  };
}

const QUANTITY: Record<string, [Quantity['kind'], string] | undefined> = {
  IFCQUANTITYLENGTH: ['length', 'LengthValue'],
  IFCQUANTITYAREA: ['area', 'AreaValue'],
  IFCQUANTITYVOLUME: ['volume', 'VolumeValue'],
  IFCQUANTITYWEIGHT: ['mass', 'WeightValue'],
  IFCQUANTITYCOUNT: ['count', 'CountValue'],
};

/// Classes that are infrastructure wherever they stand, with the group they are listed in. The first that
/// fits an element wins.
const GROUPS: [group: string, classes: string[]][] = [
  ['Alignment', ['IFCALIGNMENT']],
  ['Earthworks', ['IFCEARTHWORKSELEMENT', 'IFCEARTHWORKSCUT', 'IFCGEOTECHNICALELEMENT']],
  ['Road', ['IFCPAVEMENT', 'IFCCOURSE', 'IFCKERB']],
  ['Rail', ['IFCRAIL', 'IFCTRACKELEMENT']],
  ['Bridge', ['IFCBEARING', 'IFCTENDONCONDUIT']],
  ['Waterway', ['IFCMOORINGDEVICE', 'IFCNAVIGATIONELEMENT']],
  ['Signs and signals', ['IFCSIGN', 'IFCSIGNAL']],
  ['Civil', ['IFCCIVILELEMENT', 'IFCGEOGRAPHICELEMENT']],
];

/// Other elements count too when they stand in one of these, or along an alignment.
const FACILITIES = ['IFCROAD', 'IFCRAILWAY', 'IFCBRIDGE', 'IFCMARINEFACILITY'];

export function read43(file: IfcFile): InfraReading {
  const g = new GeoCtx(file);
  const scales = unitScales(g);
  const definitions = file.inverse('IFCRELDEFINESBYPROPERTIES', 'RelatedObjects');
  const setsOf = (id: number): number[] =>
    (definitions.get(id) ?? []).map((rel) => g.r(rel, 'RelatingPropertyDefinition')).filter((set) => set !== undefined);
  const nameOf = (id: number): string => g.str(g.a(id, 'Name')) ?? '';

  const quantitiesOf = (id: number): Map<string, Quantity> => {
    const out = new Map<string, Quantity>();
    for (const set of setsOf(id)) {
      if (g.t(set) !== 'IFCELEMENTQUANTITY') continue;
      const setName = nameOf(set) || 'Quantities';
      for (const quantity of g.refs(g.a(set, 'Quantities'))) {
        const [kind, attribute] = QUANTITY[g.t(quantity) ?? ''] ?? [];
        const value = kind && attribute ? g.n(quantity, attribute) : undefined;
        if (!kind || value === undefined) continue;
        out.set(`${setName}.${nameOf(quantity) || kind}`, { kind, value: value * (kind === 'count' ? 1 : scales[kind]) });
      }
    }
    return out;
  };

  const stationOf = (id: number): number | undefined => {
    for (const set of setsOf(id)) {
      if (g.t(set) !== 'IFCPROPERTYSET' || nameOf(set) !== 'Pset_Stationing') continue;
      const station = g.refs(g.a(set, 'HasProperties')).find((p) => nameOf(p) === 'Station');
      const value = g.n(station, 'NominalValue');
      if (value !== undefined) return value * scales.length;
    }
    return undefined;
  };

  const alignmentLength = (id: number): number | undefined => {
    for (const curve of curvesOf(g, id)) {
      const length = g.r(curve, 'BaseCurve') === undefined ? segmentLength(g, curve) : undefined;
      if (length !== undefined) return length * scales.length;
    }
    return undefined;
  };

  const inFacility = standsIn(g, FACILITIES);
  const elements: InfraElement[] = [];
  const alignments: InfraReading['alignments'] = [];
  const add = (id: number, group: string, linear: LinearPosition | undefined): void => {
    const quantities = quantitiesOf(id);
    if (g.t(id) === 'IFCALIGNMENT') {
      const length = alignmentLength(id);
      alignments.push({ id, name: nameOf(id), length });
      if (length !== undefined) quantities.set('Curve.Length', { kind: 'length', value: length });
    }
    const cls = file.schema.entity(g.t(id) ?? '')?.name ?? '';
    elements.push({ id, cls, predefined: predefinedOf(g, id), group, name: nameOf(id), quantities, linear });
  };
  for (const id of g.s.has('IFCALIGNMENT') ? file.ofType('IFCALIGNMENT', true) : []) add(id, 'Alignment', undefined);
  for (const id of file.ofType('IFCELEMENT', true)) {
    const group = GROUPS.find(([, classes]) => classes.some((cls) => g.s.has(cls) && g.is(id, cls)))?.[0];
    const linear = linearOf(g, g.r(id, 'ObjectPlacement'));
    if (group) add(id, group, linear);
    else if (!g.is(id, 'IFCFEATUREELEMENT') && !g.is(id, 'IFCVIRTUALELEMENT') && (linear || inFacility(id))) add(id, 'Structure', linear);
  }

  const referents = (g.s.has('IFCREFERENT') ? file.ofType('IFCREFERENT', true) : []).map((id) => ({
    id,
    name: nameOf(id),
    station: stationOf(id),
    linear: linearOf(g, g.r(id, 'ObjectPlacement')),
  }));
  return { scales, elements, alignments, referents };
}

function predefinedOf(g: GeoCtx, id: number): string {
  return g.enm(g.a(id, 'PredefinedType')) ?? '';
}

/// Whether an element stands, through containment and assemblies, in something of these classes.
function standsIn(g: GeoCtx, classes: readonly string[]): (id: number) => boolean {
  const wanted = classes.filter((cls) => g.s.has(cls));
  if (!wanted.length) return () => false;
  const contained = g.f.inverse('IFCRELCONTAINEDINSPATIALSTRUCTURE', 'RelatedElements');
  const parts = g.f.inverse('IFCRELAGGREGATES', 'RelatedObjects');
  const known = new Map<number, boolean>();
  const stands = (id: number, depth: number): boolean => {
    const kept = known.get(id);
    if (kept !== undefined) return kept;
    const up = g.r(contained.get(id)?.[0], 'RelatingStructure') ?? g.r(parts.get(id)?.[0], 'RelatingObject');
    const found = wanted.some((cls) => g.is(id, cls)) || (up !== undefined && depth < 50 && stands(up, depth + 1));
    known.set(id, found);
    return found;
  };
  return (id) => stands(id, 0);
}
