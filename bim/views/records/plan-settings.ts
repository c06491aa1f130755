/// What a plan or ceiling plan is drawn with: its range, what it hides, its scale and detail, how stairs draw, and
/// how it is turned on the page. View records, templates and view copies all hold these fields; here they are made
/// safe, whatever a file says. Lengths are millimetres.

import { cleanDisplay, type Display } from '../../plan/scene/display';
import { finite, line, listOf, recordOf, textsOf, within } from '../../write/rows';
import { cleanStairs, type StairSettings } from '../../stairs/stair-settings';
import type { PlanKind } from '../keys';

export const PLAN_DETAILS = ['coarse', 'medium', 'fine'] as const;
export type Detail = (typeof PLAN_DETAILS)[number];

export type Crop = [x0: number, y0: number, x1: number, y1: number];

export interface PlanTurn {
  turnBy: string; // what the turn follows: "wall", "north", "angle"; empty for the plan as modelled
  turnDeg: number; // anticlockwise on the page
}

/// What a template can give to views.
export interface PlanSettings extends PlanTurn {
  cut: number; // above the level
  top: number; // 0 for the level's height
  bottom: number;
  depth: number; // how much further down it sees
  hiddenClasses: string[];
  scale: number; // 1 : scale; 0 to fit
  detail: Detail;
  stairs: StairSettings;
  display: Display;
  phase: string; // which phases show; empty for all
}

/// With what only a view itself can have.
export interface ViewSettings extends PlanSettings {
  template: string; // name of the one it follows
  hiddenGuids: string[];
  crop: Crop | null;
  underlay: string; // what is drawn under it, see `readUnderlay`
  designChoice: Record<string, string>; // set of design options to the option shown
}

export const RANGE_DEFAULTS = { cut: 1200, top: 0, bottom: 0, depth: 50 };
export const RCP_DEFAULTS = { cut: 2300, top: 0, bottom: 0, depth: 0 };
export const rangeDefaults = (kind: PlanKind) => (kind === 'rcp' ? RCP_DEFAULTS : RANGE_DEFAULTS);

export const MOST_SCALE = 10_000;
const LEAST_CROP = 100;
const PHASES = ['all', 'existing', 'demo', 'new', 'result'];

export const cleanDetail = (value: unknown): Detail => PLAN_DETAILS.find((each) => each === value) ?? 'coarse';
export const cleanScale = (value: unknown): number => Math.round(within(finite(value, 0), 0, MOST_SCALE));
export const cleanPhase = (value: unknown): string => PHASES.find((each) => each === value) ?? '';
export const cleanClasses = (value: unknown): string[] => textsOf(value).filter((each) => /^Ifc\w+$/.test(each));

/// The crop between two corners, or nothing when it is no rectangle that could show something.
export function cropOf(values: unknown): Crop | null {
  const numbers = listOf(values);
  if (numbers.length !== 4 || !numbers.every((each): each is number => typeof each === 'number' && Number.isFinite(each)) || numbers.every((each) => each === 0)) return null;
  const [ax, ay, bx, by] = numbers;
  const crop: Crop = [Math.min(ax, bx), Math.min(ay, by), Math.max(ax, bx), Math.max(ay, by)];
  return crop[2] - crop[0] >= LEAST_CROP && crop[3] - crop[1] >= LEAST_CROP ? crop : null;
}

export function cleanTurn(raw: { turnBy?: unknown; turnDeg?: unknown }): PlanTurn {
  const turnBy = line(raw.turnBy, 20);
  const degrees = finite(raw.turnDeg, 0) % 360;
  const turnDeg = degrees > 180 ? degrees - 360 : degrees <= -180 ? degrees + 360 : degrees;
  return turnBy ? { turnBy, turnDeg: turnDeg || 0 } : { turnBy: '', turnDeg: 0 };
}

export function cleanChoice(raw: unknown): Record<string, string> {
  const entries = Object.entries(recordOf(raw)).slice(0, 50);
  return Object.fromEntries(entries.filter((entry): entry is [string, string] => !!entry[0] && typeof entry[1] === 'string'));
}

/// The settings of a record that a template, a view copy or a caller holds.
export function cleanSettings(raw: unknown, kind: PlanKind = 'plan'): PlanSettings {
  const given = recordOf(raw);
  const missing = rangeDefaults(kind);
  return {
    cut: finite(given.cut, missing.cut),
    top: finite(given.top, 0),
    bottom: finite(given.bottom, 0),
    depth: finite(given.depth, missing.depth),
    hiddenClasses: cleanClasses(given.hiddenClasses),
    scale: cleanScale(given.scale),
    detail: cleanDetail(given.detail),
    stairs: cleanStairs(given.stairs),
    display: cleanDisplay(given.display),
    phase: cleanPhase(given.phase),
    ...cleanTurn(given),
  };
}

/// The same for all that an own copy of a plan keeps.
export function cleanPlanRange(raw: unknown, kind: PlanKind = 'plan'): ViewSettings {
  const { template, hiddenGuids, crop, underlay, designChoice } = recordOf(raw);
  return {
    ...cleanSettings(raw, kind),
    template: line(template),
    hiddenGuids: textsOf(hiddenGuids),
    crop: cropOf(crop),
    underlay: typeof underlay === 'string' ? underlay.slice(0, 120) : '',
    designChoice: cleanChoice(designChoice),
  };
}
