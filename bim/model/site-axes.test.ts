/*
 * Checks the change from a storey's plan to the site's axes with a site that is both moved and
 * turned, so that a wrong order of the two would show.
 */
import { expect, test } from 'vitest';
import { guid, HOUSE, openIfc } from '../write/sample-model';
import { ModelWriter } from '../write/writer';
import { planToSite } from './site-axes';

// the site lies 10 m to the east and is turned by 90 degrees
const SITE = `
#60=IFCCARTESIANPOINT((10.,0.,0.));
#61=IFCDIRECTION((0.,1.,0.));
#62=IFCAXIS2PLACEMENT3D(#60,#8,#61);
#63=IFCLOCALPLACEMENT($,#62);
#64=IFCSITE('${guid('site')}',$,'Site',$,$,#63,$,$,.ELEMENT.,$,$,$,$,$);`;

test('plan points come into the site’s axes, and a model without a site refuses', async () => {
  const { api, mid } = await openIfc(HOUSE + SITE);
  // [10000, 3000] is 3000 along world y from the site's origin, and that is the site's x axis.
  expect(planToSite(new ModelWriter(null, api, mid), 12, [[10000, 3000], [9000, 0]]).map((p) => p.map(Math.round))).toEqual([[3000, 0], [0, 1000]]);
  const bare = await openIfc(HOUSE);
  expect(() => planToSite(new ModelWriter(null, bare.api, bare.mid), 12, [])).toThrow();
});
