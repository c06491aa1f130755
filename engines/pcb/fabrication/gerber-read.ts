/// Reads the objects of a Gerber file: flashes, strokes and regions, with the names that the X2 attributes give them.

import type { Point } from '../geometry/plane';

export interface GerberObject {
  k: 'flash' | 'stroke' | 'region';
  at: Point; // of a flash; the middle of a stroke; the middle of the box around a region
  shape: string; // the aperture's letter
  sizes: number[]; // of the aperture, mm
  pts: Point[]; // of a stroke or region
  arcs: number; // of a region: how many of its sides are round
  dark: boolean;
  net: string;
  pin: string; // the part's reference, a point and the pad number
}

export interface GerberReading {
  fn: string; // the file function
  objects: GerberObject[];
  /// Statements that were not understood; the objects may then be wrong.
  unknown: string[];
}

export function readGerber(text: string): GerberReading {
  const reading: GerberReading = { fn: '', objects: [], unknown: [] };
  const apertures = new Map<string, { shape: string; sizes: number[] }>();
  const names = { net: '', pin: '' };
  let [aperture, unit, scale]: [string, number, number] = ['', 1, 1e-6];
  let [at, dark, round]: [Point, boolean, boolean] = [[0, 0], true, false];
  let region: { pts: Point[]; arcs: number } | null = null;

  const contour = () => {
    if (region && region.pts.length > 2) {
      const pts = region.pts.slice(0, -1); // closed on the first point
      const [xs, ys] = [pts.map(([x]) => x), pts.map(([, y]) => y)];
      const middle: Point = [(Math.min(...xs) + Math.max(...xs)) / 2, (Math.min(...ys) + Math.max(...ys)) / 2];
      reading.objects.push({ k: 'region', at: middle, shape: '', sizes: [], pts, arcs: region.arcs, dark, ...names });
    }
    if (region) region = { pts: [], arcs: 0 };
  };

  const extended = (statement: string) => {
    const [, definition, shape, sizes] = /^ADD(\d+)([A-Z])(?:,(.*))?$/.exec(statement) ?? [];
    const format = /^FSLAX\d(\d)Y\d\d$/.exec(statement);
    if (definition) apertures.set(definition, { shape, sizes: (sizes ?? '').split('X').map((value) => Number(value) * unit) });
    else if (format) scale = 10 ** -Number(format[1]);
    else if (statement === 'MOMM' || statement === 'MOIN') unit = statement === 'MOIN' ? 25.4 : 1;
    else if (statement === 'LPD' || statement === 'LPC') dark = statement === 'LPD';
    else if (statement.startsWith('TF.FileFunction,')) reading.fn = statement.slice(16);
    else if (statement.startsWith('TO.N,')) names.net = unescaped(statement.slice(5));
    else if (statement.startsWith('TO.P,')) names.pin = statement.slice(5).split(',').slice(0, 2).map(unescaped).join('.');
    else if (statement === 'TD') [names.net, names.pin] = ['', ''];
    else if (!/^T[FAOD]/.test(statement)) reading.unknown.push(statement);
  };

  const word = (statement: string) => {
    if (statement === 'G36') region = { pts: [], arcs: 0 };
    else if (statement === 'G37') {
      contour();
      region = null;
    } else if (statement === 'G01') round = false;
    else if (statement === 'G02' || statement === 'G03') round = true;
    else if (/^D[1-9]\d+$/.test(statement)) aperture = statement.slice(1);
    else if (!/^(?:G0?4.*|G75|M02)$/.test(statement)) move(statement);
  };

  const move = (statement: string) => {
    const found = /^(?:X(-?\d+))?(?:Y(-?\d+))?(?:I-?\d+)?(?:J-?\d+)?D0?([123])$/.exec(statement);
    if (!found) {
      reading.unknown.push(statement);
      return;
    }
    const [, x, y, code] = found;
    const to: Point = [x === undefined ? at[0] : Number(x) * scale * unit, y === undefined ? at[1] : Number(y) * scale * unit];
    const { shape, sizes } = apertures.get(aperture) ?? { shape: '', sizes: [] };
    if (region) {
      if (code === '2') contour();
      region.pts.push(to);
      if (code === '1' && round) region.arcs++;
    } else if (code === '3') reading.objects.push({ k: 'flash', at: to, shape, sizes, pts: [], arcs: 0, dark, ...names });
    else if (code === '1') {
      const middle: Point = [(at[0] + to[0]) / 2, (at[1] + to[1]) / 2];
      reading.objects.push({ k: 'stroke', at: middle, shape, sizes, pts: [at, to], arcs: round ? 1 : 0, dark, ...names });
    }
    at = to;
  };

  for (const [, inside, plain] of text.matchAll(/%([^%]*)%|([^%*]+)\*/g)) {
    if (inside === undefined) word(plain.replace(/\s+/g, ''));
    else for (const statement of inside.split('*')) if (statement.trim()) extended(statement.trim());
  }
  return reading;
}

const unescaped = (text: string): string => text.replace(/\\u([0-9a-f]{4})/gi, (_, code: string) => String.fromCharCode(parseInt(code, 16)));
