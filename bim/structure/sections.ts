/// The cross-sections of columns and beams: rectangles, circles, steel sections by name and drawn profiles.

import { boxOf, polygonArea, type Point, type Polygon } from '../../base/plane';
import type { ModelWriter } from '../write/writer';
import { boxOf as boxOfSection, exactArea, findSection, outline, type SteelSection } from './steel/sections';

export interface Sectioned {
  shape: string; // "rect", "round", "steel" or "profile"
  width: number; // mm
  depth: number;
  section: string; // name of a steel section
  profileId: string; // of a drawn profile
}

/// A profile that somebody drew, about the member's axis.
export interface DrawnProfile {
  poly: Polygon;
  holes?: readonly Polygon[];
  key: string; // changes with its shape
}

/// Drawn profiles belong to the profile editor, which puts its reader here.
export const drawnProfiles: { find: (w: ModelWriter, id: string) => DrawnProfile | null } = { find: () => null };

export const profileOf = (w: ModelWriter, member: Sectioned): DrawnProfile | null =>
  member.shape === 'profile' && member.profileId ? drawnProfiles.find(w, member.profileId) : null;

const steelOf = (member: Sectioned): SteelSection | null => (member.shape === 'steel' ? findSection(member.section) : null);

/// A section's overall size; a steel section or profile that is not to be found leaves the stored one.
export function sectionSize(w: ModelWriter, member: Sectioned): { width: number; depth: number } {
  const steel = steelOf(member);
  if (steel) return boxOfSection(steel);
  const profile = profileOf(w, member);
  if (profile) {
    const box = boxOf(profile.poly);
    return { width: box.x1 - box.x0, depth: box.y1 - box.y0 };
  }
  return { width: member.width, depth: member.shape === 'round' ? member.width : member.depth };
}

/// The area of a section in mm².
export function sectionArea(w: ModelWriter, member: Sectioned): number {
  const profile = profileOf(w, member);
  if (profile) return (profile.holes ?? []).reduce((sum, hole) => sum - Math.abs(polygonArea(hole)), Math.abs(polygonArea(profile.poly)));
  const steel = steelOf(member);
  if (steel) return exactArea(steel);
  return member.shape === 'round' ? (Math.PI * member.width ** 2) / 4 : member.width * member.depth;
}

/// Writes the section as an IFC profile about its middle: the width along x, the depth along y.
export function writeSection(w: ModelWriter, member: Sectioned): number {
  const length = (mm: number) => w.round(w.u(mm));
  const middle = w.H(w.make('IFCAXIS2PLACEMENT2D', w.H(w.point2mm(0, 0)), null));
  const make = (className: string, name: string | null, sizes: Record<string, number>) =>
    w.makeNamed(className, {
      ProfileType: w.E('AREA'),
      ProfileName: w.L(name),
      Position: middle,
      ...Object.fromEntries(Object.entries(sizes).map(([key, mm]) => [key, length(mm)])),
    });

  const profile = profileOf(w, member);
  if (profile) return w.profileVoids(profile.poly, profile.holes ?? []);
  const steel = steelOf(member);
  if (!steel) {
    const { width, depth } = sectionSize(w, member);
    return member.shape === 'round' ? make('IFCCIRCLEPROFILEDEF', null, { Radius: width / 2 }) : make('IFCRECTANGLEPROFILEDEF', null, { XDim: width, YDim: depth });
  }
  const { name } = steel;
  switch (steel.kind) {
    case 'CHS':
      return make('IFCCIRCLEHOLLOWPROFILEDEF', name, { Radius: steel.D / 2, WallThickness: steel.t });
    case 'RHS':
      return make('IFCRECTANGLEHOLLOWPROFILEDEF', name, { XDim: steel.b, YDim: steel.h, WallThickness: steel.t, InnerFilletRadius: steel.ri, OuterFilletRadius: steel.ro });
    case 'L':
      return make('IFCLSHAPEPROFILEDEF', name, { Depth: steel.h ?? steel.b, Width: steel.b, Thickness: steel.t, FilletRadius: steel.t });
    case 'C':
      return make('IFCUSHAPEPROFILEDEF', name, { Depth: steel.d, FlangeWidth: steel.bf, WebThickness: steel.tw, FlangeThickness: steel.tf, FilletRadius: steel.r });
    case 'I':
      return make('IFCISHAPEPROFILEDEF', name, { OverallWidth: steel.bf, OverallDepth: steel.d, WebThickness: steel.tw, FlangeThickness: steel.tf, FilletRadius: steel.r });
  }
}

/// The section's outline for plans.
export function sectionOutline(w: ModelWriter, member: Sectioned): Point[] {
  const profile = profileOf(w, member);
  if (profile) return [...profile.poly];
  const steel = steelOf(member);
  if (steel) return outline(steel)[0];
  const { width, depth } = sectionSize(w, member);
  const [x, y] = [width / 2, depth / 2];
  if (member.shape === 'round') return Array.from({ length: 32 }, (_, i): Point => [x * Math.cos((i * Math.PI) / 16), x * Math.sin((i * Math.PI) / 16)]);
  return [[-x, -y], [x, -y], [x, y], [-x, y]];
}
