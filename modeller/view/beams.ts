/// The light cone of a spotlight that is lit, from the lamp to the first thing on its axis.

import type { Vec3 } from '../../shell/view/camera';

export const BEAM_DEFAULT_CAP = 6; // m

export interface Lamp {
  kind: string;
  on: boolean;
  angle: number; // degrees, the whole cone
  p: Vec3;
  dir: Vec3;
  color: string;
}

export interface BeamCone {
  apex: Vec3;
  axis: Vec3;
  half: number; // radians
  length: number; // m
  radius: number; // m, at the far end
  color: string;
}

export function beamCone(lamp: Lamp | null | undefined, hit?: number | null, cap: number = BEAM_DEFAULT_CAP): BeamCone | null {
  if (lamp?.kind !== 'spot' || !lamp.on) return null;
  const longest = Number.isFinite(cap) && cap > 0 ? cap : BEAM_DEFAULT_CAP;
  const length = typeof hit === 'number' && Number.isFinite(hit) && hit > 1e-6 ? Math.min(hit, longest) : longest;
  const half = (Math.min(85, Math.max(2.5, lamp.angle / 2)) * Math.PI) / 180;
  return { apex: [...lamp.p], axis: [...lamp.dir], half, length, radius: length * Math.tan(half), color: lamp.color };
}
