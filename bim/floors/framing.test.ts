/*
 * Checks how joists and beams with blocks are laid out in a floor, how a frame is kept in the
 * model, and how an opening for headroom follows the surface that needs it. The layout functions
 * are called directly with plain outlines, so their expected numbers can be worked out by hand.
 * The tests that store something commit to a fresh building with levels at 0 and 3000 and read the
 * floor back.
 */
import { beforeEach, describe, expect, test } from 'vitest';
import type { Point } from '../../base/plane';
import { readLevels } from '../model/levels';
import { quantity } from '../write/quantities';
import { openBuilding, type SampleBuilding } from '../building/sample-building';
import { bbCut, bbLayout, cleanBB, laid, type Bay, type BeamBlock } from './beam-block';
import { readDrawnFloors } from './drawn-floors';
import { changeDrawnFloor, placeDrawnFloor } from './floor-ops';
import { cleanFrame, FRAME_PSET, FRAME_QTO, joistLines, startFloor } from './framing';
import { dropCuts, scanCuts, syncCut, type CutRequest } from './headroom';
import { clipLine } from './line-clip';

const rect = (x0: number, y0: number, x1: number, y1: number): Point[] => [[x0, y0], [x1, y0], [x1, y1], [x0, y1]];
let house: SampleBuilding;
const commit = (operation: Parameters<SampleBuilding['editor']['modelChange']>[0]) => house.editor.modelChange(operation);
const floor = () => readDrawnFloors(house.w())[0];
beforeEach(async () => {
  house = await openBuilding([0, 3000]);
});

describe('joists', () => {
  test('stand at both edges, at their spacing between, and never two in one place', () => {
    // at 400 the tenth would stand at 3600, where the last one is
    const ys = joistLines(rect(0, 0, 5000, 3640), [], { spacing: 400, direction: 0, width: 45 }).map(([a]) => a[1]);
    // The outer joists stand half their 45 mm inside the edges, at 22.5 and 3617.5. One at 3600
    // would be only 17.5 from the last and overlap it, so it is left out.
    expect(ys).toEqual([22.5, 400, 800, 1200, 1600, 2000, 2400, 2800, 3200, 3617.5]);
  });

  // Joists look the same after half a turn, so directions are brought to 0 up to 180: -30 becomes
  // 150 and 365 becomes 5.
  test.each([[-30, 150], [180, 0], [365, 5]])('a direction of %i° is %i°', (direction, clean) =>
    expect(cleanFrame({ construction: 'framed', direction })).toMatchObject({ direction: clean }),
  );

  test('a frame is kept with its floor and taken off again', () => {
    const { frame, thickness } = startFloor('framed', true, rect(0, 0, 5000, 3000));
    commit(placeDrawnFloor({ storey: house.levels()[0].guid, points: rect(0, 0, 5000, 3000), frame, thickness }));
    // joists span the short way
    expect(floor()).toMatchObject({ thickness: 262, frame: { construction: 'framed', direction: 90, spacing: 400 } });
    commit(changeDrawnFloor(floor().guid, { frame: null }));
    expect(floor().frame).toBeNull();
    // Taking the frame off leaves the property set in place, now naming concrete, while the floor
    // reads back without a frame.
    expect(house.w().readPset(floor().id, FRAME_PSET)?.Construction).toBe('concrete');
  });
});

describe('beams and blocks', () => {
  // cleanBB fills in whatever is not given, so the numbers below rest on its defaults.
  const frame = cleanBB({ construction: 'beamblock' }) as BeamBlock;

  test('lie a block apart, with cut blocks in what is left', () => {
    // beams at 50, 590, 1130 and 1670; the last strip is 280 wide
    const layout = bbLayout(rect(0, 0, 4300, 2000), [], frame);
    // Four beams of 4300 make 17,200. The three full strips hold 20 whole blocks each, and the
    // narrow last strip holds the 20 cut ones.
    expect(layout).toMatchObject({ beamCount: 4, beamLength: 17_200, blocksWhole: 60, blocksCut: 20, toppingVolume: 4300 * 2000 * 65 });
    // Beams 100 wide at steps of 540 leave 440 clear. The last beam ends at 1720, so 280 remains
    // up to the edge at 2000, with a beam on its low side only.
    expect(layout.bays.map(({ clear, beam }) => [Math.round(clear), beam])).toEqual([[440, undefined], [440, undefined], [440, undefined], [280, 'low']]);
  });

  test('a strip wider than a block holds one row against its beam', () => {
    // A strip along x with its beam at y = 0, so the one row of blocks is expected to start there.
    const bay = (clear: number): Bay => ({ poly: rect(0, 0, 1000, clear) as Bay['poly'], kind: 'blocks', beam: 'low', clear });
    expect(laid(bay(900), 440)).toEqual(rect(0, 0, 1000, 440));
    expect(laid(bay(400), 440)).toEqual(rect(0, 0, 1000, 400));
  });

  test('a section passes through beams and blocks in turn, but not through an opening', () => {
    // The section runs up the line x = 1500, which meets the opening between y = 200 and 400. That
    // splits the first strip of blocks, 100 to 540, into two pieces and leaves the beams alone.
    const cut = bbCut(rect(0, 0, 4300, 1180), [rect(1000, 200, 2000, 400)], frame, [1500, 0], [0, 1]);
    expect(cut.floor).toEqual([[0, 200], [400, 1180]]);
    expect(cut.beams).toEqual([[0, 100], [540, 640], [1080, 1180]]);
    expect(cut.blocks).toEqual([[100, 200], [400, 540], [640, 1080]]);
  });

  test('its figures stand with the floor', () => {
    commit(placeDrawnFloor({ storey: house.levels()[0].guid, points: rect(0, 0, 4300, 2000), frame, thickness: 215 }));
    expect(quantity(house.w(), floor().id, FRAME_QTO, 'BeamCount', 'count')).toBe(4);
    expect(floor().frame).toEqual(frame);
    // A start of 0 must survive and not be taken for a missing value. The catalogue text is cut to
    // 80 characters.
    expect(cleanBB({ construction: 'beamblock', start: 0, catalogue: 'x'.repeat(100) })).toMatchObject({ start: 0, catalogue: 'x'.repeat(80) });
  });
});

test('a line that touches a corner, or is inside for less than a millimetre, is not in the floor', () => {
  expect(clipLine([0, 10], 1, 0, [[[0, 0], [5, 10], [10, 0]]])).toEqual([]);
  // At 9.6 the triangle is only 0.4 wide, below the millimetre that counts as inside. The line at
  // 10 above just touches its tip.
  expect(clipLine([0, 9.6], 1, 0, [[[0, 0], [5, 10], [10, 0]]])).toEqual([]);
});

test('a rising surface opens the floor above where headroom ends, and the opening goes with its owner', () => {
  commit(placeDrawnFloor({ storey: house.levels()[1].guid, points: rect(0, 0, 6000, 4000), thickness: 200 }));
  const levels = readLevels(house.w());
  // a ramp 5 m long that rises 3 m: above 800 mm it comes closer than 2 m to the slab's underside at 2800
  const surface = (above: number) => [rect((above / 3000) * 5000, 1000, 5000, 2000)];
  // The owner is padded to 22 characters, the length of a GlobalId in IFC.
  const request: CutRequest = {
    owner: 'ramp'.padEnd(22, '0'), set: 'Orvane_RampCut', prop: 'Ramp', name: 'Headroom', storey: levels[0].id, levels, targets: [levels[1]], headroom: 2000, surface,
  };
  const sync = (change: Partial<CutRequest> = {}) => house.w().run((w) => ({ count: syncCut(w, { ...request, ...change }) })).count;
  const cuts = () => scanCuts(house.w(), [['Orvane_RampCut', 'Ramp']]);
  // The second run finds the opening already right and changes nothing, so syncing again and again
  // adds no duplicates.
  expect([sync(), sync()]).toEqual([1, 0]);
  // The ramp reaches 800 after 800 / 3000 × 5000 = 1333 along its length, and the opening runs
  // from there to its end.
  expect(cuts()[0].points.map(([x]) => Math.round(x))).toEqual([1333, 5000, 5000, 1333]);
  expect(cuts()[0].host).toBe(floor().id);
  // More headroom moves the start of the opening down the ramp, to 700 / 3000 × 5000 = 1167. The
  // cut is replaced, not reshaped, so two changes are counted.
  expect(sync({ headroom: 2100 })).toBe(2); // one made, one dropped
  expect(house.w().run((w) => ({ count: dropCuts(w, cuts(), new Set()) })).count).toBe(1);
  expect(cuts()).toEqual([]);
});
