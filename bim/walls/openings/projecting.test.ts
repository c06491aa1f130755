/*
 * Holds projecting windows and sunshades to worked dimensions, from footprint through refusal and
 * fitting to the placed solids. Most cases share one 1200 mm square opening, so the expected
 * limits follow from that width.
 */
import { describe, expect, test } from 'vitest';
import { distance, type Point } from '../../../base/plane';
import { filled, fitProject, grown, projectSolids, refusal, ring, tidy } from './projecting';
import { cleanShade, shadeSolids } from './shades';

const size = { width: 1200, height: 1200 };

describe('windows that stand out', () => {
  test('a bay at 90 degrees is a box, a bow as deep as half its width is half a circle', () => {
    expect(ring(filled({ kind: 'bay', angle: 90, out: 450 })!, 1200)).toEqual(ring(filled({ kind: 'box' })!, 1200));
    const bow = ring(filled({ kind: 'bow', out: 600 })!, 1200);
    expect(bow).toHaveLength(6);
    // Radius and depth are both 600, so five panes share 180 degrees and each chord is 2 * 600 *
    // sin(18°).
    for (const [i, p] of bow.slice(1).entries()) expect(distance(bow[i], p)).toBeCloseTo(1200 * Math.sin(Math.PI / 10), 6);
  });

  test.each([
    [{ kind: 'tower' }, { why: 'kind' }],
    [{ kind: 'box', frame: 10 }, { why: 'frame', min: 30, max: 150 }],
    [{ kind: 'bay', out: 600 }, { why: 'front', max: 450 }],
    [{ kind: 'bow', out: 700 }, { why: 'bow', max: 600 }],
    [{ kind: 'bow', out: 300, panes: 9 }, { why: 'side', need: 220 }],
    [{ kind: 'bay', out: 400 }, null],
  ])('%j is refused for %j', (raw, expected) => {
    const found = refusal(raw, size);
    // A bay's limit comes through a tangent, (1200 - 300) / 2 * tan(45°), which floating point may
    // leave just off 450.
    if (found?.max) found.max = Math.round(found.max);
    expect(found).toEqual(expected);
  });

  test('what does not fit is brought down to what does', () => {
    // Nine panes are about 154 mm wide, under the needed 2 * 60 + 100; six are the first to pass,
    // at about 231.
    expect(fitProject({ kind: 'bow', out: 300, panes: 9 }, size)).toMatchObject({ project: { panes: 6 }, cut: true });
    // Half of 280 is 140, below the least depth of 150, so no pane count helps.
    expect(fitProject({ kind: 'bow' }, { width: 280, height: 1200 })).toEqual({ project: null, cut: true });
    expect(fitProject({ kind: 'tower' }, size)).toEqual({ project: null, cut: false });
  });

  test('its boards stand past it on all sides', () => {
    expect(grown([[0, 0], [0, 400], [1200, 400], [1200, 0]], 50, 1200)).toEqual([[-50, 0], [-50, 450], [1250, 450], [1250, 0]]);
    expect(tidy([[0, 0], [5, 0], [10, 0], [10, 10], [0, 10]])).toEqual([[0, 0], [10, 0], [10, 10], [0, 10]]);
    const ys = projectSolids({ kind: 'box', out: 400 }, { ...size, face: 'right' }, 200).flatMap((solid) => ('poly' in solid ? solid.poly.map(([, y]: Point) => y) : []));
    // Facing right negates y: the boards reach -(100 + 400 + 50), and the seat stops 1 mm short of
    // the inner face at 100.
    expect([Math.min(...ys), Math.max(...ys)]).toEqual([-550, 99]);
  });
});

test('sunshades: what is out of range starts afresh, fins stand beside the window', () => {
  expect(cleanShade({ kind: 'louvres', blade: -5, tilt: 90, latitude: 52 })).toEqual({ kind: 'louvres', blade: 150, spacing: 150, standoff: 100, thickness: 20, tilt: 0, latitude: 52 });
  expect(cleanShade({ kind: 'awning' })).toBeNull();
  const fins = shadeSolids({ kind: 'fins', count: 3 }, { ...size, face: 'left' }, 200);
  expect(fins.map((fin) => ('section' in fin ? [fin.x0, fin.x1] : []))).toEqual([[-50, 0], [575, 625], [1200, 1250]]);
});
