/*
 * Builds simple box walls at known angles and checks the turn that turnOf finds from their faces.
 */
import { BoxGeometry } from 'three';
import { expect, test } from 'vitest';
import { turnOf } from './building-turn';

/// Walls round a court, turned anticlockwise in plan.
function walls(degrees: number, sides = [[12, 0.3], [0.3, 8], [12, 0.3]]) {
  // The boxes all stand at the origin, since only the direction and area of their faces count.
  return sides.map(([x, z], key) => {
    const box = new BoxGeometry(x, 3, z).rotateY((degrees * Math.PI) / 180);
    const count = box.index!.count / 3;
    const elems = { ids: Uint32Array.of(key), t0: Uint32Array.of(0), tn: Uint32Array.of(count), v0: Uint32Array.of(0), vn: Uint32Array.of(24) };
    return { positions: box.attributes.position.array as Float32Array, indices: new Uint32Array(box.index!.array), elems };
  });
}

// Directions repeat every 90°, so 60° reads as -30°.
test.each([[0, 0], [17.3, 17.3], [-30, -30], [89.9, -0.1], [60, -30]])('walls turned by %s° give a building turned by %s°', (degrees, turn) => {
  expect(turnOf(walls(degrees), () => true)).toBeCloseTo(turn, 3);
});

test('without walls, or with walls in all directions, a building is not turned', () => {
  expect(turnOf(walls(20), () => false)).toBe(0);
  // Eighteen directions, 5° apart, leave each far below the 30% share that must agree.
  const round = Array.from({ length: 18 }, (_, i) => walls(i * 5, [[5, 0.01]])[0]);
  expect(turnOf(round, () => true)).toBe(0);
});
