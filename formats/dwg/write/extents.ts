/// How far the model reaches, by the points that entities are given with.

import type { Entity } from '../entities';
import type { Point3 } from '../model';

/**
 * Starts inside out, with the minimum above the maximum, so the first point seen sets both.
 */
export class Extents {
  readonly min: Point3 = { x: Infinity, y: Infinity, z: Infinity };
  readonly max: Point3 = { x: -Infinity, y: -Infinity, z: -Infinity };

  get empty(): boolean {
    // One axis is enough to look at, since `see` changes all three or none.
    return !Number.isFinite(this.min.x);
  }

  private see({ x, y, z = 0 }: { x: number; y: number; z?: number }, reach = 0): void {
    // One bad number rejects the whole point: a NaN would pass through `Math.min` and stay for
    // good.
    if (![x, y, z, reach].every(Number.isFinite)) return;
    for (const [axis, value] of [['x', x], ['y', y], ['z', z]] as const) {
      // A radius widens x and y only: centre (5, 5, 2) with radius 3 reaches from 2 to 8, at
      // height 2.
      const round = axis === 'z' ? 0 : reach;
      this.min[axis] = Math.min(this.min[axis], value - round);
      this.max[axis] = Math.max(this.max[axis], value + round);
    }
  }

  extAdd(entity: Entity): void {
    // A given `z` replaces the heights of the points.
    const all = (points: readonly { x: number; y: number; z?: number }[], z?: number) => points.forEach((point) => this.see(z === undefined ? point : { ...point, z }));
    switch (entity.type) {
      case 'LINE':
        return all([entity.start, entity.end]);
      case 'CIRCLE':
      case 'ARC':
        return this.see(entity.center, entity.radius);
      case 'ELLIPSE':
        // Taken as a circle around the longer half axis: (3, 4) reaches 5 each way, whatever the
        // ratio.
        return this.see(entity.center, Math.hypot(entity.majorAxis.x, entity.majorAxis.y));
      case 'LWPOLYLINE':
        return all(entity.vertices, entity.elevation);
      case 'POLYLINE_2D':
      case 'POLYLINE_3D':
      case 'POLYLINE_MESH':
      case 'POLYLINE_PFACE':
        return all(entity.vertices);
      case 'POINT':
        return this.see(entity.position);
      case 'TEXT':
      case 'MTEXT':
      case 'INSERT':
      case 'MINSERT':
        return this.see(entity.insert);
      case 'SOLID':
      case 'TRACE':
      case '3DFACE':
        return all(entity.points);
      case 'HATCH':
        return entity.loops.forEach(({ polyline }) => all(polyline?.vertices ?? [], entity.elevation));
      case 'SPLINE':
        return all(entity.control.length ? entity.control : entity.fit);
      default:
        if ('defPoint' in entity && entity.defPoint) this.see(entity.defPoint);
    }
  }
}
