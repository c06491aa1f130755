/// What a person does with building pads, each as one undo step. The ground is written again at once.

import type { Point } from '../../../base/plane';
import { refuse } from '../../../base/refusal';
import { t } from '../../../shell/texts/i18n';
import { ofStorey } from '../../model/following';
import { foundationGround, syncFoundations } from '../../structure/foundations';
import { op } from '../../write/operation';
import { fieldRows } from '../../write/own-sets';
import { addToSite, needsGround, PAD_PSET } from './marked';
import { PAD_FIELDS, PAD_SLOPES, padShape, readPads, type PadShape } from './pads';
import { groundLookup, groundSurface, onGround, readTerrain, rebuildTerrain, syncTerrain, type Terrain } from './terrain';

// before the rooms, the foundations and whatever else reads the ground
ofStorey.unshift((w, storey, levels) => void syncTerrain(w, storey, levels));

/**
 * The earlier function must be held before the next line replaces it; reading
 * `foundationGround.of` inside the new one would call itself without end.
 */
const modelGround = foundationGround.of;
foundationGround.of = (w, storey, pads) => groundLookup(w, storey, pads) ?? modelGround(w, storey, pads);
onGround.push((w) => void syncFoundations(w));

/**
 * Margin and depth are in mm. Slope is run over rise, so 2 means two across for one of height.
 */
export const PAD_DEFAULTS = { margin: 600, depth: 200, slope: 2 };

export interface PadSpec {
  level: string; // GlobalId
  seed: Point; // inside the building, in the level's plan
  margin?: number;
  depth?: number;
  slope?: number;
}

/**
 * Both ends of the range are allowed. NaN fails both comparisons and is refused as well.
 */
const checkSlope = (slope: number) => (slope >= PAD_SLOPES[0] && slope <= PAD_SLOPES[1] ? slope : refuse('res.err.padslope'));

/**
 * Tests the corners of the outline grown by the margin, in world plan; one corner without an
 * elevation is enough to say no.
 */
const liesOn = (terrain: Terrain, { poly }: PadShape): boolean => {
  const ground = groundSurface(terrain);
  return poly.every(([x, y]) => ground.elevationAt(x, y) !== null);
};

/**
 * Everything that can be refused is settled before an element is made. The ground is rebuilt last,
 * after the pad's fields are written.
 */
export const placePad = ({ level, seed, ...given }: PadSpec) =>
  op((w) => {
    needsGround(w);
    const terrain = readTerrain(w) ?? refuse('res.err.noterrain');
    const fields = { ...PAD_DEFAULTS, ...given };
    checkSlope(fields.slope);
    const shape = padShape(w, { level, seed, ...fields }) ?? refuse('model.err.nobuilding2');
    if (!liesOn(terrain, shape)) refuse('res.err.padoff');
    // a building has one pad
    const before = readPads(w).find((pad) => pad.level === level && padShape(w, pad)?.outline.join() === shape.outline.join());
    // The match is on the building's outline, not the grown one, so another margin or another seed
    // in the same building updates the existing pad and keeps its id.
    const id = before?.id ?? addToSite(w, { className: 'IFCGEOGRAPHICELEMENT', name: t('res.pad'), objectType: 'BuildingPad', predefined: 'USERDEFINED' }).id;
    w.upsertPset(id, PAD_PSET, fieldRows(w, PAD_FIELDS, { level, seedX: seed[0], seedY: seed[1], ...fields }));
    rebuildTerrain(w);
    return { id, ids: [id] };
  });

export const changePad = (guid: string, { margin, depth, slope }: { margin?: number; depth?: number; slope?: number }) =>
  op((w) => {
    const pad = readPads(w).find((each) => each.guid === guid) ?? refuse('model.err.gone');
    const { id } = pad;
    const terrain = readTerrain(w);
    // Only a growing margin needs the test: from 600 to 800 it is made, from 600 to 400 not. Where
    // the building is gone, the shape is null and the test is skipped.
    const wider = margin !== undefined && margin > pad.margin ? padShape(w, { ...pad, margin }) : null;
    if (terrain && wider && !liesOn(terrain, wider)) refuse('res.err.padoff');
    const given = <T>(value: number | undefined, fits: boolean, row: T) => (value !== undefined && Number.isFinite(value) && fits ? row : {});
    w.upsertPset(id, PAD_PSET, fieldRows(w, PAD_FIELDS, {
      ...given(margin, margin! >= 0, { margin }),
      ...given(depth, true, { depth }),
      ...given(slope, true, { slope: slope === undefined ? 0 : checkSlope(slope) }),
    }));
    rebuildTerrain(w);
    return { id, ids: [id] };
  });

/**
 * Unknown GUIDs are passed over. Several pads go in one step with a single rebuild, and when none
 * is found nothing is written.
 */
export const removePads = (guids: readonly string[]) =>
  op((w) => {
    const gone = readPads(w).filter(({ guid }) => guids.includes(guid));
    if (gone.length) w.dropProduct(gone.map(({ id }) => id));
    if (gone.length) rebuildTerrain(w);
    return { id: null, ids: [] };
  });
