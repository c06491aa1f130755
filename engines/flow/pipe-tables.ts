/// The sizes that pipes are sold in. Lengths are inches, the unit of the tables that name pipes by inches; the
/// metric series carry their millimetres beside them. A size is named as people say it: "2", "3/4", "1-1/4", and in
/// the metric series by its diameter, "100".

export interface PipeSize {
  mat: string;
  cls: string;
  size: string;
  od: number; // in
  wall: number; // in
  id: number; // in
  dn: number | null; // the metric nominal diameter
  nps: number; // in
  odMm?: number; // of metric rows, as their table has them
  wallMm?: number;
  idMm?: number;
  label?: string; // how the size is written, when not by its inches
  metric?: boolean;
  ref?: string | null; // the size in inches that a metric one replaces
  spec?: string; // id of the pipe specification that the row comes from
  roughnessMm?: number;
  pn?: string;
  weight?: number; // kg/m
}

export const MM = 25.4;

/// Outside diameter, walls of schedules 40 and 80, DN (ASME B36.10).
const STEEL: Record<string, readonly [od: number, wall40: number, wall80: number, dn: number]> = {
  '1/8': [0.405, 0.068, 0.095, 6],
  '1/4': [0.54, 0.088, 0.119, 8],
  '3/8': [0.675, 0.091, 0.126, 10],
  '1/2': [0.84, 0.109, 0.147, 15],
  '3/4': [1.05, 0.113, 0.154, 20],
  '1': [1.315, 0.133, 0.179, 25],
  '1-1/4': [1.66, 0.14, 0.191, 32],
  '1-1/2': [1.9, 0.145, 0.2, 40],
  '2': [2.375, 0.154, 0.218, 50],
  '2-1/2': [2.875, 0.203, 0.276, 65],
  '3': [3.5, 0.216, 0.3, 80],
  '3-1/2': [4, 0.226, 0.318, 90],
  '4': [4.5, 0.237, 0.337, 100],
  '5': [5.563, 0.258, 0.375, 125],
  '6': [6.625, 0.28, 0.432, 150],
  '8': [8.625, 0.322, 0.5, 200],
  '10': [10.75, 0.365, 0.594, 250],
  '12': [12.75, 0.406, 0.688, 300],
  '14': [14, 0.438, 0.75, 350],
  '16': [16, 0.5, 0.844, 400],
  '18': [18, 0.562, 0.938, 450],
  '20': [20, 0.594, 1.031, 500],
  '24': [24, 0.688, 1.219, 600],
};

/// Walls of schedules 40 and 80 (ASTM D1785).
const PVC: Record<string, readonly [wall40: number, wall80: number]> = {
  '1/2': [0.109, 0.147],
  '3/4': [0.113, 0.154],
  '1': [0.133, 0.179],
  '1-1/4': [0.14, 0.191],
  '1-1/2': [0.145, 0.2],
  '2': [0.154, 0.218],
  '2-1/2': [0.203, 0.276],
  '3': [0.216, 0.3],
  '4': [0.237, 0.337],
  '6': [0.28, 0.432],
  '8': [0.322, 0.5],
  '10': [0.365, 0.593],
  '12': [0.406, 0.687],
};

/// Outside diameter, then a wall for each class (ASTM B88).
export const COPPER_CLASSES = ['K', 'L', 'M'];
const COPPER: Record<string, readonly [od: number, ...walls: (number | null)[]]> = {
  '1/4': [0.375, 0.035, 0.03, null],
  '3/8': [0.5, 0.049, 0.035, 0.025],
  '1/2': [0.625, 0.049, 0.04, 0.028],
  '5/8': [0.75, 0.049, 0.042, null],
  '3/4': [0.875, 0.065, 0.045, 0.032],
  '1': [1.125, 0.065, 0.05, 0.035],
  '1-1/4': [1.375, 0.065, 0.055, 0.042],
  '1-1/2': [1.625, 0.072, 0.06, 0.049],
  '2': [2.125, 0.083, 0.07, 0.058],
  '2-1/2': [2.625, 0.095, 0.08, 0.065],
  '3': [3.125, 0.109, 0.09, 0.072],
  '4': [4.125, 0.134, 0.11, 0.095],
  '5': [5.125, 0.16, 0.125, 0.109],
  '6': [6.125, 0.192, 0.14, 0.122],
  '8': [8.125, 0.271, 0.2, 0.17],
};

/// Tubes for refrigerants, named by their outside diameter, with their walls (ASTM B280).
const ACR: Record<string, number> = {
  '1/4': 0.03, '3/8': 0.032, '1/2': 0.032, '5/8': 0.035, '3/4': 0.042, '7/8': 0.045, '1-1/8': 0.05, '1-3/8': 0.055, '1-5/8': 0.06, '2-1/8': 0.07,
};
export const ACR_SIZES = Object.keys(ACR);

const PEX = ['3/8', '1/2', '5/8', '3/4', '1', '1-1/4', '1-1/2', '2'];

const DN: Record<string, number> = { ...Object.fromEntries(Object.entries(STEEL).map(([size, [, , , dn]]) => [size, dn])), '5/8': 18 };

const own = <T>(table: Record<string, T>, key: string): T | undefined => (Object.hasOwn(table, key) ? table[key] : undefined);

/// What a size's name reads as, in inches (or in millimetres for a metric name).
export function nominal(size: string): number {
  const [, whole = '', top, bottom] = /^(?:(\d+(?:\.\d+)?)(?:-|$))?(?:(\d+)\/(\d+))?$/.exec(size) ?? [];
  return Number(whole || 0) + (top ? Number(top) / Number(bottom) : 0);
}

export function pipeSize(mat: string, cls: string, given: string | number): PipeSize | null {
  const size = String(given);
  const steel = own(STEEL, size);
  const schedule = ['40', '80'].indexOf(cls);
  const row = (od: number | undefined, wall: number | null | undefined, dn = own(DN, size) ?? null): PipeSize | null =>
    od && wall ? { mat, cls, size, od, wall, id: od - 2 * wall, dn, nps: nominal(size) } : null;
  switch (mat) {
    case 'steel':
      return schedule < 0 ? null : row(steel?.[0], steel?.[schedule + 1] ?? null, steel?.[3]);
    case 'pvc':
      return schedule < 0 ? null : row(steel?.[0], own(PVC, size)?.[schedule]);
    case 'copper': {
      const tube = own(COPPER, size);
      const at = COPPER_CLASSES.indexOf(cls);
      return at < 0 ? null : row(tube?.[0], tube?.[at + 1]);
    }
    case 'acr': {
      const wall = own(ACR, size);
      const od = nominal(size);
      return wall ? { mat, cls: 'ACR', size, od, wall, id: od - 2 * wall, dn: null, nps: od, label: `Ø${Math.round(od * 254) / 10} (${size}")` } : null;
    }
    case 'pex': {
      if (cls !== 'SDR9' || !PEX.includes(size)) return null;
      const od = nominal(size) + 0.125; // as copper tube
      return row(od, Math.max(od / 9, 0.07));
    }
  }
  return null;
}

/// The names of the sizes on offer: whole numbers first, then the others.
export function sizesFor(mat: string, cls: string): string[] {
  switch (mat) {
    case 'steel':
      return Object.keys(STEEL);
    case 'pvc':
      return Object.keys(PVC);
    case 'copper':
      return Object.keys(COPPER).filter((size) => pipeSize(mat, cls, size));
    case 'acr':
      return ACR_SIZES;
    case 'pex':
      return wholeFirst(PEX);
  }
  return [];
}

const wholeFirst = (sizes: readonly string[]) => [...sizes.filter((size) => /^\d+$/.test(size)), ...sizes.filter((size) => !/^\d+$/.test(size))];

// Metric PVC series: water pipe named by its outside diameter, sewer pipe by class

const SOLD: Record<string, readonly [wall: number, ref: string]> = {
  20: [1.5, '1/2'],
  25: [1.7, '3/4'],
  32: [2.1, '1'],
  40: [2.4, '1-1/4'],
  50: [3, '1-1/2'],
  60: [3.3, '2'],
  75: [4.2, '2-1/2'],
  85: [4.7, '3'],
  110: [6.1, '4'],
};

const SEWER: Record<string, Record<string, readonly [od: number, wall: number]>> = {
  SN: { 40: [40, 1.2], 50: [50.7, 1.6], 75: [75.5, 1.7], 100: [101.6, 1.8], 150: [150, 2.5] },
  SR: { 40: [40, 1.8], 50: [50.7, 1.8], 75: [75.5, 2], 100: [101.6, 2.5], 150: [150, 3.6] },
};
export const SEWER_CLASSES = Object.keys(SEWER);

export function brPipeSize(mat: string, cls: string, given: string | number): PipeSize | null {
  const dn = Number(given);
  const size = String(dn);
  const sold = mat === 'pvc-sold' && cls === 'PN750' ? own(SOLD, size) : undefined;
  const [odMm, wallMm] = sold ? [dn, sold[0]] : ((mat === 'pvc-esg' ? own(own(SEWER, cls) ?? {}, size) : undefined) ?? []);
  if (!odMm || !wallMm) return null;
  const idMm = odMm - 2 * wallMm;
  return {
    mat, cls, size, dn, odMm, wallMm, idMm,
    od: odMm / MM, wall: wallMm / MM, id: idMm / MM, nps: dn / MM,
    label: `DN${dn}`, ref: sold?.[1] ?? null, metric: true,
  };
}

export const brSizesFor = (mat: string, cls: string): string[] =>
  Object.keys(mat === 'pvc-sold' && cls === 'PN750' ? SOLD : mat === 'pvc-esg' ? (own(SEWER, cls) ?? {}) : {});

/// The radius of a bend's centre line in inches: long elbows for steel (ASME B16.9), tight ones for what is
/// soldered, glued or pressed.
export function bendRadius({ mat, od, nps, spec }: PipeSize): number {
  return mat === 'steel' || spec ? Math.max(1.5, 1.5 * nps) : od;
}
