/*
 * Holds the steel tables against the code that computes from them. Two tests sweep every row of
 * every family, comparing computed mass with published mass and drawn outline with box and area;
 * the others pin down name lookup and a few single values.
 */
import { expect, test } from 'vitest';
import { boxOf as boxRound, polygonArea } from '../../../base/plane';
import { boxOf, exactArea, familyRows, findSection, massOf, outline, roundedRect, sectionFamilies, sectionLabel, STEEL_DENSITY, type SteelSection } from './sections';

const all = sectionFamilies().flatMap(({ id }) => familyRows(id));

test('published masses agree with the sizes', () => {
  // tubes and pipes of the American tables are published with their nominal wall, angles have round toes
  const allowed = ({ family }: SteelSection) => (family === 'HSS' || family === 'Pipe' ? 0.08 : 0.04);
  const wrong = all.filter((section) => {
    // Uses exactArea and not massOf, which would return the published mass and compare it with
    // itself. An area of 1000 mm² gives 7.85 kg/m.
    const mass = (exactArea(section) * STEEL_DENSITY) / 1e6;
    return section.massPub !== undefined && Math.abs(mass / section.massPub - 1) > allowed(section);
  });
  // Comparing a list with an empty one names all the rows that are off in one run.
  expect(wrong.map((section) => `${section.name} ${((exactArea(section) * STEEL_DENSITY) / 1e6).toFixed(1)} for ${section.massPub!.toFixed(1)}`)).toEqual([]);
});

// Table names match first, whatever their case; the rest go through the British spellings.
// SHS100x5 has its side doubled, and L becomes EA or UEA by whether its legs are equal.
test.each([
  ['305x165x40 UB', 'UB305x165x40'], ['ub305X165X40', 'UB305x165x40'], ['L100x100x10', 'EA100x100x10'], ['L100x75x8', 'UEA100x75x8'], ['SHS100x5', 'SHS100x100x5'],
  ['HFSHS100×100×5.0', 'SHS100x100x5'], ['HFRHS200X100X8', 'RHS200x100x8'], ['W10X49', 'W10x49'], ['UC203x203x46', 'UC203x203x46'], ['Pipe1-1/2STD', 'Pipe1-1/2STD'],
  ['C10x15.3', 'C10x15.3'], ['HSS4x4x1/4', 'HSS4x4x1/4'], ['L3x3x1/4', 'L3x3x1/4'], ['XYZ100', undefined], ['100X50', undefined],
])('%s is found as %s', (written, name) => expect(findSection(written)?.name).toBe(name));

test('outlines have the size, the area and the turn of their section', () => {
  for (const section of all) {
    // Sixteen steps keep the area lost between arc and chord well inside the tolerance.
    const [outer, ...holes] = outline(section, 16);
    const { x0, y0, x1, y1 } = boxRound(outer);
    const { width, depth } = boxOf(section);
    expect([x1 - x0, y1 - y0, x0 + x1, y0 + y1].map((value) => Math.round(value * 1e6) / 1e6 || 0), section.name).toEqual([width, depth, 0, 0].map((value) => Math.round(value * 1e6) / 1e6));
    // The areas are signed, so a plain sum takes the holes off.
    const area = [outer, ...holes].reduce((sum, loop) => sum + polygonArea(loop), 0);
    // holes run clockwise, and fillets of channels and angles are not part of their area
    expect(Math.abs(area / exactArea(section) - 1), section.name).toBeLessThan(section.kind === 'C' || section.kind === 'L' ? 0.06 : 0.01);
  }
});

test('areas, masses and labels', () => {
  expect(exactArea(findSection('UPN50')!)).toBe(712);
  expect(exactArea({ kind: 'PL', t: 10, b: 200 })).toBe(2000);
  expect(massOf(findSection('SHS100x100x5')!)).toBeCloseTo(14.7, 1);
  // Four corners of 4 + 1 points each.
  expect(roundedRect(100, 50, 10, 4)).toHaveLength(20);
  expect(sectionLabel('UB305x165x40')).toBe('305 × 165 × 40');
});
