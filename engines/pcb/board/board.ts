/// One printed board: its outline, copper layers, rules and everything placed on it. Millimetres, degrees
/// counter-clockwise, y upwards, seen from the top side. Other units read and change the lists directly.

import { boxCorners, boxOf, turn, turned, type Box, type Point } from '../geometry/plane';
import { msg } from '../messages';
import { disc, type Primitive } from './copper';

export const FORMAT = 'wj-board';
export const BOARD_VERSION = 1;

export type Side = 'top' | 'bottom';
export type PadShape = 'circle' | 'rect' | 'roundrect' | 'oval';

export interface Pad {
  num: string;
  shape: PadShape;
  x: number; // of its centre, from the part's origin
  y: number;
  w: number; // the diameter of a circle
  h: number;
  rot?: number;
  drill?: number; // diameter; none or 0 for a surface pad
  plated?: boolean; // false for a bare hole
}

export interface Footprint {
  name: string;
  pads: Pad[];
  courtyard: Box; // the room that the part needs on the board
  silk?: Point[][]; // legend lines
  height?: number; // of a usual body
}

export interface Part {
  ref: string;
  footprint: string;
  value: string;
  part: string;
  x: number;
  y: number;
  rot: number;
  side: Side;
  locked: boolean;
  height: number; // of the body above the board; 0 when not known
  pads: Pad[];
  courtyard: Box;
  silk: Point[][];
  padNets: Record<string, string>;
  kind?: string;
  label?: string; // what the legend says in place of the reference, on the copies of a panel
}

export interface Track {
  net: string;
  layer: string;
  width: number;
  pts: Point[];
  hand?: true; // drawn by hand: stays when the rest is routed again
}

export interface Via {
  net: string;
  x: number;
  y: number;
  drill: number;
  dia: number;
  hand?: true;
}

export interface Zone {
  net: string;
  layer: string;
  poly: Point[];
  clearance: number;
}

export interface Hole {
  x: number;
  y: number;
  drill: number;
  plated?: boolean;
  id?: string;
}

export const KEEPOUT_KINDS = ['place', 'route', 'via'] as const;
export const KEEPOUT_SIDES = ['top', 'bottom', 'both'] as const;

export interface Keepout {
  id: string;
  kind: (typeof KEEPOUT_KINDS)[number]; // no part taller than `height`; no copper; no vias
  side: (typeof KEEPOUT_SIDES)[number];
  height: number;
  poly: Point[];
}

/// What the board's copper must keep to, in millimetres. A board may carry further rules of its own.
export const EXAMPLE_RULES = {
  trackWidth: 0.2, // of a new track
  clearance: 0.2, // copper to copper
  viaDrill: 0.3, // of a new via
  viaDia: 0.6,
  minTrack: 0.15,
  minAnnular: 0.13, // copper around a drilled hole
  edgeClearance: 0.3, // copper to the board's edge
  holeToHole: 0.25,
  holeToCopper: 0.2,
  maskMargin: 0.05, // mask opening beyond the pad
};
export type Rules = typeof EXAMPLE_RULES & Record<string, number>;

export interface WorldPad {
  x: number;
  y: number;
  w: number;
  h: number;
  rot: number;
  shape: PadShape;
  drill: number;
  plated: boolean;
  net: string;
  layers: string[];
  prim: Primitive;
}

interface Copper {
  id: string;
  net: string;
  layers: string[];
  prim: Primitive;
}
export type CopperObject = Copper &
  (
    | { kind: 'pad'; pad: WorldPad; ref: string; num: string }
    | { kind: 'track'; track: number; width: number }
    | { kind: 'via'; via: number; drill: number }
    | { kind: 'zone'; zone: number; clearance: number }
  );

export interface Drill {
  x: number;
  y: number;
  drill: number;
  plated: boolean;
  kind: 'pad' | 'via' | 'hole';
  id: string;
}

export interface BoardOptions {
  name?: string;
  outline?: readonly (readonly [number | string, number | string])[];
  copper?: number;
  rules?: Partial<Rules>;
  thickness?: number;
}

export type PartOptions = Partial<Pick<Part, 'x' | 'y' | 'rot' | 'side' | 'value' | 'padNets' | 'locked' | 'part' | 'height' | 'kind'>>;

export class Board {
  name: string;
  outline: Point[];
  readonly copper: number;
  readonly layers: string[];
  thickness: number;
  rules: Rules;
  parts: Part[] = [];
  tracks: Track[] = [];
  vias: Via[] = [];
  zones: Zone[] = [];
  nets = new Set<string>();
  holes: Hole[] = [];
  keepouts: Keepout[] = [];
  cutouts: Point[][] = [];

  constructor({ name = 'board', outline = boxCorners([0, 0, 50, 40]), copper = 2, rules = {}, thickness = 1.6 }: BoardOptions = {}) {
    this.name = name;
    this.outline = outline.map(([x, y]) => [Number(x), Number(y)]);
    this.copper = copper;
    this.layers = copperLayers(copper);
    this.thickness = thickness;
    this.rules = { ...EXAMPLE_RULES, ...rules } as Rules;
  }

  addPart(ref: string, footprint: Footprint, options: PartOptions = {}): Part {
    if (this.part(ref)) throw new Error(msg('vadizavir.m.board.duplicate_reference', { ref }));
    const { x = 0, y = 0, rot = 0, side = 'top', value = '', padNets = {}, locked = false, part = '', height = 0, kind = '' } = options;
    const made: Part = {
      ref, footprint: footprint.name, value, part, x, y, rot, side, locked,
      height: height > 0 ? height : 0,
      pads: footprint.pads.map((pad) => ({ ...pad })),
      courtyard: [...footprint.courtyard],
      silk: (footprint.silk ?? []).map((line) => line.map(([px, py]) => [px, py])),
      padNets: { ...padNets },
      ...(kind && { kind: kind.slice(0, 32) }),
    };
    for (const net of Object.values(padNets)) if (net) this.nets.add(net);
    this.parts.push(made);
    return made;
  }

  addKeepout(kind: string, poly: readonly Point[], { side = 'both', height = 0, id = '' }: { side?: string; height?: number; id?: string } = {}): Keepout {
    const made: Keepout = {
      id: id || `K${this.keepouts.length + 1}`,
      kind: KEEPOUT_KINDS.find((known) => known === kind) ?? 'place',
      side: KEEPOUT_SIDES.find((known) => known === side) ?? 'both',
      height: height > 0 ? height : 0,
      poly: poly.map(([x, y]) => [Number(x), Number(y)]),
    };
    this.keepouts.push(made);
    return made;
  }

  addTrack(net: string, layer: string, width: number, pts: readonly Point[]): Track {
    const made: Track = { net, layer, width, pts: pts.map(([x, y]) => [x, y]) };
    this.tracks.push(made);
    return made;
  }

  addVia(net: string, x: number, y: number, drill: number, dia: number): Via {
    const made: Via = { net, x, y, drill, dia };
    this.vias.push(made);
    return made;
  }

  addHole(x: number, y: number, drill: number, plated = false, id = ''): Hole {
    const made: Hole = { x, y, drill, ...(plated && { plated }), ...(id && { id }) };
    this.holes.push(made);
    return made;
  }

  part(ref: string): Part | undefined {
    return this.parts.find((part) => part.ref === ref);
  }

  padWorld(part: Part, pad: Pad): WorldPad {
    const [x, y] = partToBoard(part, [pad.x, pad.y]);
    const own = pad.rot ?? 0;
    const rot = (((part.side === 'bottom' ? part.rot - own : part.rot + own) % 360) + 360) % 360;
    const drill = pad.drill ?? 0;
    const shape = { x, y, w: pad.w, h: pad.h, rot, shape: pad.shape };
    return {
      ...shape, drill,
      plated: drill > 0 && pad.plated !== false,
      net: part.padNets[pad.num] ?? '',
      layers: drill > 0 ? [...this.layers] : [part.side === 'bottom' ? this.layers[this.layers.length - 1] : this.layers[0]],
      prim: padPrimitive(shape),
    };
  }

  courtyardWorld(part: Part): Point[] {
    return boxCorners(part.courtyard).map((corner) => partToBoard(part, corner));
  }

  extent(): Box {
    return boxOf(this.outline);
  }

  /// Every copper object: pads, track segments, vias, then zones by their outline.
  items(): CopperObject[] {
    const list: CopperObject[] = [];
    for (const part of this.parts) {
      for (const { num, ...rest } of part.pads) {
        const pad = this.padWorld(part, { num, ...rest });
        list.push({ id: `${part.ref}.${num}`, kind: 'pad', net: pad.net, layers: pad.layers, prim: pad.prim, pad, ref: part.ref, num });
      }
    }
    this.tracks.forEach(({ net, layer, width, pts }, track) => {
      for (let i = 0; i + 1 < pts.length; i++) {
        list.push({ id: `track${track}.${i}`, kind: 'track', net, layers: [layer], prim: { k: 'cap', a: pts[i], b: pts[i + 1], r: width / 2 }, track, width });
      }
    });
    this.vias.forEach(({ net, x, y, drill, dia }, via) => {
      list.push({ id: `via${via}`, kind: 'via', net, layers: [...this.layers], prim: disc([x, y], dia / 2), via, drill });
    });
    this.zones.forEach(({ net, layer, poly, clearance }, zone) => {
      list.push({ id: `zone${zone}`, kind: 'zone', net, layers: [layer], prim: { k: 'poly', pts: poly, r: 0 }, zone, clearance });
    });
    return list;
  }

  /// Every drilled hole: of pads, of vias, then those of neither.
  drills(): Drill[] {
    const ofPads = this.parts.flatMap((part) =>
      part.pads
        .filter(({ drill }) => drill)
        .map((pad): Drill => {
          const { x, y, drill, plated } = this.padWorld(part, pad);
          return { x, y, drill, plated, kind: 'pad', id: `${part.ref}.${pad.num}` };
        }),
    );
    const ofVias = this.vias.map(({ x, y, drill }, i): Drill => ({ x, y, drill, plated: true, kind: 'via', id: `via${i}` }));
    const others = this.holes.map(({ x, y, drill, plated }, i): Drill => ({ x, y, drill, plated: plated === true, kind: 'hole', id: `hole${i}` }));
    return [...ofPads, ...ofVias, ...others];
  }

  /// The board file.
  toJSON(): Record<string, unknown> {
    const { name, outline, copper, thickness, rules, parts, tracks, vias, zones, holes, keepouts, cutouts } = this;
    return {
      format: FORMAT, version: BOARD_VERSION, name, outline, copper, thickness, rules, parts, tracks, vias, zones, holes, keepouts,
      ...(cutouts.length && { cutouts }),
    };
  }
}

/// From the top: "F.Cu", "In1.Cu" and on, "B.Cu"; a single layer is "F.Cu".
export function copperLayers(count: number): string[] {
  return Array.from({ length: count }, (_, i) => (i === 0 ? 'F.Cu' : i === count - 1 ? 'B.Cu' : `In${i}.Cu`));
}

/// A part on the bottom is turned over about its own y axis before it is rotated.
export function partToBoard({ x, y, rot, side }: Pick<Part, 'x' | 'y' | 'rot' | 'side'>, [px, py]: Point): Point {
  const [dx, dy] = turned([side === 'bottom' ? -px : px, py], turn(rot));
  return [x + dx, y + dy];
}

/// A rounded rectangle counts as a full one, as it is made.
function padPrimitive({ x, y, w, h, rot, shape }: Pick<WorldPad, 'x' | 'y' | 'w' | 'h' | 'rot' | 'shape'>): Primitive {
  const at = (px: number, py: number): Point => {
    const [dx, dy] = turned([px, py], turn(rot));
    return [x + dx, y + dy];
  };
  if (shape === 'circle') return disc([x, y], w / 2);
  if (shape === 'oval') {
    const [along, across] = [Math.max(0, w - h) / 2, Math.max(0, h - w) / 2];
    return { k: 'cap', a: at(-along, -across), b: at(along, across), r: Math.min(w, h) / 2 };
  }
  return { k: 'poly', pts: boxCorners([-w / 2, -h / 2, w / 2, h / 2]).map(([px, py]) => at(px, py)), r: 0 };
}
