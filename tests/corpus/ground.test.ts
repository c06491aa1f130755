/// A survey of civil engineers becomes the ground of a building: ditches beside a railway, in map coordinates.

import { readFileSync } from 'node:fs';
import { describe, expect, test } from 'vitest';
import { openBuilding } from '../../bim/building/sample-building';
import { readLandXml } from '../../bim/site/terrain/landxml';
import { groundSpec, placeOf } from '../../bim/site/terrain/make-ground';
import { groundLookup, placeTerrain, readTerrain } from '../../bim/site/terrain/terrain';
import { dataFolder, hasData } from './data';

// Reads a survey, places it on a sample building through the editor and reads the terrain back
// from the model. The transform of placeOf ties both ends together: it goes into the ground that
// is made, and it gives the point at which the result is looked up.
describe.runIf(hasData)('LandXML', () => {
  test('the ditches come to the building, with the triangles that they have', async () => {
    const { surfaces, unitMm, code } = readLandXml(readFileSync(`${dataFolder}landxml/drainage-system.xml`, 'utf8'));
    // Faces are a flat list with three entries to a triangle, hence the division by 3.
    expect([surfaces.length, surfaces[0].pts.length, surfaces[0].faces.length / 3, code]).toEqual([1, 2309, 4036, 3878]);
    const { editor, w } = await openBuilding([0]);
    const survey = { ...surfaces[0], source: 'landxml', unitMm, code };
    const place = placeOf(w(), survey, unitMm, [5000, 4000], null);
    expect(place.how).toBe('moved');
    editor.modelChange(placeTerrain(groundSpec(survey, place, unitMm, 50_000, 500)));
    const ground = groundLookup(w(), null)!;
    const [first] = survey.pts.map(place.to);
    // With 0 digits the height has to agree within half a unit.
    expect(ground([first.x, first.y])).toBeCloseTo(first.z, 0);
    expect(readTerrain(w())).toMatchObject({ source: 'landxml', read: 2309, kept: 2309, cut: 0, fill: 0 });
  });
});
