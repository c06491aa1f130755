/// Hatches: boundary loops, pattern, and from R2004 the gradient.

import type { Hatch, HatchEdge } from '../entities';
import { SOFT_PTR } from '../bits/writer';
import type { ObjectWriter } from './object-writer';

/**
 * The fields have no tags, so a reader finds each one only by its place. A hatch without a
 * gradient therefore still gets the whole gradient block from R2004 on, with zeros and a colour
 * count of 0.
 */
export function hatch(w: ObjectWriter, entity: Omit<Hatch, 'type' | 'handle' | 'layer'>): void {
  const { loops, gradient, seeds = [], solid } = entity;
  if (w.r2004) {
    w.BL(gradient ? 1 : 0);
    w.BL(0);
    w.BD(gradient?.angle ?? 0);
    w.BD(gradient?.shift ?? 0);
    w.BL(gradient?.single ? 1 : 0);
    w.BD(gradient?.tint ?? 0);
    w.BL(gradient?.colors.length ?? 0);
    for (const { value, color } of gradient?.colors ?? []) {
      w.BD(value);
      w.CMC(color);
    }
    w.TV(gradient?.name);
  }
  w.BD(entity.elevation ?? 0);
  w.BD3(entity.extrusion ?? { x: 0, y: 0, z: 1 });
  w.TV(entity.pattern);
  w.B(solid);
  w.B(entity.associative);
  w.BL(loops.length);
  for (const { flags, polyline, edges = [], boundary = [] } of loops) {
    // Bit 2 is set from the shape that is really written, since it tells the reader which branch
    // follows. Flags 5 with a polyline become 7, and flags 7 with edges become 5.
    w.BL(polyline ? flags | 2 : flags & ~2);
    if (polyline) {
      // One bulge that is not 0 makes every vertex carry one, with 0 for the straight parts.
      const curved = polyline.vertices.some(({ bulge }) => bulge);
      w.B(curved);
      w.B(polyline.closed);
      w.BL(polyline.vertices.length);
      for (const { x, y, bulge = 0 } of polyline.vertices) {
        w.RD2({ x, y });
        if (curved) w.BD(bulge);
      }
    } else {
      w.BL(edges.length);
      for (const edge of edges) hatchEdge(w, edge);
    }
    // Handles that map to 0 are dropped before the count is written, so that the count agrees with
    // the references behind it.
    const sources = boundary.filter((handle) => w.to.of(handle));
    w.BL(sources.length);
    for (const handle of sources) w.ref(SOFT_PTR, handle);
  }
  w.BS(entity.style);
  w.BS(entity.patternType);
  if (!solid) {
    w.BD(entity.angle ?? 0);
    w.BD(entity.scale ?? 1);
    w.B(entity.double);
    w.BS(entity.lines?.length ?? 0);
    for (const { angle, base, offset, dashes } of entity.lines ?? []) {
      w.BD(angle);
      w.BD2(base);
      w.BD2(offset);
      w.BS(dashes.length);
      for (const dash of dashes) w.BD(dash);
    }
  }
  // Present only if at least one loop has bit 4, which the change to bit 2 above leaves alone.
  if (loops.some(({ flags }) => flags & 4)) w.BD(entity.pixelSize ?? 0);
  w.BL(seeds.length);
  for (const seed of seeds) w.RD2(seed);
}

/**
 * The leading byte, 1 to 4, tells the reader which fields follow.
 */
function hatchEdge(w: ObjectWriter, edge: HatchEdge): void {
  switch (edge.type) {
    case 'line':
      w.RC(1);
      w.RD2(edge.start);
      w.RD2(edge.end);
      break;
    case 'arc':
      w.RC(2);
      w.RD2(edge.center);
      w.BD(edge.radius);
      w.BD(edge.startAngle);
      w.BD(edge.endAngle);
      w.B(edge.ccw);
      break;
    case 'ellipse':
      w.RC(3);
      w.RD2(edge.center);
      w.RD2(edge.majorAxis);
      w.BD(edge.ratio);
      w.BD(edge.startAngle);
      w.BD(edge.endAngle);
      w.B(edge.ccw);
      break;
    case 'spline': {
      const { degree, weights, periodic, knots, control, fit, startTangent, endTangent } = edge;
      w.RC(4);
      w.BL(degree);
      w.B(weights);
      w.B(periodic);
      w.BL(knots.length);
      w.BL(control.length);
      for (const knot of knots) w.BD(knot);
      control.forEach((point, i) => {
        w.RD2(point);
        // Once the flag above is set each control point needs a weight, so a missing one becomes
        // 1.
        if (weights) w.BD(weights[i] ?? 1);
      });
      if (!w.r2010) break;
      w.BL(fit.length);
      for (const point of fit) w.RD2(point);
      // Tangents follow only when there are fit points; without them the edge ends at the count of
      // 0.
      if (!fit.length) break;
      w.RD2(startTangent ?? { x: 0, y: 0 });
      w.RD2(endTangent ?? { x: 0, y: 0 });
    }
  }
}
