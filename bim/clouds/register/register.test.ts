/*
 * Checks how scans are brought into one frame, from the matrix arithmetic up to projects and
 * automatic fitting. Small helpers build clouds and known placements; a test sends points through
 * such a placement and asks the code to find it again, move it along or undo it. Where rounding
 * plays a part, moved points are compared by distance instead of matrices by their numbers.
 * Session tests start with `addScan`, because the first scan added sets the origin and is the
 * frame for the others. Refusals are recognised by their `key`, those of project files by `why`.
 */
import { describe, expect, test } from 'vitest';
import { randomFrom } from '../../../base/random';
import type { LoadedCloud } from '../../../formats/clouds/read';
import { eigenSym, solveLinear } from './linear';
import { decimate } from './normals';
import { refinePlacement } from './refine';
import { Session } from './register';
import { apply, distance, fitRigid, IDENTITY, inverse, isRigid, type Matrix, multiply, type Point, rotation4, shiftM, transformPts } from './rigid';

/**
 * The points are relative to `origin`, as in a loaded cloud. The bounds can stay empty because a
 * session reads just `n`, `origin` and `pos`.
 */
const cloud = (points: number[], origin: [number, number, number] = [0, 0, 0]): LoadedCloud => ({
  n: points.length / 3, read: points.length / 3, origin, pos: Float32Array.from(points), min: [], max: [], unit: 'm', zUnit: 'm', notes: [],
});
/**
 * Size 0 and an empty head count as unknown, and `applyProject` lets an unknown value match
 * anything, so by default the name alone decides.
 */
const scan = (name: string, points = [0, 0, 0], origin?: [number, number, number], size = 0, head = '') => ({ name, size, head, cloud: cloud(points, origin) });
/**
 * A turn about the z axis through zero has no translation of its own, so x, y and z can simply
 * take the 4th, 8th and 12th place.
 */
const turn = (angle: number, x: number, y: number, z: number): number[] => {
  const M = rotation4([0, 0, 1], angle);
  return [M[0], M[1], M[2], x, M[4], M[5], M[6], y, M[8], M[9], M[10], z, 0, 0, 0, 1];
};

describe('adding scans', () => {
  test('the first one sets the origin, each coordinate to the nearest whole number, halves upward', () => {
    const session = new Session();
    session.addScan(scan('a', [0, 0, 0], [1000.4, 2000.5, -0.5]));
    // `Math.round(-0.5)` gives negative zero, which `toEqual` tells apart from 0. The last
    // coordinate therefore also checks that `addScan` gets rid of the sign.
    expect(session.origin).toEqual([1000, 2001, 0]);
  });

  test('working points are every so manieth point, relative to the origin', () => {
    const session = new Session(2);
    session.addScan(scan('a', [0, 0, 0], [10, 20, 30]));
    // Five points with at most two wanted give a stride of ceil(5 / 2) = 3, so points 0 and 3 are
    // taken. The origins differ by 1 in x, which turns their x of 0 and 3 into 1 and 4.
    session.addScan(scan('b', [0, 0, 0, 1, 0, 0, 2, 0, 0, 3, 0, 0, 4, 0, 0], [11, 20, 30]));
    expect([...session.scans[1].work]).toEqual([1, 0, 0, 4, 0, 0]);
  });
});

describe('matrices', () => {
  const M = turn(0.7, 5, -3, 2);

  // The mirror has unit rows at right angles, so the determinant of -1 is what gives it away. The
  // scale of 1.01 shows in the row lengths, while 1.0000001 is within the tolerance of 1e-6. The
  // NaN sits in the translation, which no check but the one for finite numbers looks at.
  test.each([
    ['a mirror', [-1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1], false],
    ['a last row off by less than the tolerance', [...IDENTITY.slice(0, 15), 1.0000001], true],
    ['a scale', IDENTITY.map((value, k) => (k < 12 ? value * 1.01 : value)), false],
    ['a number that is none', IDENTITY.map((value, k) => (k === 3 ? NaN : value)), false],
    ['a turn', M, true],
  ])('%s', (_, matrix, rigid) => expect(isRigid(matrix)).toBe(rigid));

  test('a placement for coordinates relative to an origin, and back', () => {
    const origin = [4000, 9000, 100];
    const local = shiftM(M, origin);
    const [x, y, z] = apply(M, [4001, 9002, 103]);
    // Moving a relative point by the local matrix has to equal moving the absolute point by M and
    // then subtracting the origin.
    expect(distance(apply(local, [1, 2, 3]), [x - 4000, y - 9000, z - 100])).toBeLessThan(1e-9);
    // The filter picks the last column, of which `distance` compares the first three numbers: the
    // translation. `shiftM` leaves the turn untouched, so nothing else can differ.
    expect(distance(shiftM(local, origin, true).filter((_, k) => k % 4 === 3), M.filter((_, k) => k % 4 === 3))).toBeLessThan(1e-9);
  });

  test('a turn about an axis through a point leaves the point where it is', () => {
    const T = rotation4([0, 0, 1], Math.PI / 2, [2, 1, 0]);
    // The point lies on the axis at another height than the given centre, so it must stay as well.
    // The next one is 1 away in x, and a quarter turn puts it 1 away in y: [2, 2, 0].
    expect(distance(apply(T, [2, 1, 7]), [2, 1, 7])).toBeLessThan(1e-12);
    expect(distance(apply(T, [3, 1, 0]), [2, 2, 0])).toBeLessThan(1e-12);
  });

  test('the best turn and shift, also where the points lie in one plane', () => {
    // Corners of a flat rectangle would be matched equally well by a mirrored solution. The
    // quaternion in `fitRigid` can only yield a proper turn, which `isRigid` confirms through the
    // determinant.
    const points: Point[] = [[0, 0, 0], [4, 0, 0], [4, 3, 0], [0, 3, 0]];
    const T = multiply(rotation4([0.6, 0, 0.8], 2.5, [1, 2, 3]), M);
    const fit = fitRigid(points, points.map((point) => apply(T, point)));
    expect(fit.rms).toBeLessThan(1e-9);
    expect(isRigid(fit.M)).toBe(true);
  });

  test('eigenvalues from the largest down, and solving with a zero on the diagonal', () => {
    const { values, vectors } = eigenSym([[2, 1, 0], [1, 2, 0], [0, 0, 5]]);
    expect(values.map((value) => Math.round(value * 1e9) / 1e9)).toEqual([5, 3, 1]);
    // The eigenvector for 3 is (1, 1, 0) scaled to unit length. Its sign is open, so the test asks
    // that the first two components are equal, not what they are.
    expect(Math.abs(vectors[1][0] - vectors[1][1])).toBeLessThan(1e-9);
    // With 0 as the first pivot the rows have to be swapped: 3x = 9 and 2y = 4 give [3, 2]. In the
    // next system the second row is twice the first, so there is no single solution and the answer
    // is null.
    expect(solveLinear([[0, 2], [3, 0]], [4, 9])).toEqual([3, 2]);
    expect(solveLinear([[1, 2], [2, 4]], [1, 2])).toBeNull();
  });
});

describe('placing by pairs', () => {
  const M = turn(1.1, 20, 7, 0.4);
  const corners: Point[] = [[0, 0, 0], [5, 0, 0], [5, 4, 0], [0, 4, 2.5]];
  const session = () => {
    // The clock stands at the epoch so that the time in a log entry can be compared exactly.
    const own = new Session(10, () => new Date(0));
    own.addScan(scan('a'));
    own.addScan(scan('b'));
    return own;
  };

  test('a pair without a target is left out and has no residual', () => {
    const own = session();
    for (const [n, point] of corners.entries()) own.addPair(1, point, n === 1 ? null : apply(M, point));
    const { residuals, used, rms } = own.solvePairs(1);
    expect(used).toBe(3);
    // Residuals keep the positions of the pairs, with null holding the place of the one left out,
    // so a list of pairs can show them side by side.
    expect(residuals[1]).toBeNull();
    expect(rms).toBeLessThan(1e-9);
    expect(own.log).toEqual([{ scan: 1, method: 'pairs', rms, pairs: 3, when: '1970-01-01T00:00:00.000Z' }]);
    // This is the point whose pair had no target. It still lands where it belongs, since the other
    // three pairs aren't in a line and so fix the whole placement.
    expect(distance(apply(own.scans[1].M, [5, 0, 0]), apply(M, [5, 0, 0]))).toBeLessThan(1e-9);
    // Taking back restores the identity together with `how` = null, which is what makes the scan
    // count as not placed. The log entry stays.
    own.takeBack(1);
    expect([own.placed(1), own.scans[1].M]).toEqual([false, IDENTITY]);
  });

  test('when the first scan is given surveyed coordinates, those placed against it go with it, and back', () => {
    const own = session();
    // The scan needs a `how` before the first one moves: `follow` carries along only placements
    // that something made.
    own.setMatrix(1, M, 'fit');
    own.addPair(1, [1, 2, 3], apply(M, [1, 2, 3]));
    const survey = turn(-0.4, 4000, 8000, 100);
    for (const point of corners) own.addPair(0, point, apply(survey, point));
    own.solvePairs(0);
    // The first scan went from the identity to the survey, so that motion is applied after M. The
    // pair's target moved too, which keeps its residual near zero. The tolerance is wider here
    // because the coordinates run into the thousands.
    expect(distance(apply(own.scans[1].M, [5, 6, 7]), apply(survey, apply(M, [5, 6, 7])))).toBeLessThan(1e-6);
    expect(own.pairResiduals(1)[0]).toBeLessThan(1e-6);
    own.takeBack(0);
    expect(distance(apply(own.scans[1].M, [5, 6, 7]), apply(M, [5, 6, 7]))).toBeLessThan(1e-6);
  });

  test.each([
    ['two pairs', corners.slice(0, 2), 'reg.pairs.few'],
    ['pairs in a line', [[0, 0, 0], [1, 1, 1], [3, 3, 3]] as Point[], 'reg.pairs.line'],
  ])('%s are refused and change nothing', (_, points, key) => {
    const own = session();
    for (const point of points) own.addPair(1, point, apply(M, point));
    expect(() => own.solvePairs(1)).toThrow(expect.objectContaining({ key }));
    // Both refusals come before `place` is called, so neither the matrix nor the history has been
    // touched.
    expect(own.placed(1)).toBe(false);
  });
});

describe('projects', () => {
  // Two files share name and size, but just the first has a known head. The second scan is the one
  // with a placement and a pair still waiting for its target.
  const placed = () => {
    const session = new Session();
    session.addScan(scan('hall.las', [0, 0, 0], [0, 0, 0], 100, 'h1'));
    session.addScan(scan('hall.las', [0, 0, 0], [0, 0, 0], 100));
    session.addPair(1, [1, 2, 3], null);
    session.setMatrix(1, turn(0.3, 1, 2, 3), 'pairs');
    return session;
  };

  test('written, read and given to the same files, each once and in order', () => {
    const project = Session.checkProject(JSON.parse(JSON.stringify(placed().toProject())));
    const session = new Session();
    for (const name of ['hall.las', 'other.las', 'hall.las']) session.addScan(scan(name));
    // `matched` holds positions in the project, not in the session. The project's second scan goes
    // to session scan 2, because scan 0 is already taken and scan 1 has another name.
    expect(session.applyProject(project)).toEqual({ matched: [0, 1], missing: [] });
    expect(session.scans[2].M).toEqual(turn(0.3, 1, 2, 3));
    expect(session.pairs(2)).toEqual([{ p: [1, 2, 3], target: null }]);
  });

  test('a file of another size or beginning is not the same', () => {
    const project = placed().toProject();
    const session = new Session();
    session.addScan(scan('hall.las', [0, 0, 0], [0, 0, 0], 99));
    expect(session.applyProject(project).missing).toEqual([0, 1]);
    const other = new Session();
    other.addScan(scan('hall.las', [0, 0, 0], [0, 0, 0], 100, 'h2'));
    // The heads h1 and h2 differ, so the project's first scan finds no file. Its second has no
    // head recorded, which is no contradiction, and takes the file.
    expect(other.applyProject(project)).toEqual({ matched: [1], missing: [0] });
  });

  test('only the newest 200 log entries are kept', () => {
    const session = placed();
    // `setMatrix` writes no log, so these 205 entries are the whole of it, and the cut leaves
    // those with an rms from 5 to 204.
    for (let n = 0; n < 205; n++) session.log.push({ scan: 1, method: 'fit', rms: n, pairs: 0, when: '' });
    expect(session.toProject().log.map(({ rms }) => rms)).toEqual(Array.from({ length: 200 }, (_, n) => n + 5));
  });

  test.each([
    ['another format', (project: Record<string, unknown>) => (project.format = 'x')],
    ['a later version', (project: Record<string, unknown>) => (project.version = 2)],
    ['a mirror as a matrix', (project: Record<string, unknown>) => ((project.scans as { matrix: number[] }[])[0].matrix[0] = -1)],
    ['a pair without a point', (project: Record<string, unknown>) => ((project.scans as { pairs: unknown[] }[])[0].pairs = [{}])],
    ['scans that are none', (project: Record<string, unknown>) => (project.scans = [null])],
  ])('%s is refused with a reason', (_, harm) => {
    // The round trip through JSON gives each case plain data of its own to damage, as it would
    // come from a file.
    const project = JSON.parse(JSON.stringify(placed().toProject()));
    harm(project);
    expect(() => Session.checkProject(project)).toThrow(expect.objectContaining({ why: expect.any(String) }));
  });
});

test('thinning keeps points at even distances of their order', () => {
  // Each point carries its own number three times, so the result shows which were taken: 0 and 2
  // out of five. A fixed stride of 3, as in `addScan`, would have taken 0 and 3.
  expect([...decimate(Float64Array.from({ length: 15 }, (_, k) => Math.floor(k / 3)), 2)]).toEqual([0, 0, 0, 2, 2, 2]);
});

describe('fitting', () => {
  // The tests of this group share one generator, so an additional draw in one of them changes the
  // data of those that follow.
  const random = randomFrom(7);
  /// An L-shaped room with a pillar, seen from a point: dense near it, nothing beyond `far`, and 4 mm of noise.
  const WALLS = [[0, 0, 8, 0], [8, 0, 8, 4], [8, 4, 5, 4], [5, 4, 5, 7], [5, 7, 0, 7], [0, 7, 0, 0], [3, 3, 3.4, 3], [3.4, 3, 3.4, 3.4], [3.4, 3.4, 3, 3.4], [3, 3.4, 3, 3]];
  const room = (x: number, y: number, far: number, count: number): Float64Array => {
    const points: number[] = [];
    // Three uniform numbers less their mean stay within 1.5 and have a standard deviation of 0.5;
    // times 0.008 that makes 4 mm, and never more than 12 mm.
    const noise = () => (random() + random() + random() - 1.5) * 0.008;
    while (points.length < count * 3) {
      let point: Point;
      if (random() < 0.4) point = [random() * 8, random() * 7, random() < 0.5 ? 0 : 2.6];
      else {
        const [x0, y0, x1, y1] = WALLS[Math.floor(random() * WALLS.length)];
        const f = random();
        point = [x0 + f * (x1 - x0), y0 + f * (y1 - y0), random() * 2.6];
      }
      // The constant 1 keeps the distance from falling below 1, so 1 / away² is a valid
      // probability: at a distance of 2 a quarter of the points is kept. A `far` below 1 would
      // keep none, and the loop would not end.
      const away = Math.hypot(point[0] - x, point[1] - y, 1);
      if (away > far || random() > 1 / away ** 2) continue;
      points.push(point[0] + noise(), point[1] + noise(), point[2] + noise());
    }
    return Float64Array.from(points);
  };

  test('a scan that overlaps in part comes from a rough place to within a millimetre or two', () => {
    const fixed = room(1.5, 1.5, 5.5, 40_000);
    const seen = room(6, 2, 5.5, 40_000);
    const M = multiply(rotation4([0.01, 0.02, 0.99975], 2.2), turn(0.4, 3, -2, 1.1)); // from the scanner to the room
    const back = inverse(M);
    // The start is wrong by a turn of 0.25 radians, about 14 degrees, and by 0.4, -0.3 and 0.1 in
    // the translation.
    const rough = multiply(rotation4([0, 0.1, 0.995], 0.25, [4, 3, 1]), M).map((value, k) => value + (k === 3 ? 0.4 : k === 7 ? -0.3 : k === 11 ? 0.1 : 0));
    const { M: fitted, rms, errors, overlap, loose } = refinePlacement(transformPts(seen, back), fixed, rough);
    // Room corners go into scanner coordinates by the true inverse and return by the fitted
    // matrix; what is missing to the corner is the error. Corners far apart reveal a small error
    // of the turn that one point could hide.
    const off = ([[0, 0, 0], [8, 0, 0], [5, 7, 2.6]] as Point[]).map((corner) => distance(apply(fitted, apply(back, corner)), corner));
    expect(Math.max(...off)).toBeLessThan(0.002);
    expect(rms).toBeGreaterThan(0.002); // the noise
    expect(rms).toBeLessThan(0.007);
    expect(errors[0]).toBeGreaterThan(rms * 3);
    expect(overlap).toBeGreaterThan(0.5);
    expect(loose).toBe(false);
  });

  test('one common wall leaves the scan free to slide, and is said so', () => {
    // 30,000 numbers are 10,000 points on a wall 6 long and 3 high, within 2 mm of y = 0. The two
    // walls share x from 2 to 6, and sliding along x or z leaves the distance between the surfaces
    // as it is.
    const wall = (low: number) => Float64Array.from({ length: 30_000 }, (_, k) => [low + random() * 6, (random() - 0.5) * 0.004, random() * 3][k % 3]);
    expect(refinePlacement(wall(0), wall(2), IDENTITY as Matrix).loose).toBe(true);
  });

  test('scans that don’t touch are refused', () => {
    const seen = room(2, 2, 6, 5000);
    // The fixed points are the same room moved by 100 in x, far more than its own size, so no
    // point has a partner nearby.
    expect(() => refinePlacement(seen, transformPts(seen, turn(0, 100, 0, 0)), IDENTITY)).toThrow(expect.objectContaining({ key: 'reg.fit.apart' }));
  });
});
