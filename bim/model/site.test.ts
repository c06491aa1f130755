/*
 * Checks how a site's latitude, longitude and north are read from a minimal file.
 */
import { expect, test } from 'vitest';
import { openIfc } from '../write/sample-model';
import { siteOf } from './site';

// -33 degrees and -30 minutes make -33.5, and the direction (3, 4) has length 5, giving [0.6,
// 0.8]. A missing angle becomes NaN, which fails the range check.
test.each([
  ['south and east', '(-33,-30,0)', '(151,15,0)', { lat: -33.5, lon: 151.25, north: [0.6, 0.8] }],
  ['without a latitude', '$', '(151,15,0)', null],
  ['beyond the pole', '(95,0,0)', '(151,15,0)', null],
])('where a site lies: %s', async (_, lat, lon, place) => {
  const { api, mid } = await openIfc(`#1=IFCSITE('0000000000000000000001',$,$,$,$,$,$,$,.ELEMENT.,${lat},${lon},120.,$,$);
#2=IFCGEOMETRICREPRESENTATIONCONTEXT($,'Model',3,1.E-05,$,#3);
#3=IFCDIRECTION((3.,4.));`);
  const found = siteOf(api, mid);
  if (place) expect(found).toMatchObject(place);
  else expect(found).toBeNull();
});
