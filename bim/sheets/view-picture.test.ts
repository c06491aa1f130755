/*
 * Checks the pure steps behind a picture of a view: finding the view from words, ordering a
 * region's corners and cutting the SVG frame. The fixtures are plain records, so no model or
 * canvas is needed. Only the last test draws, using `toSvg` on an empty page to prove that its
 * frame is one `cropSvg` can find.
 */
import { describe, expect, it } from 'vitest';
import { toSvg } from '../../formats/pdf/svg';
import { cleanRegion, cropSvg, matchName, resolveView, type ViewNames } from './view-picture';

const named = (...names: string[]) => names.map((name, i) => ({ name, ref: `ref${i}x`, title: '' }));
const names: ViewNames = { levels: named('Level 1', 'Level 10'), sections: named('Section A'), elevations: named('North', 'East'), sheets: [{ name: 'A-101', ref: 'sheet-1', title: 'Ground floor', number: 'A-101' }] };

describe('a view asked for in words', () => {
  it('is the one that is called so, or the only one that fits', () => {
    expect(matchName(names.levels, 'level 1')?.name).toBe('Level 1');
    // "evel 1" sits in both levels, so it settles nothing; a ref counts only when given whole.
    expect([matchName(names.levels, 'evel 1'), matchName(names.levels, 'ref'), matchName(names.levels, '')]).toEqual([null, null, null]);
    expect(resolveView({ sheet: 'ground' }, names, null).entry.ref).toBe('sheet-1');
    // An empty name counts as not given, so the plan on screen is taken.
    expect(resolveView({ level: '' }, names, 'ref1x').entry.name).toBe('Level 10');
  });

  it.each([
    [{ level: 'Level 1', sheet: 'A-101' }, 'Name one view: level, section, elevation or sheet (got level and sheet).'],
    [{}, 'No plan is on screen'],
    [{ elevation: 'Up' }, 'No elevation called "Up". The elevations that exist: North, East.'],
  ])('%j is told: %s', (request, message) => expect(() => resolveView(request, names, null)).toThrow(message));
});

it('a region has its corners in any order, and an area', () => {
  expect(cleanRegion([10, 20, 0, 0])).toEqual({ x0: 0, y0: 0, x1: 10, y1: 20 });
  expect(cleanRegion(undefined)).toBeNull();
  expect(() => cleanRegion([1, 0, 1, 5])).toThrow('no area');
  expect(() => cleanRegion([1, 0, 'a', 5])).toThrow('four numbers');
});

it('the drawing is cut with y running up', () => {
  const svg = toSvg({ w: 100, h: 50, items: [] });
  // SVG runs y downwards: the top edge at 20 becomes 50 - 20 = 30.
  expect(cropSvg(svg, 50, { x0: 10, y0: 0, x1: 30, y1: 20 }, 200, 200)).toContain('width="200" height="200" viewBox="10 30 20 20"');
  expect(() => cropSvg('<svg>', 50, { x0: 0, y0: 0, x1: 1, y1: 1 }, 1, 1)).toThrow('shape');
});
