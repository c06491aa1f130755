/// What the modes of a frame are asked for an earthquake.

import { asceSpectrum, baseOf, IMPORTANCE, responseSpectrum, shaking, spectrumFn, storiesOf, suggestFloors, syntheticMotion, type AccelerationUnit, type DriftRow, type FrameModel, type ModalAnswer, type Motion, type ShakeResult, type Story } from '../../../engines/structure';
import type { FrameRecord } from './frame';
import type { AnalysisSettings } from './settings';

export interface QuakeAnswer {
  kind: 'spectrum' | 'shake';
  version: string; // of the model
  frame: FrameRecord;
  ends: Float64Array; // largest, twelve for each member
  stories: DriftRow[];
  shear?: number[]; // along X and Y
  raised?: number; // by how much to reach the shear of equivalent forces
  dt?: number;
  roof?: Float64Array;
  pull?: Float64Array; // base shear in time
}

type Modes = Extract<ModalAnswer, { ok: true }>;

export interface ShakeRequest {
  shake: { nodes: FrameModel['nodes']; modes: Modes; stories: Story[]; motion: Motion; unit: AccelerationUnit; axis: 0 | 1; scale: number; xi: number };
}
export const shakingModes = ({ shake: { nodes, modes, stories, ...options } }: ShakeRequest): Generator<number, ShakeResult> => shaking({ nodes }, modes, stories, options);

/// The typed spectrum, or else that of ASCE 7 from the values of the site, for the ductility of the structure.
export function spectrumOf({ quake: { rows }, lateral: { SDS, SD1, R, risk } }: AnalysisSettings): { rows: readonly (readonly [number, number])[]; made: boolean } {
  if (rows.length) return { rows: [...rows].sort((a, b) => a[0] - b[0]), made: false };
  return SDS > 0 && SD1 > 0 ? { rows: asceSpectrum(SDS, SD1, IMPORTANCE[risk] / R), made: true } : { rows: [], made: false };
}

export const storiesIn = ({ model }: FrameRecord): Story[] => storiesOf(model, suggestFloors(model, ({ light }) => !light), baseOf(model));

/// Null without a spectrum.
export function bySpectrum(frame: FrameRecord, modes: Modes, settings: AnalysisSettings, version: string): QuakeAnswer | null {
  const { quake: { unit, xi, method, rule } } = settings;
  const { rows, made } = spectrumOf(settings);
  const spectrum = spectrumFn({ rows, unit: made ? 'g' : unit });
  if (!spectrum) return null;
  const found = responseSpectrum(frame.model, modes, storiesIn(frame), { spectrum, dirs: [0, 1], xi, method, rule, least: made ? Math.max(frame.storeys?.quake?.X.V ?? 0, frame.storeys?.quake?.Y.V ?? 0) : 0 });
  return { kind: 'spectrum', version, frame, ends: found.ends, stories: found.stories, shear: found.shear, raised: Math.max(...found.raised) };
}

export function motionOf({ quake: { kind, amp, f, cycles, dur, unit } }: AnalysisSettings, record: Motion | null): { motion: Motion; unit: AccelerationUnit; scale: number } | null {
  if (kind === 'record') return record && { motion: record, unit, scale: amp };
  return { motion: syntheticMotion(kind, { amp, f, cycles, dur, dt: kind === 'sine' ? Math.min(0.01, 1 / (40 * f)) : Math.min(0.005, dur / 100) }), unit: 'g', scale: 1 };
}
