/// Writes alignment models as an IFC 4.3 file in metres: the layouts with their segments, and the curves
/// that the segments make. Far coordinates are written from an origin of their own, which the site states.

import { integrated } from '../geometry/curves/alignment';
import { formatReal, formatString } from '../step';
import {
  curvature,
  headingAt,
  scaled,
  type AlignmentModel,
  type CantSegment,
  type HorizontalSegment,
  type VerticalSegment,
} from './alignment-model';
import { guid, Writer } from './line-writer';
import type { ProjectUnit } from './read-alignments';

/**
 * Goes both to the line writer and into the FILE_SCHEMA header, so the entities written and the
 * schema declared stay the same.
 */
const SCHEMA = 'IFC4X3_ADD2';
const FAR = 10_000; // m: from here on an origin is worth its while

const real = formatReal;
const text = formatString;
const list = (refs: readonly string[]): string => `(${refs.join(',')})`;

export interface WriteOptions {
  /**
   * Only 'ft' causes a conversion; without this option the models are taken to be in metres.
   */
  units?: ProjectUnit; // of the models
  name?: string; // of the project
  /**
   * Goes into the header's time stamp only and has no part in the GlobalIds.
   */
  made?: Date;
}

/// What every line of one file refers to.
interface Sheet {
  w: Writer;
  seed: string; // of the file's GlobalIds
  axis: string; // the context of curves
  placement: string;
  origin: [x: number, y: number];
}

/**
 * Builds the data lines first, since each entity needs the references of those it points to, and
 * puts the header around them at the end. The shared units, contexts and placement come first,
 * then one alignment per model, and last the relation that hangs them under the project.
 */
export function writeAlignments(models: readonly AlignmentModel[], { units = 'm', name = '', made = new Date() }: WriteOptions = {}): string {
  // From here on lengths are in metres, the only length unit the file declares; a foot is taken as
  // 0.3048 m.
  const inMetres = models.map((model) => scaled(model, units === 'ft' ? 0.3048 : 1));
  const w = new Writer(SCHEMA);
  // The first point of the first model that has one decides the origin for all models, so they
  // keep their positions relative to each other. Without any point the origin stays at zero.
  const first = inMetres.flatMap((m) => [...m.h, ...m.poly])[0];
  const far = first && Math.max(Math.abs(first.x), Math.abs(first.y)) > FAR;
  // One far coordinate moves both axes. Rounding is down to whole kilometres: (512345.6, 4200)
  // gives (512000, 4000), and -12345 gives -13000.
  const origin: [number, number] = far ? [Math.floor(first.x / 1000) * 1000, Math.floor(first.y / 1000) * 1000] : [0, 0];

  const si = (UnitType: string, Name: string): string => w.ent('IfcSIUnit', { UnitType, Name });
  const assigned = [si('.LENGTHUNIT.', '.METRE.'), si('.AREAUNIT.', '.SQUARE_METRE.'), si('.VOLUMEUNIT.', '.CUBIC_METRE.'), si('.PLANEANGLEUNIT.', '.RADIAN.')];
  const frame = w.ent('IfcAxis2Placement3D', { Location: w.pt([0, 0, 0]) });
  const context = w.ent('IfcGeometricRepresentationContext', {
    ContextType: text('Model'),
    CoordinateSpaceDimension: '3',
    Precision: real(1e-5),
    WorldCoordinateSystem: frame,
  });
  const axis = w.ent('IfcGeometricRepresentationSubContext', {
    ContextIdentifier: text('Axis'),
    ContextType: text('Model'),
    ParentContext: context,
    TargetView: '.MODEL_VIEW.',
  });
  // Shared by the site, the layouts and the alignments. It moves nothing, so written coordinates
  // count directly from the origin.
  const placement = w.ent('IfcLocalPlacement', { RelativePlacement: frame });
  // The seed is made of names alone, so changes to geometry or time do not alter it. Renaming the
  // project or one model alters it for every GlobalId in the file.
  const sheet: Sheet = { w, seed: `${name}|${inMetres.map((m) => m.name).join('|')}`, axis, placement, origin };
  const id = (what: string): string => text(guid(`${sheet.seed}|${what}`));
  const project = w.ent('IfcProject', {
    GlobalId: id('project'),
    Name: text(name),
    RepresentationContexts: list([context]),
    UnitsInContext: w.ent('IfcUnitAssignment', { Units: list(assigned) }),
  });
  const site = w.ent('IfcSite', { GlobalId: id('site'), ObjectPlacement: placement });
  // Written only when the coordinates were shifted. Adding these two values to a written x and y
  // gives back the model's position in metres.
  if (far) {
    propertySet(sheet, site, 'Orvane_Site', [
      ['OriginEasting', `IFCLENGTHMEASURE(${real(origin[0])})`],
      ['OriginNorthing', `IFCLENGTHMEASURE(${real(origin[1])})`],
    ]);
  }
  // The running key keeps the identifiers of models with equal names apart; it follows the order
  // of the models, so reordering them changes it.
  const alignments = inMetres.map((model, i) => writeAlignment(sheet, model, `a${i + 1}`));
  w.ent('IfcRelAggregates', { GlobalId: id('parts'), RelatingObject: project, RelatedObjects: list([site, ...alignments]) });

  // Cuts the UTC time to whole seconds and drops the zone letter: 2026-01-31T09:15:00.789Z becomes
  // 2026-01-31T09:15:00. An invalid date throws here.
  const stamp = made.toISOString().slice(0, 19);
  return [
    'ISO-10303-21;',
    'HEADER;',
    "FILE_DESCRIPTION(('ViewDefinition [Alignment-basedView]'),'2;1');",
    `FILE_NAME(${text(name)},'${stamp}',(''),(''),'','Halvyn','');`,
    `FILE_SCHEMA(('${SCHEMA}'));`,
    'ENDSEC;',
    'DATA;',
    ...w.lines,
    'ENDSEC;',
    'END-ISO-10303-21;',
    '',
  ].join('\n');
}

/**
 * Values must arrive as finished STEP text with their measure type, as only the names are quoted
 * here. The object's reference is part of the identifiers, so sets of one name on different
 * referents differ, while two sets on one object need different names.
 */
function propertySet({ w, seed }: Sheet, object: string, name: string, values: [name: string, value: string][]): void {
  const properties = values.map(([property, value]) => w.ent('IfcPropertySingleValue', { Name: text(property), NominalValue: value }));
  const set = w.ent('IfcPropertySet', { GlobalId: text(guid(`${seed}|${object}|${name}`)), Name: text(name), HasProperties: list(properties) });
  w.ent('IfcRelDefinesByProperties', {
    GlobalId: text(guid(`${seed}|${object}|${name}|of`)),
    RelatedObjects: list([object]),
    RelatingPropertyDefinition: set,
  });
}

/**
 * Writes the layouts, then the curve, then the alignment that shows it, and then the referents
 * placed along that curve. The reference returned is what the project relation needs.
 */
function writeAlignment(sheet: Sheet, model: AlignmentModel, key: string): string {
  const { w, seed, axis, placement, origin } = sheet;
  const id = (what: string): string => text(guid(`${seed}|${key}|${what}`));
  // Works on copies, so the caller's model keeps its coordinates. Only x and y are shifted;
  // heights are written in full.
  const h = model.h.map((s) => ({ ...s, x: s.x - origin[0], y: s.y - origin[1] }));
  // Stations become distances from the start of the alignment: station 1180 with a start of 1150
  // is written as 30.
  const v = (model.v ?? []).map((s) => ({ ...s, sta: s.sta - model.start }));

  /// A layout with one line of design parameters per segment, closed by one without length.
  const nest = (cls: string, attributes: Record<string, string>, parameters: string[]): string => {
    const layout = w.ent(cls, { GlobalId: id(cls), ObjectPlacement: placement, ...attributes });
    // The index is part of each identifier. The class alone is enough for the layout, since an
    // alignment has at most one of each.
    const segments = parameters.map((DesignParameters, i) =>
      w.ent('IfcAlignmentSegment', { GlobalId: id(`${cls}|${i}`), ObjectPlacement: placement, DesignParameters }),
    );
    w.ent('IfcRelNests', { GlobalId: id(`${cls}|parts`), RelatingObject: layout, RelatedObjects: list(segments) });
    return layout;
  };

  const parts: string[] = [];
  // The closing segment states the end point and final direction, which the segments before it
  // give only by way of their shape.
  if (h.length) parts.push(nest('IfcAlignmentHorizontal', {}, [...h, endOf(h[h.length - 1])].map((s) => horizontalParameters(w, s))));
  if (v.length) parts.push(nest('IfcAlignmentVertical', {}, [...v, verticalEnd(v[v.length - 1])].map((s) => verticalParameters(w, s))));
  if (model.cant) {
    const { gauge, segments } = model.cant;
    const last = segments[segments.length - 1];
    // Starts where the last segment stops and holds the cant reached there, so both of its ends
    // state the same values.
    const end = { ...last, kind: 'CONSTANTCANT', start: last.start + last.length, length: 0, left0: last.left1, right0: last.right1 };
    // Cant dimensions come in millimetres: a gauge of 1500 is written as 1.5.
    parts.push(nest('IfcAlignmentCant', { RailHeadDistance: real(gauge / 1000) }, [...segments, end].map((s) => cantParameters(w, s))));
  }

  // Without horizontal segments the alignment is drawn through its own points, and even a vertical
  // layout then leaves the curve as it is.
  const curve = h.length
    ? curveOf(w, h, v)
    : w.ent('IfcPolyline', { Points: list(model.poly.map((p) => w.pt([p.x - origin[0], p.y - origin[1], p.z]))) });
  const shape = w.ent('IfcShapeRepresentation', {
    ContextOfItems: axis,
    RepresentationIdentifier: text('Axis'),
    RepresentationType: text(v.length || !h.length ? 'Curve3D' : 'Curve2D'),
    Items: list([curve]),
  });
  const alignment = w.ent('IfcAlignment', {
    GlobalId: id('alignment'),
    Name: text(model.name),
    ObjectPlacement: placement,
    Representation: w.ent('IfcProductDefinitionShape', { Representations: list([shape]) }),
  });

  const referent = (distance: number, type: string): string => {
    // The distance counts from the start of the curve, not in stations, so callers must take the
    // start station off first.
    const at = w.ent('IfcPointByDistanceExpression', { DistanceAlong: `IFCLENGTHMEASURE(${real(distance)})`, BasisCurve: curve });
    const RelativePlacement = w.ent('IfcAxis2PlacementLinear', { Location: at });
    const ObjectPlacement = w.ent('IfcLinearPlacement', { PlacementRelTo: placement, RelativePlacement });
    return w.ent('IfcReferent', { GlobalId: id(`${type}|${distance}`), ObjectPlacement, PredefinedType: type });
  };
  // A start station of zero needs no referent. Otherwise one at distance 0 carries the station, so
  // that stations can be recovered from distances.
  if (model.start) {
    const station = referent(0, '.STATION.');
    propertySet(sheet, station, 'Pset_Stationing', [['Station', `IFCLENGTHMEASURE(${real(model.start)})`]]);
    parts.push(station);
  }
  for (const event of model.superEvents) {
    const at = referent(event.sta - model.start, '.SUPERELEVATIONEVENT.');
    propertySet(sheet, at, 'Pset_Superelevation', [['Superelevation', `IFCRATIOMEASURE(${real(event.slope)})`]]);
    parts.push(at);
  }
  // Comes last because it lists the layouts and the referents together; an alignment with neither
  // gets no relation.
  if (parts.length) w.ent('IfcRelNests', { GlobalId: id('parts'), RelatingObject: alignment, RelatedObjects: list(parts) });
  if (model.design) {
    const { speed, unit, cls } = model.design;
    // The unit goes in only together with a speed. A speed of 0 still counts as stated, whereas an
    // empty class is left out.
    const values: [string, string][] = speed === undefined ? [] : [['DesignSpeedValue', `IFCREAL(${real(speed)})`], ['DesignSpeedUnit', `IFCLABEL(${text(unit)})`]];
    if (cls) values.push(['DesignClass', `IFCLABEL(${text(cls)})`]);
    if (values.length) propertySet(sheet, alignment, 'Orvane_Alignment', values);
  }
  return alignment;
}

/**
 * Adds up the heading along the segment to find its end. A line from (0, 0) with direction 0 and
 * length 100 ends at (100, 0), still heading 0.
 */
function endOf(s: HorizontalSegment): HorizontalSegment {
  const [dx, dy] = integrated((d) => headingAt(s, d))(s.len);
  return { ...s, kind: 'LINE', x: s.x + dx, y: s.y + dy, dir: headingAt(s, s.len), r0: 0, r1: 0, len: 0, sta: s.sta + s.len };
}

function verticalEnd(s: VerticalSegment): VerticalSegment {
  // A parabola rises by its mean gradient times its length: from 50 m, gradients 0.02 to -0.01
  // over 200 m give 50 + 0.005 × 200 = 51.
  const z0 = s.z0 + ((s.kind === 'CONSTANTGRADIENT' ? s.g0 : (s.g0 + s.g1) / 2) * s.len);
  return { kind: 'CONSTANTGRADIENT', sta: s.sta + s.len, len: 0, z0, g0: s.g1, g1: s.g1 };
}

const horizontalParameters = (w: Writer, s: HorizontalSegment): string =>
  w.ent('IfcAlignmentHorizontalSegment', {
    StartPoint: w.pt([s.x, s.y]),
    StartDirection: real(s.dir),
    StartRadiusOfCurvature: real(s.r0),
    EndRadiusOfCurvature: real(s.r1),
    SegmentLength: real(s.len),
    PredefinedType: `.${s.kind}.`,
  });

/**
 * The length here is measured in plan, while the matching curve segment states the length along
 * the slope or bend.
 */
const verticalParameters = (w: Writer, s: VerticalSegment): string =>
  w.ent('IfcAlignmentVerticalSegment', {
    StartDistAlong: real(s.sta),
    HorizontalLength: real(s.len),
    StartHeight: real(s.z0),
    StartGradient: real(s.g0),
    EndGradient: real(s.g1),
    PredefinedType: `.${s.kind}.`,
  });

const cantParameters = (w: Writer, s: CantSegment): string =>
  w.ent('IfcAlignmentCantSegment', {
    StartDistAlong: real(s.start),
    HorizontalLength: real(s.length),
    StartCantLeft: real(s.left0 / 1000),
    EndCantLeft: real(s.left1 / 1000),
    StartCantRight: real(s.right0 / 1000),
    EndCantRight: real(s.right1 / 1000),
    PredefinedType: `.${s.kind}.`,
  });

/// A stretch of a parent curve, laid at a point and direction.
interface Stretch {
  at: [number, number];
  /**
   * Need not have length 1: vertical stretches give a run of 1 and the gradient.
   */
  direction: [number, number];
  parent: string;
  /**
   * Where on the parent curve the stretch begins. The placement lays that point at the position
   * above, so the parent itself can sit at the origin.
   */
  start: number;
  /**
   * Negative when a circle is followed clockwise.
   */
  length: number;
}

function segment(w: Writer, s: Stretch, last = false): string {
  return w.ent('IfcCurveSegment', {
    Transition: last ? '.DISCONTINUOUS.' : '.CONTINUOUS.',
    Placement: w.ent('IfcAxis2Placement2D', { Location: w.pt(s.at), RefDirection: w.dir(s.direction) }),
    SegmentStart: `IFCLENGTHMEASURE(${real(s.start)})`,
    SegmentLength: `IFCLENGTHMEASURE(${real(s.length)})`,
    ParentCurve: s.parent,
  });
}

const origin2D = (w: Writer): string => w.one('IfcAxis2Placement2D', { Location: w.pt([0, 0]) });

/**
 * The vector has magnitude 1, so a parameter on the line equals a distance in metres.
 */
const lineAhead = (w: Writer): string =>
  w.one('IfcLine', { Pnt: w.pt([0, 0]), Dir: w.one('IfcVector', { Orientation: w.dir([1, 0]), Magnitude: real(1) }) });

/**
 * The radius loses its sign here; the side of the bend lives on in the sign of the stretch's
 * length.
 */
const circleOf = (w: Writer, r: number): string => w.one('IfcCircle', { Position: origin2D(w), Radius: real(Math.abs(r)) });

/// The alignment's curve: the horizontal one, lifted by the heights where there are any.
function curveOf(w: Writer, h: HorizontalSegment[], v: VerticalSegment[]): string {
  const end = endOf(h[h.length - 1]);
  // One segment may give two stretches, so the curve can have more segments than the layout.
  const flat = [
    ...h.flatMap((s) => horizontalStretches(w, s)).map((s) => segment(w, s)),
    segment(w, { at: [end.x, end.y], direction: [Math.cos(end.dir), Math.sin(end.dir)], parent: lineAhead(w), start: 0, length: 0 }, true),
  ];
  const base = w.ent('IfcCompositeCurve', { Segments: list(flat), SelfIntersect: '.F.' });
  if (!v.length) return base;
  const top = verticalEnd(v[v.length - 1]);
  // In these segments the first coordinate is the distance along the base curve and the second the
  // height.
  const raised = [
    ...v.map((s) => segment(w, verticalStretch(w, s))),
    segment(w, { at: [top.sta, top.z0], direction: [1, top.g0], parent: lineAhead(w), start: 0, length: 0 }, true),
  ];
  return w.ent('IfcGradientCurve', { Segments: list(raised), SelfIntersect: '.F.', BaseCurve: base });
}

function horizontalStretches(w: Writer, s: HorizontalSegment): Stretch[] {
  const { kind, len, x, y, dir } = s;
  const [k0, k1] = [curvature(s.r0), curvature(s.r1)];
  // At distance 0 the stored point and direction are used as they are, without integrating.
  const at = (d: number): Pick<Stretch, 'at' | 'direction'> => {
    const [dx, dy] = d ? integrated((p) => headingAt(s, p))(d) : [0, 0];
    const angle = d ? headingAt(s, d) : dir;
    return { at: [x + dx, y + dy], direction: [Math.cos(angle), Math.sin(angle)] };
  };
  // Two zero curvatures make a line whatever the kind. Together with the next check, which catches
  // equal curvatures, this keeps the change of curvature below from being zero, as it is divided
  // by or inverted later.
  if (kind === 'LINE' || (k0 === 0 && k1 === 0)) return [{ ...at(0), parent: lineAhead(w), start: 0, length: len }];
  // A bend of negative curvature turns clockwise: radius -300 and length 50 give a circle of
  // radius 300 and a stretch of -50.
  if (kind === 'CIRCULARARC' || k0 === k1) return [{ ...at(0), parent: circleOf(w, s.r0), start: 0, length: Math.sign(k0) * len }];
  const dk = k1 - k0;
  const Position = origin2D(w);
  const whole = (cls: string, terms: Record<string, string | undefined>): Stretch[] => [
    { ...at(0), parent: w.ent(cls, { Position, ...terms }), start: 0, length: len },
  ];
  // the term whose share of the curvature is c · sⁱ; one of no share is left out
  const term = (c: number, i: number): string | undefined => (c ? real(Math.sign(c) * Math.abs(c) ** (-1 / (i + 1))) : undefined);
  // Terms are written as lengths. For a Bloss curve from straight to radius 300 over 100 m, the
  // quadratic share is 3 / 300 / 100² = 1e-6, whose inverse cube root is 100; the cubic term comes
  // to about -110.67.
  switch (kind) {
    // With t = s / len the curvature is k0 + dk · (3t² - 2t³), which starts and ends without a
    // jump in its rate of change.
    case 'BLOSSCURVE':
      return whole('IfcThirdOrderPolynomialSpiral', {
        CubicTerm: term((-2 * dk) / len ** 3, 3),
        QuadraticTerm: term((3 * dk) / len ** 2, 2),
        ConstantTerm: term(k0, 0),
      });
    // The curvature grows by 35t⁴ - 84t⁵ + 70t⁶ - 20t⁷, whose coefficients add up to 1 and so end
    // at k1.
    case 'VIENNESEBEND':
      return whole('IfcSeventhOrderPolynomialSpiral', {
        SepticTerm: term((-20 * dk) / len ** 7, 7),
        SexticTerm: term((70 * dk) / len ** 6, 6),
        QuinticTerm: term((-84 * dk) / len ** 5, 5),
        QuarticTerm: term((35 * dk) / len ** 4, 4),
        ConstantTerm: term(k0, 0),
      });
    // Half a cosine wave about the mean curvature: the start is k0 + dk/2 - dk/2 = k0, and at the
    // end the cosine changes sign and gives k1.
    case 'COSINECURVE':
      return whole('IfcCosineSpiral', { CosineTerm: term(-dk / 2, 0), ConstantTerm: term(k0 + dk / 2, 0) });
    // A straight ramp from k0 to k1 less one full sine wave, which is zero at both ends.
    case 'SINECURVE':
      return whole('IfcSineSpiral', { SineTerm: term(-dk / (2 * Math.PI), 0), LinearTerm: term(dk / len, 1), ConstantTerm: term(k0, 0) });
    case 'HELMERTCURVE': {
      // two parabolas of curvature that meet in the middle
      const half = (c0: number, c1: number, c2: number): string =>
        w.ent('IfcSecondOrderPolynomialSpiral', { Position, QuadraticTerm: term(c2, 2), LinearTerm: term(c1, 1), ConstantTerm: term(c0, 0) });
      // Both halves reach k0 + dk/2 in the middle. The second polynomial counts from the start of
      // the whole transition, so its stretch begins at len / 2 instead of 0.
      return [
        { ...at(0), parent: half(k0, 0, (2 * dk) / len ** 2), start: 0, length: len / 2 },
        { ...at(len / 2), parent: half(k0 - dk, (4 * dk) / len, (-2 * dk) / len ** 2), start: len / 2, length: len / 2 },
      ];
    }
    // Any kind not named above is written as a clothoid.
    default: {
      // the curvature of a clothoid of constant A is s / A²
      const a2 = len / Math.abs(dk);
      const parent = w.one('IfcClothoid', { Position, ClothoidConstant: real(Math.sign(dk) * Math.sqrt(a2)) });
      // Begins where the clothoid already has curvature k0. From radius 600 to 300 over 100 m, A²
      // is 60000 and the start 100, so the stretch runs from 1/600 to 1/300. Easing from 300 to
      // straight starts at -100 and ends at 0.
      return [{ ...at(0), parent, start: k0 * a2 * Math.sign(dk), length: len }];
    }
  }
}

function verticalStretch(w: Writer, s: VerticalSegment): Stretch {
  const { len, g0, g1 } = s;
  const at = { at: [s.sta, s.z0] as [number, number], direction: [1, g0] as [number, number], start: 0 };
  // The length is taken along the slope: 100 m at 0.05 is about 100.125. Equal gradients must
  // leave here, as the divisors below would be zero.
  if (s.kind === 'CONSTANTGRADIENT' || g0 === g1) return { ...at, parent: lineAhead(w), length: len * Math.hypot(1, g0) };
  if (s.kind === 'CIRCULARARC') {
    const [a0, a1] = [Math.atan(g0), Math.atan(g1)];
    // The radius is negative over a crest. Gradients 0.02 to -0.02 over 200 m give about -5001,
    // and the stretch then gets a negative length to run clockwise.
    const r = len / (Math.sin(a1) - Math.sin(a0));
    return { ...at, parent: circleOf(w, r), length: r * (a1 - a0) * Math.sign(r) };
  }
  // z = g0 · x + (g1 - g0) / 2L · x²
  const bend = (g1 - g0) / (2 * len);
  // x equals the parameter, and the height starts at 0 because the segment's placement supplies
  // the starting height.
  const parent = w.ent('IfcPolynomialCurve', { Position: origin2D(w), CoefficientsX: list([real(0), real(1)]), CoefficientsY: list([real(0), real(g0), real(bend)]) });
  // its length is that of √(1 + g²) over gradients that change evenly
  const run = (g: number): number => (g * Math.hypot(1, g) + Math.asinh(g)) / 2;
  // Divides by the change of gradient per metre. Over a crest both the difference and the divisor
  // are negative, so the length stays positive.
  return { ...at, parent, length: (run(g1) - run(g0)) / (2 * bend) };
}
