/// The bodies of devices in their own axes: x out of the wall, y along it and z up, from the middle of their back. What
/// hangs from a ceiling hangs below its origin. Each kind has one type, whose shape all its devices show.

import { TAU, type Point } from '../../base/plane';
import { t } from '../../shell/texts/i18n';
import { enumeration } from '../write/item-classes';
import type { ModelWriter } from '../write/writer';
import { kindOf, type Kind } from './device-kinds';

const STYLES = {
  plate: ['Device white', [0.94, 0.94, 0.92]],
  dark: ['Device grey', [0.42, 0.44, 0.47]],
  metal: ['Device metal', [0.78, 0.79, 0.8]],
  lamp: ['Device lamp', [1, 0.95, 0.78]],
} as const;
type Style = keyof typeof STYLES;

/// An outline seen from the front, or from below under a ceiling, that stands between two depths.
interface Part {
  outline: Point[];
  holes?: Point[][];
  from: number;
  to: number;
  style?: Style;
}

const rect = (w: number, h: number, [x, y]: Point = [0, 0]): Point[] => [[x - w / 2, y - h / 2], [x + w / 2, y - h / 2], [x + w / 2, y + h / 2], [x - w / 2, y + h / 2]];
const disc = (r: number, [x, y]: Point = [0, 0], steps = 24): Point[] => Array.from({ length: steps }, (_, i) => [x + r * Math.cos((i * TAU) / steps), y + r * Math.sin((i * TAU) / steps)]);

/// A plate with a round recess at each place, and the two holes for a plug in it.
function sockets(w: number, h: number, d: number, places: readonly Point[]): Part[] {
  const wells = places.map((at) => disc(20, at));
  return [
    { outline: rect(w, h), holes: wells, from: 0, to: d },
    ...places.flatMap(([x, y], i): Part[] => [{ outline: wells[i], from: 0, to: 2 }, ...[-9.5, 9.5].map((off): Part => ({ outline: disc(2.5, [x + off, y], 8), from: 2, to: 2.5, style: 'dark' }))]),
  ];
}

function partsOf(kind: Kind): Part[] {
  const [w, d, h] = kindOf(kind).size;
  const plate: Part = { outline: rect(w, h), from: 0, to: d - 2 };
  switch (kind) {
    case 'socket':
      return sockets(w, h, d, [[0, 0]]);
    case 'socket.double':
      return sockets(w, h, d, [[-w / 4 + 2, 0], [w / 4 - 2, 0]]);
    case 'socket.outdoor':
      return [{ ...plate, style: 'dark' }, { outline: rect(w - 20, h - 30, [0, -8]), from: d - 2, to: d + 6 }];
    case 'socket.3ph':
      return [{ ...plate, to: 45, style: 'dark' }, { outline: disc(36, [0, -18]), from: 45, to: d, style: 'dark' }];
    case 'cooker':
      return [plate, { outline: disc(14, [0, -20]), from: d - 2, to: d + 4, style: 'dark' }];
    case 'socket.data':
    case 'socket.tv':
      return [plate, ...[-13, 13].map((x): Part => ({ outline: kind === 'socket.tv' ? disc(7, [x, 0], 16) : rect(14, 12, [x, 0]), from: d - 2, to: d, style: 'dark' }))];
    case 'switch':
    case 'switch.2way':
      return [plate, { outline: rect(55, 55), from: d - 2, to: d + 2 }];
    case 'switch.dimmer':
      return [plate, { outline: disc(20), from: d - 2, to: d + 12 }];
    case 'pushbutton':
      return [plate, { outline: disc(16), from: d - 2, to: d + 2, style: 'metal' }];
    case 'sensor':
      return [{ ...plate, to: 20 }, { outline: disc(30), from: 20, to: d }];
    case 'luminaire.wall':
      return [{ outline: rect(w * 0.7, h * 0.5), from: 0, to: 25, style: 'metal' }, { outline: rect(w, h), from: 25, to: d, style: 'lamp' }];
    case 'board':
      return [
        { outline: rect(w, h), from: 0, to: d - 12 },
        { outline: rect(w - 24, h - 24), from: d - 12, to: d },
        { outline: rect(8, 60, [w / 2 - 30, 0]), from: d, to: d + 6, style: 'dark' },
      ];
    case 'luminaire':
      return [{ outline: disc(w / 2 - 20), from: 0, to: 20, style: 'metal' }, { outline: disc(w / 2, [0, 0], 32), from: 20, to: h, style: 'lamp' }];
    case 'downlight':
      return [{ outline: disc(w / 2), holes: [disc(w / 2 - 12)], from: 0, to: h, style: 'metal' }, { outline: disc(w / 2 - 12), from: 0, to: 3, style: 'lamp' }];
    case 'smoke':
      return [{ outline: disc(w / 2), from: 0, to: h - 15 }, { outline: disc(w / 2 - 20), from: h - 15, to: h }];
  }
}

function writeParts(w: ModelWriter, kind: Kind): number[] {
  const hung = kindOf(kind).mount === 'ceiling';
  return partsOf(kind).map(({ outline, holes = [], from, to, style = 'plate' }) => {
    // the frame's own x and y are the outline's, and it goes out of the wall, or down from the ceiling
    const frame = hung ? w.axisFrame([0, 0, -from], [0, 0, -1], [1, 0, 0]) : w.axisFrame([from, 0, 0], [1, 0, 0], [0, 1, 0]);
    const solid = w.extrudeAt(w.profileVoids(outline, holes), frame, to - from);
    const [name, rgb] = STYLES[style];
    w.styleItem(solid, w.surfaceStyle(name, rgb));
    return solid;
  });
}

/// The word of a class's own list that says best what a kind is.
export function wordFor(w: ModelWriter, className: string, kind: Kind): string {
  const list = w.file.schema.entity(className)?.attrs.find(({ name }) => name === 'PredefinedType')?.t.tname;
  const items = enumeration(w.file.schema, list);
  return kindOf(kind).predefined.find((word) => items.includes(word)) ?? kindOf(kind).predefined[0];
}

/// The type that all devices of a kind have.
export function typeOfKind(w: ModelWriter, kind: Kind): number {
  const { type } = kindOf(kind);
  const className = w.file.schema.entity(type) ? type : 'IFCBUILDINGELEMENTPROXYTYPE';
  const tag = `electrical:${kind}`;
  const [known] = w.index.withText(className, 'Tag', tag);
  if (known !== undefined) return known;
  const axis = w.make('IFCAXIS2PLACEMENT3D', w.H(w.point3(0, 0, 0)), null, null);
  const map = w.make('IFCREPRESENTATIONMAP', w.H(axis), w.H(w.rep('body', 'Body', 'SweptSolid', writeParts(w, kind))));
  return w.makeNamed(className, {
    GlobalId: w.gid(),
    OwnerHistory: w.ownerHistory(),
    Name: w.L(t(`res.el.kind.${kind}`)),
    RepresentationMaps: [w.H(map)],
    Tag: w.L(tag),
    PredefinedType: w.E(className === type ? wordFor(w, className, kind) : 'NOTDEFINED'),
  });
}
