/// Regions: areas of the site with a kind, such as lawn or a bed, and what they measure on the ground.

import { cropped } from '../../../engines/terrain';
import { polygonArea, type Point } from '../../../base/plane';
import { refuse } from '../../../base/refusal';
import { t } from '../../../shell/texts/i18n';
import { op } from '../../write/operation';
import { choice, fieldRows, identifier, label, length, ownSet, points, readFields } from '../../write/own-sets';
import { quantity } from '../../write/quantities';
import type { ModelWriter } from '../../write/writer';
import { addToSite, markedWith, needsGround, REGION_PSET, REGION_QTO } from './marked';
import { closedBody, setGroundBody } from './ground-body';
import { finishedSurface, onGround, readTerrain } from './terrain';

export const REGION_KINDS = ['lawn', 'planting', 'water', 'sand', 'play', 'other'] as const;
export type RegionKind = (typeof REGION_KINDS)[number];
export const REGION_COLOURS: Record<RegionKind, string> = { lawn: '#8fae6b', planting: '#6f8f58', water: '#7fa9c4', sand: '#dccb9f', play: '#c98f6b', other: '#b3aca0' };

/**
 * The filter alone would be typed as a plain array, so the cast states that at least one kind is
 * there. "other" leads, and the remaining kinds keep the order of REGION_KINDS.
 */
const KINDS = ['other', ...REGION_KINDS.filter((kind) => kind !== 'other')] as [RegionKind, ...RegionKind[]];
const FIELDS = {
  points: points('Points'), // world plan
  kind: choice('Kind', ...KINDS),
  depth: length('Depth', 0),
  colour: label('Colour'),
  source: choice('Source', 'bim', 'link'),
  linkId: identifier('LinkId'),
};

export interface Region {
  id: number;
  guid: string;
  name: string;
  points: Point[];
  kind: RegionKind;
  depth: number;
  colour: string;
  source: 'bim' | 'link';
  linkId: string;
}

/**
 * An element without a property set of its own is skipped. An empty colour falls back to the
 * colour of the kind, so readers get one to draw with in either case.
 */
export function readRegions(w: ModelWriter): Region[] {
  return markedWith(w, REGION_PSET, 'IFCGEOGRAPHICELEMENT').flatMap((id) => {
    const set = ownSet(w, id, REGION_PSET);
    if (!set) return [];
    const fields = readFields(set, FIELDS);
    return [{ ...fields, colour: fields.colour || REGION_COLOURS[fields.kind], id, guid: w.guidOf(id) ?? '', name: w.read.str(w.read.a(id, 'Name')) ?? '' }];
  });
}

/// In m² and m³; the area on the ground is known once the region was laid on one.
export function rgQuantities(w: ModelWriter, { id, points: outline, depth }: Region): { area: number; area3d: number | undefined; volume: number } {
  // Quantities stated in the model come first and are brought from mm² and mm³ to m² and m³. A
  // missing one stays undefined, so that the caller can fall back to the outline.
  const stated = (name: string, kind: 'area' | 'volume', unit: number) => {
    const value = quantity(w, id, REGION_QTO, name, kind);
    return value === undefined ? undefined : value / unit;
  };
  // The sign of the area depends on which way the outline runs, hence the absolute value. An
  // outline of 10 by 20 m gives 200 m², and with a depth of 300 mm the volume is 200 * 300 / 1000
  // = 60 m³.
  const plan = Math.abs(polygonArea(outline)) / 1e6;
  return { area: stated('GrossArea', 'area', 1e6) ?? plan, area3d: stated('SurfaceArea', 'area', 1e6), volume: stated('Volume', 'volume', 1e9) ?? (plan * depth) / 1000 };
}

const SKIN = 12; // mm over the ground

/**
 * Returns false, with nothing written, when there is no terrain or the outline cuts nothing out of
 * it; callers decide whether that is an error. The finished surface is cropped, not the survey.
 * The body gets at least 24 mm, even at depth 0, while the stated volume keeps the true depth and
 * is then 0.
 */
function layRegion(w: ModelWriter, region: Pick<Region, 'id' | 'points' | 'depth' | 'kind' | 'colour'>): boolean {
  const terrain = readTerrain(w);
  const part = terrain && cropped(finishedSurface(w, terrain), region.points);
  if (!part) return false;
  // Expects the form #rrggbb: each pair of hex digits becomes a share of 1, so "8f" is 143 / 255,
  // about 0.56.
  const colour = [1, 3, 5].map((at) => parseInt(region.colour.slice(at, at + 2), 16) / 255);
  setGroundBody(w, region.id, closedBody(w, part, 0, SKIN, Math.max(region.depth, 2 * SKIN)), `Region ${region.kind}`, colour);
  const { area2d, area3d } = part.stats();
  w.upsertQto(region.id, REGION_QTO, [['GrossArea', 'area', area2d], ['SurfaceArea', 'area', area3d], ['Volume', 'volume', area2d * region.depth]]);
  return true;
}

export const placeRegion = ({ points: outline, kind, depth }: { points: readonly Point[]; kind: RegionKind; depth: number }) =>
  op((w) => {
    // These checks come before anything is added. Whether the outline meets the ground shows only
    // once the region is laid, which needs the id of the new element.
    needsGround(w);
    if (outline.length < 3) refuse('res.err.region');
    if (!readTerrain(w)) refuse('res.err.noterrain');
    const { id } = addToSite(w, { className: 'IFCGEOGRAPHICELEMENT', name: t(`res.rg.name.${kind}`), objectType: 'SiteRegion', predefined: 'USERDEFINED' });
    const region = { id, points: [...outline], kind, depth, colour: REGION_COLOURS[kind] };
    w.upsertPset(id, REGION_PSET, fieldRows(w, FIELDS, { ...region, source: 'bim', linkId: '' }));
    if (!layRegion(w, region)) refuse('res.err.hardscapeoff');
    return { id, ids: [id] };
  });

/// A region that another application draws, found again by the id of its link.
export const linkRegion = ({ linkId, name, points: outline, kind, depth }: Pick<Region, 'linkId' | 'name' | 'points' | 'kind' | 'depth'>) =>
  op((w) => {
    const known = readRegions(w).find((each) => each.linkId === linkId);
    // A new kind brings a new colour, so the styles on the old body go before the region is laid
    // again.
    if (known && known.kind !== kind) for (const each of w.bodyItemsOf(known.id).flatMap((item) => w.styledOf(item))) w.dropTree(each);
    // The name counts only for a region that is added now; a known one keeps its own.
    const id = known?.id ?? addToSite(w, { className: 'IFCGEOGRAPHICELEMENT', name: name || t(`res.rg.name.${kind}`), objectType: 'SiteRegion', predefined: 'USERDEFINED' }).id;
    const region = { id, points: outline, kind, depth, colour: REGION_COLOURS[kind] };
    w.upsertPset(id, REGION_PSET, fieldRows(w, FIELDS, { ...region, source: 'link', linkId }));
    if (!layRegion(w, region)) refuse('res.err.hardscapeoff');
    return { id, ids: [id] };
  });

export const changeRegion = (guid: string, changes: { kind?: string; depth?: number; points?: readonly Point[] }) =>
  op((w) => {
    const region = readRegions(w).find((each) => each.guid === guid) ?? refuse('model.err.gone');
    const kind = REGION_KINDS.find((each) => each === changes.kind) ?? region.kind;
    // A kind that isn't in the list leaves the present one. The colour changes only together with
    // the kind, so a colour set for this region survives a change of depth or outline.
    const next = { ...region, kind, depth: changes.depth ?? region.depth, points: [...(changes.points ?? region.points)], colour: kind === region.kind ? region.colour : REGION_COLOURS[kind] };
    if (kind !== region.kind) for (const each of w.bodyItemsOf(region.id).flatMap((item) => w.styledOf(item))) w.dropTree(each);
    w.upsertPset(region.id, REGION_PSET, fieldRows(w, FIELDS, { kind, depth: next.depth, points: next.points, colour: next.colour }));
    // Only a new outline can be refused here. A change of kind or depth is kept even where the
    // region can't be laid.
    if (!layRegion(w, next) && changes.points) refuse('res.err.hardscapeoff');
    return { id: region.id, ids: [region.id] };
  });

/**
 * Works on the caller's writer instead of making an operation, so the reshaping becomes part of a
 * larger change.
 */
export function reshapeRegionIn(w: ModelWriter, region: Region, outline: readonly Point[]): void {
  const next = { ...region, points: [...outline] };
  w.upsertPset(region.id, REGION_PSET, fieldRows(w, FIELDS, { points: next.points }));
  if (!layRegion(w, next)) refuse('res.err.hardscapeoff');
}

export const removeRegions = (guids: readonly string[]) =>
  op((w) => {
    const gone = readRegions(w).filter(({ guid }) => guids.includes(guid));
    // Guids that match no region are passed over, and nothing is dropped when none is left.
    if (gone.length) w.dropProduct(gone.map(({ id }) => id));
    return { id: null, ids: [] };
  });

// Runs when this module loads. Regions whose outline the changed ground touches are cut anew from
// it, and one that can't be laid is not refused here.
onGround.push((w, touches) => {
  for (const region of readRegions(w)) if (touches(region.points)) layRegion(w, region);
});
