/// Reads the two kinds of files in which makers describe the light of their luminaires: IES LM-63 and EULUMDAT.

import type { Photo } from './photo';

export type ReadPhoto = { ok: true; photo: Photo } | { ok: false; key: string; vars: Record<string, unknown> };
type Draft = Omit<Photo, 'maxCd' | 'type'>;

/**
 * Marks a file that can't be read, as against an error in the program; its message is the key that
 * the caller gets.
 */
class Unreadable extends Error {}
/**
 * Returns never, so a call can stand where a value is due, as in count.
 */
const no = (key: string): never => {
  throw new Unreadable(key);
};

export function parsePhotometry(text: string | null | undefined, fileName = ''): ReadPhoto {
  const given = text ?? '';
  // Any one sign is enough: the opening word, a TILT line or the file's ending. All other text is
  // tried as EULUMDAT, which has no mark of its own.
  const ies = /^\s*IESNA/i.test(given) || /^\s*TILT\s*=/im.test(given) || /\.ies$/i.test(fileName);
  try {
    return { ok: true, photo: finish(ies ? readIes(given) : readLdt(given)) };
  } catch (error) {
    // Only refusals become a result; other errors go on to the caller.
    if (!(error instanceof Unreadable)) throw error;
    return { ok: false, key: error.message, vars: {} };
  }
}

function finish(draft: Draft): Photo {
  const all = draft.cd.flat();
  const maxCd = all.reduce((most, each) => Math.max(most, each), 0);
  // Written as a negation so that NaN is refused too: Math.max passes a NaN on, and NaN > 0 is
  // false. A EULUMDAT file without readable lumens ends here, since its factor is NaN.
  if (!(maxCd > 0) || !all.every((each) => Number.isFinite(each) && each >= 0)) no('photo.empty');
  return { ...draft, maxCd, type: 'C', name: draft.name.slice(0, 120) };
}

const FOOT = 304.8;

function readIes(text: string): Draft {
  const lines = text.split(/\r\n?|\n/);
  const tilt = lines.findIndex((line) => /^\s*TILT\s*=/i.test(line));
  if (tilt < 0) no('photo.tilt');
  const keywords: Record<string, string> = {};
  let last = '';
  for (const line of lines.slice(0, tilt)) {
    const found = /^\s*\[([^\]]+)\]\s*(.*)$/.exec(line);
    if (!found) continue;
    const key = found[1].toUpperCase();
    // MORE continues the keyword before it and leaves `last` alone, so several in a row all add to
    // the same entry.
    if (key === 'MORE' && last) keywords[last] += ` ${found[2].trim()}`;
    else keywords[(last = key)] = found[2].trim();
  }
  // Line breaks mean nothing after the TILT line, so the numbers form one stream. A word becomes
  // NaN and is refused only if take reaches it.
  const numbers = lines.slice(tilt + 1).join(' ').split(/[\s,]+/).filter(Boolean).map(Number);
  let at = 0;
  // Each call reads on from where the last one stopped, so the order of the calls is the layout of
  // the file.
  const take = (n: number): number[] => {
    const found = numbers.slice(at, (at += n));
    if (found.length < n || !found.every(Number.isFinite)) no('photo.short');
    return found;
  };
  // The tilt table stands before the header: two numbers, the second a count, then that many
  // angles and as many factors. It is stepped over so that the header lines up.
  if (/=\s*INCLUDE/i.test(lines[tilt])) {
    const [, angles] = take(2);
    take(2 * count(angles));
  }
  const [lamps, perLamp, multiplier, nV, nH, type, units, width, length, height] = take(10);
  const [ballast, second, watts] = take(3);
  if (type !== 1) no('photo.type'); // floodlights and headlights have other axes
  const vAngles = take(count(nV));
  const hAngles = take(count(nH));
  // the second factor is one of older editions; those since 1995 write 1
  const factor = multiplier * ballast * (second > 0 ? second : 1);
  // One run of values for each plane, in the order of hAngles. The factors are applied here, so
  // later steps see final candela.
  const rows = hAngles.map(() => take(vAngles.length).map((value) => value * factor));
  // The standard writes round openings as negative sizes, so the sign is dropped. Units other than
  // 1 count as metres.
  const mm = (value: number) => Math.abs(value) * (units === 1 ? FOOT : 1000);
  return {
    format: 'ies', name: keywords.LUMINAIRE || keywords.LUMCAT || '', lumens: perLamp > 0 ? lamps * perLamp : 0, watts: Math.max(0, watts),
    ...unfold(vAngles, hAngles, rows), width: mm(width), length: mm(length), height: mm(height), keywords, ra: 0,
  };
}

/**
 * Checks a count before it sizes a list, which keeps a damaged header from asking for an enormous
 * one.
 */
const count = (value: number): number => (Number.isInteger(value) && value > 0 && value <= 10_000 ? value : no('photo.short'));

/// The planes once round, from those that a file has.
function unfold(vAngles: number[], hAngles: number[], rows: number[][]): Pick<Photo, 'vAngles' | 'hAngles' | 'cd' | 'sym'> {
  if (vAngles[0] !== 0 && vAngles[0] !== 90) no('photo.angles');
  // Both lists must rise strictly, because bracket in photo.ts takes the first entry that is not
  // below the value.
  if ([vAngles, hAngles].some((list) => list.some((each, i) => i > 0 && each <= list[i - 1]))) no('photo.angles');
  // a light that only shines upwards begins at 90°
  if (vAngles[0] === 90) {
    // The zeros at 0 and 89.999 keep interpolation from spreading light below the horizon; each
    // row gets two as well, to stay in step with the angles.
    vAngles = [0, 89.999, ...vAngles];
    rows = rows.map((row) => [0, 0, ...row]);
  }
  const [first, last] = [hAngles[0], hAngles[hAngles.length - 1]];
  // A single plane holds all round, whatever its angle, and needs no mirroring.
  if (hAngles.length === 1) return { vAngles, hAngles: [0, 360], cd: [rows[0], rows[0]], sym: 'axial' };
  const planes = new Map<number, number[]>();
  // Wraps the angle into 0 to 360, so mirrored planes that coincide share one entry: −60 becomes
  // 300, and 360 falls on 0.
  const put = (angle: number, row: number[]) => planes.set(((angle % 360) + 360) % 360, row);
  const quadrant = first === 0 && last === 90;
  const half = (first === 0 && last === 180) || (first === 90 && last === 270);
  // Without a symmetry the planes must go round, short of at most one average step: 0, 90, 180,
  // 270 spans 270 and passes, while 0, 120 spans 120 where 240 is needed.
  if (!quadrant && !half && last - first < 360 - (last - first) / (hAngles.length - 1) - 1e-6) no('photo.angles');
  hAngles.forEach((angle, i) => {
    put(angle, rows[i]);
    // In a quadrant file, plane 30 also serves 150, 210 and, by the next line, 330.
    if (quadrant) for (const other of [180 - angle, 180 + angle]) put(other, rows[i]);
    if (quadrant || (half && first === 0)) put(360 - angle, rows[i]);
    else if (half) put(180 - angle, rows[i]);
  });
  // Mirroring puts planes in out of order, and candela needs them rising.
  const round = [...planes].sort(([a], [b]) => a - b);
  if (round[0][0] !== 0) round.unshift([0, round[0][1]]);
  // The first plane is repeated at 360, so that directions beyond the last stored plane have a
  // neighbour to interpolate towards.
  return { vAngles, hAngles: [...round.map(([angle]) => angle), 360], cd: [...round.map(([, row]) => row), round[0][1]], sym: quadrant ? 'quadrant' : half ? 'half' : 'none' };
}

/// One value in each line, in a fixed order; intensities are those at 1000 lumens of the lamps.
function readLdt(text: string): Draft {
  const lines = text.split(/\r\n?|\n/).map((line) => line.trim());
  // Counts lines from 1, as the format does. An empty or missing line gives NaN, where Number('')
  // would give a plausible 0.
  const value = (line: number): number => Number((lines[line - 1] ?? '').replace(',', '.') || NaN);
  const [symmetry, planes, nV, sets] = [3, 4, 6, 26].map(value);
  if (![0, 1, 2, 3, 4].includes(symmetry) || !(planes > 0) || !(nV > 1) || !(sets >= 1)) no('photo.unknown');
  const lamp = 26;
  const [lumens, watts] = [value(lamp + 3), value(lamp + 6)];
  const ra = Number(/\d+/.exec(lines[lamp + 4] ?? '')?.[0] ?? 0);
  let at = lamp + 6 * count(sets) + 10;
  const take = (n: number): number[] => {
    const found = Array.from({ length: n }, (_, i) => value(at + i + 1));
    at += n;
    return found.every(Number.isFinite) ? found : no('photo.short');
  };
  const hAngles = take(count(planes));
  const vAngles = take(count(nV));
  // First plane and number of rows by symmetry. With 24 planes at 15° steps, symmetry 3 starts at
  // index 6 and has 13 rows, C 90 to 270; symmetry 4 has 7, C 0 to 90.
  const [from, n] = ([[0, planes], [0, 1], [0, planes / 2 + 1], [planes / 4, planes / 2 + 1], [0, planes / 4 + 1]] as const)[symmetry];
  const factor = Math.abs(lumens) / 1000;
  const rows = Array.from({ length: Math.floor(n) }, () => take(vAngles.length).map((each) => each * factor));
  const own = Array.from({ length: rows.length }, (_, i) => hAngles[from + i] ?? hAngles[from + i - planes] + 360);
  const [length, width, height] = [16, 17, 18].map((line) => Math.max(0, value(line) || 0));
  // Symmetry 1 passes the one angle 0, so that unfold takes its axial path; a width of 0 takes
  // over the length.
  return { format: 'ldt', name: lines[8] ?? '', lumens: Math.abs(lumens) || 0, watts: watts || 0, ...unfold(vAngles, symmetry === 1 ? [0] : own, rows), length, width: width || length, height, keywords: {}, ra };
}
