/// Exchange with mechanical design as IDX documents: a baseline of the whole board, answers to proposals, and reading
/// what comes back. A document is a flat list of points, curves, shapes and items that refer to each other by id.

import { boxCorners, same, turn, type Box, type Point } from '../geometry/plane';
import type { Board, Part } from '../board/board';
import { partHeight } from '../board/height';
import { boardLoops } from '../body/mesh';
import { decimals, MAKER } from '../fabrication/numbers';
import { msg } from '../messages';
import { problem, type Problem } from '../problem';
import { ensureHoleIds, type Proposal } from './collaboration';
import { element, escapeXml, readXml, type XmlElement } from './xml';

/**
 * The keys are the prefixes that element names and type values are written with here. documentOf
 * declares those that a document uses, so a new prefix has to be added to this table as well, or
 * the XML would carry an undeclared one.
 */
const NAMESPACES: Record<string, string> = {
  foundation: 'http://www.prostep.org/EDMD/Foundation',
  pdm: 'http://www.prostep.org/EDMD/PDM',
  d2: 'http://www.prostep.org/EDMD/2D',
  property: 'http://www.prostep.org/EDMD/Property',
  computational: 'http://www.prostep.org/EDMD/Computational',
  xsi: 'http://www.w3.org/2001/XMLSchema-instance',
};
const FREE_ABOVE = 100; // mm, more than parts are high
/**
 * Stands in when neither the caller nor the proposal gives a date, so that the text does not
 * depend on the clock.
 */
const NO_TIME = '1970-01-01T00:00:00Z';

export function writeIdxBaseline(board: Board, { date, by = 'electrical' }: { date?: string; by?: string } = {}): string {
  // Has to run before the holes are read below, since their ids become the ids of items.
  ensureHoleIds(board);
  const body = new IdxBody();
  const { outer, cutouts } = boardLoops(board);
  const [low, high] = [0, board.thickness];
  // The outline makes a solid from 0 to the board's thickness, and each cutout an inverted solid
  // between the same heights. On a board of 1.6 mm both run from 0 to 1.6, so a cutout goes right
  // through.
  const slab = [body.shape(body.polyline(outer), low, high), ...cutouts.map((loop) => body.shape(body.polyline(loop), low, high, true))];
  body.item('BOARD', 'BOARD_OUTLINE', board.name || 'board', slab);
  for (const { id = '', x, y, drill, plated } of board.holes) {
    body.item(`HOLE_${safeId(id)}`, plated ? 'HOLE_PLATED_MILLED' : 'HOLE_NONPLATED_NONMILLED', id, [body.shape(body.circle([x, y], drill), low, high, true)]);
  }
  const kinds = { place: 'KEEPOUT_AREA_COMPONENT', route: 'KEEPOUT_AREA_ROUTE', via: 'KEEPOUT_AREA_VIA' };
  // A place keepout of height 3 becomes a solid from 3 to 103, which leaves room for parts up to 3
  // mm high. Route and via keepouts fill the board from 0 to its thickness.
  for (const { id, kind, side, height, poly } of board.keepouts) {
    // the solid is what must stay free: above the parts that are low enough, or the board itself
    const [from, to] = kind === 'place' ? [height, height + FREE_ABOVE] : [0, board.thickness];
    body.item(`KEEPOUT_${safeId(id)}`, kinds[kind], id, [body.shape(body.polyline(poly), from, to)], { SIDE: side.toUpperCase() });
  }
  for (const part of board.parts) putPart(body, part);
  // The lines are handed over last, once the calls above have filled them. The actor is escaped
  // here because element takes its content as finished markup.
  return documentOf(`Baseline of ${board.name || 'board'}`, date, body.lines, 'SendInformation', {}, element('computational:Actor', {}, escapeXml(by)));
}

/// The answer to a proposal.
export function writeIdxResponse(proposal: Proposal, { date }: { date?: string } = {}): string {
  // The body of an answer stays empty. The proposal's id goes out as an attribute of the process
  // instruction, which is how the other side can tell what is answered, and a status other than
  // 'accepted' is sent as false.
  const { id, decidedAt, decidedBy, status, comment } = proposal;
  const answer = [
    element('computational:Actor', {}, escapeXml(decidedBy)),
    element('computational:Accept', {}, String(status === 'accepted')),
    element('computational:Comment', {}, escapeXml(comment)),
  ];
  return documentOf(`Response to ${id}`, date || decidedAt, [], 'SendChanges', { id }, answer.join(''));
}

/**
 * Items and content must be finished XML, while the description is escaped here. The attributes
 * belong to the process instruction, not to the root.
 */
function documentOf(description: string, date: string | undefined, items: readonly string[], instruction: string, attributes: Record<string, string>, content: string): string {
  const field = (name: string, value: string) => element(`foundation:${name}`, {}, escapeXml(value));
  const header = [field('Description', description), field('CreatorCompany', ''), field('CreatorSystem', `${MAKER.vendor} ${MAKER.application}`), field('GlobalUnitLength', 'UNIT_MM'), field('CreationDateTime', date || NO_TIME)];
  const parts = [
    element('foundation:Header', { 'xsi:type': 'foundation:EDMDHeader' }, header.join('')),
    `<foundation:Body xsi:type="foundation:EDMDDataSetBody">\n${items.map((item) => `${item}\n`).join('')}</foundation:Body>`,
    element('foundation:ProcessInstruction', { ...attributes, 'xsi:type': `computational:EDMDProcessInstruction${instruction}` }, content),
  ].join('\n');
  // A prefix counts as used when it follows an opening bracket, a quote or white space, as in
  // `<pdm:Shape` or `"pdm:EDMDItem"`. The same letters inside a longer word do not count. If plain
  // text happens to match, the only effect is one more declaration.
  const used = Object.entries(NAMESPACES).filter(([prefix]) => new RegExp(`[<"\\s]${prefix}:`).test(parts));
  const spaces = used.map(([prefix, address]) => ` xmlns:${prefix}="${address}"`).join('');
  return `<?xml version="1.0" encoding="UTF-8"?>\n<foundation:EDMDDataSet${spaces}>\n${parts}\n</foundation:EDMDDataSet>\n`;
}

/// Letters, digits and underscores; other signs by their code, so that two names never become one.
const safeId = (name: string): string => name.replace(/[^A-Za-z0-9]/g, (sign) => `_${sign.charCodeAt(0).toString(16)}`);

/**
 * Lengths in millimetres, matrix entries and angles share this precision.
 */
const number = (value: number): string => decimals(value, 6);

/// What stands in a document's body, one element a line.
class IdxBody {
  readonly lines: string[] = [];
  /**
   * One count serves points, curves, sets and shapes alike, because references go by id alone.
   * Items bring their own ids, such as BOARD or COMP_ and a name, which cannot equal an E followed
   * by digits.
   */
  private count = 0;

  /**
   * Returns the new id so that the caller can refer to the element. Arguments are worked out
   * before the call, so what an element refers to stands above it: a square board gives points E1
   * to E4, polyline E5, curve set E6 and shape E7.
   */
  private add(kind: string, type: string, content: string): string {
    const id = `E${++this.count}`;
    this.lines.push(element(`foundation:${kind}`, { id, 'xsi:type': type }, content));
    return id;
  }

  /**
   * The number sits in a value element of its own, and lengthOf in readIdx looks there first. It
   * is in millimetres, as the header's UNIT_MM says.
   */
  private length = (name: string, value: number): string => element(name, { 'xsi:type': 'property:EDMDLengthProperty' }, element('property:Value', {}, number(value)));

  point([x, y]: Point): string {
    return this.add('CartesianPoint', 'd2:EDMDCartesianPoint', this.length('d2:X', x) + this.length('d2:Y', y));
  }

  polyline(loop: readonly Point[]): string {
    const ids = loop.map((p) => this.point(p));
    // The loop is closed by naming the first point's id again, not by writing a second point: a
    // triangle refers to E1, E2, E3, E1. The loop needs at least one point.
    return this.add('PolyLine', 'd2:EDMDPolyLine', [...ids, ids[0]].map((id) => element('d2:Point', {}, id)).join(''));
  }

  circle(centre: Point, diameter: number): string {
    return this.add('CircleCenter', 'd2:EDMDCircleCenter', element('d2:CenterPoint', {}, this.point(centre)) + this.length('d2:Diameter', diameter));
  }

  /// A curve drawn up between two heights; an inverted one is taken away.
  shape(curve: string, low: number, high: number, inverted = false): string {
    // Two elements are written: the curve set holds the heights and the curve, and the shape
    // element around it says whether the solid is added or removed. The id returned is the shape
    // element's, which is what an item lists.
    const set = this.add('CurveSet2d', 'd2:EDMDCurveSet2d', [
      element('pdm:ShapeDescriptionType', {}, 'GeometricModel'), this.length('d2:LowerBound', low), this.length('d2:UpperBound', high), element('d2:DetailedGeometricModelElement', {}, curve),
    ].join(''));
    return this.add('ShapeElement', 'pdm:EDMDShapeElement', [element('pdm:ShapeElementType', {}, 'FeatureShapeElement'), element('pdm:DefiningShape', {}, set), element('pdm:Inverted', {}, String(inverted))].join(''));
  }

  /**
   * Writes the item that ties shapes together by their ids, so the shapes must have been added
   * already. Values of properties are escaped but their keys are not, so keys should be fixed
   * words. An empty placement adds nothing.
   */
  item(id: string, geometryType: string, name: string, shapes: readonly string[], properties: Readonly<Record<string, string>> = {}, placement = ''): void {
    const own = Object.entries(properties).map(([key, value]) =>
      element('foundation:UserProperty', { 'xsi:type': 'property:EDMDUserSimpleProperty' }, element('property:Key', {}, key) + element('property:Value', {}, escapeXml(value))),
    );
    const content = [element('foundation:Name', {}, escapeXml(name)), ...own, element('pdm:ItemType', {}, 'single'), ...shapes.map((shape) => element('pdm:Shape', {}, shape)), placement];
    this.lines.push(element('foundation:Item', { id, 'xsi:type': 'pdm:EDMDItem', geometryType }, content.join('')));
  }
}

/// A part as a box of its height, where it stands or where a proposal wants it.
function putPart(body: IdxBody, part: Part, pose: Pick<Part, 'x' | 'y' | 'rot' | 'side'> = part): void {
  const { h, placeholder } = partHeight(part);
  // The outline below stays in the part's own coordinates; turning and moving it is left to the
  // transformation, so a new pose changes the matrix and not the shape.
  const [c, s] = turn(pose.rot);
  // The order of names and numbers must agree. A part turned by 90 degrees gives XX 0, XY 1, YX
  // -1, YY 0, and readIdx gets the angle back from XX and XY.
  const place = (['XX', 'XY', 'YX', 'YY', 'TX', 'TY'] as const).map((name, i) => element(`d2:${name}`, {}, number([c, s, -s, c, pose.x, pose.y][i])));
  const properties = {
    SIDE: (pose.side || part.side).toUpperCase(), PARTNUMBER: part.part, PACKAGE: part.footprint, ROTATION: number(pose.rot), ...(placeholder && { HEIGHT_IS_PLACEHOLDER: 'true' }),
  };
  // The box runs from 0 to the part's height on either side of the board; which side is meant is
  // told by the SIDE property.
  const shape = body.shape(body.polyline(boxCorners(part.courtyard as Box)), 0, h);
  body.item(`COMP_${safeId(part.ref)}`, 'COMPONENT', part.ref, [shape], properties, element('pdm:Transformation', { 'xsi:type': 'd2:EDMDTransformation2d' }, place.join('')));
}

// Reading

export interface IdxShape {
  /**
   * Left out, not NaN, when the document gives no readable bound.
   */
  lo?: number; // mm
  hi?: number;
  inverted: boolean;
  /**
   * Closed without repeating the first point at the end.
   */
  poly?: Point[];
  circle?: { c: Point; d: number };
}

export interface IdxItem {
  id: string;
  name: string;
  type: string; // of its geometry
  /**
   * When a key occurs twice, the later value stands.
   */
  properties: Record<string, string>;
  /**
   * In millimetres and degrees, the angle from 0 up to but not including 360; null for an item
   * without a readable placement.
   */
  at: { x: number; y: number; rot: number } | null;
  shapes: IdxShape[];
}

export interface IdxReading {
  description: string;
  items: IdxItem[];
  /**
   * `accept` is null when the document holds no answer, which differs from a refusal. `type` is
   * what follows EDMDProcessInstruction, such as SendChanges.
   */
  instruction: { type: string; id: string; actor: string; accept: boolean | null; comment: string };
  problems: Problem[];
}

/**
 * Millimetres in one of each unit. A unit that is missing or not listed is read as millimetres.
 */
const UNITS: Record<string, number> = { UNIT_MM: 1, UNIT_CM: 10, UNIT_M: 1000, UNIT_MICRON: 1e-3, UNIT_INCH: 25.4, UNIT_MIL: 0.0254, UNIT_THOU: 0.0254 };

/// Null when the text is no IDX document.
export function readIdx(input: string): IdxReading | null {
  const root = readXml(input);
  // Names are compared without prefixes although the writer puts them in, so the reading rests on
  // readXml giving bare names, for attributes such as xsi:type too.
  if (root?.name !== 'EDMDDataSet') return null;
  const problems: Problem[] = [];
  const child = (of: XmlElement | undefined, name: string) => of?.children.find((each) => each.name === name);
  const textOf = (of: XmlElement | undefined, name: string) => child(of, name)?.text.trim() ?? '';
  const [header, body, process] = ['Header', 'Body', 'ProcessInstruction'].map((name) => child(root, name));
  const scale = UNITS[textOf(header, 'GlobalUnitLength')] ?? 1;
  // Built before anything is followed, so a reference may point forwards or backwards in the body.
  // If an id occurs twice, the later element is found.
  const byId = new Map((body?.children ?? []).map((each) => [each.attributes.id, each]));
  const follow = (of: XmlElement | undefined, name: string) => byId.get(textOf(of, name));
  /// A length, which may stand in a value element of its own.
  const lengthOf = (of: XmlElement | undefined, name: string): number => {
    // A length of 1 in UNIT_INCH comes out as 25.4. The text "0" is not empty and so stays a
    // proper zero, while a missing or empty length gives NaN for the callers to test.
    const held = child(of, name);
    const value = held && (textOf(held, 'Value') || held.text.trim());
    return value ? Number(value) * scale : NaN;
  };
  const pointOf = (id: string): Point | null => {
    const found = byId.get(id);
    const p: Point = [lengthOf(found, 'X'), lengthOf(found, 'Y')];
    return p.every(Number.isFinite) ? p : null;
  };

  const shapeOf = (shape: XmlElement | undefined): IdxShape | null => {
    // Goes from the shape element to its curve set and on to the curve, each step by id. A broken
    // link gives null, and the item is then read without that shape.
    const set = follow(shape, 'DefiningShape');
    const curve = follow(set, 'DetailedGeometricModelElement');
    if (!set || !curve) return null;
    const [lo, hi] = [lengthOf(set, 'LowerBound'), lengthOf(set, 'UpperBound')];
    // The test is for finite numbers and not for truth, since a lower bound of 0 is common and
    // must be kept.
    const common = { ...(Number.isFinite(lo) && { lo }), ...(Number.isFinite(hi) && { hi }), inverted: textOf(shape, 'Inverted') === 'true' };
    if (curve.name === 'PolyLine') {
      const poly = curve.children.filter(({ name }) => name === 'Point').map(({ text }) => pointOf(text.trim()));
      // One unreadable point drops the whole polygon, because leaving out a corner would quietly
      // change its form.
      if (!poly.length || poly.includes(null)) return null;
      const points = poly as Point[];
      // Takes away the closing point that polyline writes. Points are compared by place, so a
      // document that closes its loop with a second point of its own is handled too; a lone point
      // stays.
      if (points.length > 1 && same(points[0], points[points.length - 1], 1e-9)) points.pop();
      return { ...common, poly: points };
    }
    if (curve.name === 'CircleCenter') {
      const [c, d] = [pointOf(textOf(curve, 'CenterPoint')), lengthOf(curve, 'Diameter')];
      return c && d > 0 ? { ...common, circle: { c, d } } : null;
    }
    problems.push(problem('idx.read.curve', msg('vadizavir.m.idx.a_curve_of_kind_is', { name: curve.name }), { severity: 'warning' }));
    return null;
  };

  const items = (body?.children ?? []).filter(({ name }) => name === 'Item').map((item): IdxItem => {
    const place = child(item, 'Transformation');
    // Number('') is 0, so an item without a transformation would seem to stand at the origin; that
    // is why `place` itself is tested below. The offsets are scaled but the matrix entries, being
    // ratios, are not. atan2 may give -90, which becomes 270 after 360 is added and the remainder
    // taken.
    const [c, s, x, y] = ['XX', 'XY', 'TX', 'TY'].map((name) => Number(textOf(place, name)));
    return {
      id: item.attributes.id ?? '', name: textOf(item, 'Name'), type: item.attributes.geometryType ?? '',
      properties: Object.fromEntries(item.children.filter(({ name }) => name === 'UserProperty').map((each) => [textOf(each, 'Key'), textOf(each, 'Value')])),
      at: place && [c, s, x, y].every(Number.isFinite) ? { x: x * scale, y: y * scale, rot: (Math.round((Math.atan2(s, c) * 180) / Math.PI * 1e6) / 1e6 + 360) % 360 } : null,
      shapes: item.children.filter(({ name }) => name === 'Shape').map(({ text }) => shapeOf(byId.get(text.trim()))).filter((shape) => shape !== null),
    };
  });
  const accept = textOf(process, 'Accept');
  return {
    description: textOf(header, 'Description'), items, problems,
    instruction: {
      type: (process?.attributes.type ?? '').replace(/^.*EDMDProcessInstruction/, ''), id: process?.attributes.id ?? '', actor: textOf(process, 'Actor'),
      accept: accept ? accept === 'true' : null, comment: textOf(process, 'Comment'),
    },
  };
}
