/// The IFC engine in a real page: workers read and mesh while the page stays answerable, and give the same
/// as the page itself would.

import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { openApp } from './harness';

/// Walls side by side, each with an opening; enough text that several workers are started.
function rows(count: number): string {
  // The index is put in front of the digits, not added: wall 1 stands at x 1234.5 and wall 12 at
  // 12234.5, so each is 1000 further on, exactly the length of a wall. In y they step by 7, which
  // gives 14.25 for wall 2.
  const walls = Array.from({ length: count }, (_, i) => {
    // Each wall has ten numbers to itself: #100 to #105 for the first, #110 to #115 for the
    // second. The shared records further down stay below 100, so the two never meet.
    const id = 100 + i * 10;
    return `#${id}=IFCWALL('w${i}',$,'Wall ${i}',$,$,#${id + 1},#12,$,$);
#${id + 1}=IFCLOCALPLACEMENT($,#${id + 2});
#${id + 2}=IFCAXIS2PLACEMENT3D(#${id + 3},$,$);
#${id + 3}=IFCCARTESIANPOINT((${i}234.5,${i * 7}.25,0.));
#${id + 4}=IFCOPENINGELEMENT('o${i}',$,$,$,$,#${id + 1},#22,$,$);
#${id + 5}=IFCRELVOIDSELEMENT('v${i}',$,$,$,#${id},#${id + 4});
/* ${'x'.repeat(400)} */`;
  });
  // Walls and openings share one shape each, #12 and #22. The opening is 400 wide and deep and
  // 2000 high, so it goes right through the 200 thick wall and leaves 500 above it. The project's
  // name has letters beyond ASCII, which must survive the reading.
  return `ISO-10303-21;
HEADER;
FILE_DESCRIPTION((''),'2;1');
FILE_NAME('','',(''),(''),'','','');
FILE_SCHEMA(('IFC4'));
ENDSEC;
DATA;
#1=IFCPROJECT('p',$,'Häuser 東',$,$,$,$,(#4),#2);
#2=IFCUNITASSIGNMENT((#3));
#3=IFCSIUNIT(*,.LENGTHUNIT.,.MILLI.,.METRE.);
#4=IFCGEOMETRICREPRESENTATIONCONTEXT($,'Model',3,1.E-5,#5,$);
#5=IFCAXIS2PLACEMENT3D(#6,$,$);
#6=IFCCARTESIANPOINT((0.,0.,0.));
#7=IFCDIRECTION((0.,0.,1.));
#10=IFCRECTANGLEPROFILEDEF(.AREA.,$,$,1000.,200.);
#11=IFCEXTRUDEDAREASOLID(#10,#5,#7,2500.);
#12=IFCPRODUCTDEFINITIONSHAPE($,$,(#13));
#13=IFCSHAPEREPRESENTATION(#4,'Body','SweptSolid',(#11));
#20=IFCRECTANGLEPROFILEDEF(.AREA.,$,$,400.,400.);
#21=IFCEXTRUDEDAREASOLID(#20,#5,#7,2000.);
#22=IFCPRODUCTDEFINITIONSHAPE($,$,(#23));
#23=IFCSHAPEREPRESENTATION(#4,'Body','SweptSolid',(#21));
${walls.join('\n')}
ENDSEC;
END-ISO-10303-21;
`;
}

/// As a web server sends the page that knows nothing of shared memory.
async function plainServer(page: Page): Promise<void> {
  // The answer is passed on unchanged but for one header. Without it the browser does not isolate
  // the page, and shared memory is not to be had there.
  await page.route('**/*', async (route) => {
    const response = await route.fetch();
    const { 'cross-origin-embedder-policy': _, ...headers } = response.headers();
    await route.fulfill({ response, headers });
  });
}

// Each row gives its label, whether the page should be isolated, and what is done to the page
// beforehand. The isolation is checked as well, so the second case cannot quietly run like the
// first.
test.each([
  ['with shared memory', true, undefined],
  ['without it', false, plainServer],
])('workers read and mesh as the page does, while it stays answerable: %s', async (_, common, prepare) => {
  const { page } = await openApp({ toy: 'ifc', desktop: false, prepare });
  const { apart, here, state, ticks, isolated, name } = await page.evaluate(async (text) => {
    const { IfcAPI } = ifc.engine;
    // The text sits at the front, and the rest of the 30 million bytes stays filled with spaces.
    const bytes = new Uint8Array(30e6).fill(32); // several workers are worth their while
    new TextEncoder().encodeInto(text, bytes);
    let ticks = 0;
    // The timer can count only while the page's own thread is free, so a reading that blocked it
    // would leave the count near zero. It is stopped before the page reads by itself, which would
    // spoil the count.
    const timer = setInterval(() => ticks++, 5);
    const read = async (worker: boolean) => {
      const api = await new IfcAPI().Init();
      const mid = api.AdoptModel(await ifc.openIfcAsync(bytes, { worker }), { COORDINATE_TO_ORIGIN: true });
      const pieces: string[] = [];
      await ifc.streamPieces(api, mid, {
        workers: worker ? 3 : 0,
        // A piece becomes one string with its ids and its full geometry. Comparing the two lists
        // thus checks every number, and also that the pieces come in the same order.
        onPieces: (some) => pieces.push(...some.map(({ id, index, total, pos, nrm, idx }) => [id, index, total, pos.join(), nrm.join(), idx.join()].join('|'))),
      });
      return { pieces, name: api.GetLine(mid, 1)?.Name };
    };
    const { pieces: apart, name } = await read(true);
    // Taken before the second reading, so it tells how the first one was done.
    const state = ifc.ifcWorkerState();
    clearInterval(timer);
    return { apart, here: (await read(false)).pieces, state, ticks, isolated: crossOriginIsolated, name };
  }, rows(300));
  expect(isolated).toBe(common);
  expect(name).toMatchObject({ value: 'Häuser 東' });
  expect(state).toBe('worker');
  // One piece for each wall: the openings are cut out of the walls and bring no pieces of their
  // own.
  expect(apart).toHaveLength(300);
  expect(apart).toEqual(here);
  expect(ticks).toBeGreaterThan(3);
});

test('a property that is added is there when the saved file opens again', async () => {
  const { page } = await openApp({ toy: 'ifc', desktop: false });
  const shown = await page.evaluate(async (text) => {
    const { IfcAPI, ...W } = ifc.engine;
    const api = await new IfcAPI().Init();
    const mid = api.AdoptModel(await ifc.openIfcAsync(new TextEncoder().encode(text)));
    const wall = api.GetLineIDsWithType(mid, W.IFCWALL).get(0);
    const property = api.CreateIfcEntity(mid, W.IFCPROPERTYSINGLEVALUE, 'FireRating', null, api.CreateIfcType(mid, W.IFCLABEL, 'REI 90'), null);
    // The property sits inside the set, and the set inside the relation. Only the relation is
    // handed to WriteLine below, so what hangs in it has to be written along with it.
    const set = api.CreateIfcEntity(mid, W.IFCPROPERTYSET, 'set', null, 'Pset_WallCommon', null, [property]);
    api.WriteLine(mid, api.CreateIfcEntity(mid, W.IFCRELDEFINESBYPROPERTIES, 'rel', null, null, null, [{ type: 5, value: wall }], set));

    // The saved bytes are opened as a second model and asked under its own id, so the answer
    // cannot come from the model that was changed.
    const again = api.AdoptModel(await ifc.openIfcAsync(api.file(mid).save(), { transfer: true }));
    const relation = api.GetLine(again, api.GetLineIDsWithType(again, W.IFCRELDEFINESBYPROPERTIES).get(0), true);
    return JSON.stringify(relation?.RelatingPropertyDefinition);
  }, rows(1));
  expect(shown).toContain('"REI 90"');
});

test('a worker that dies fails what it was asked, and one that cannot start is done without', async () => {
  const prepare = (script: string) => ({
    toy: 'ifc',
    desktop: false,
    prepare: (page: Page) =>
      page.addInitScript((code) => {
        // This runs before the page's own scripts. From then on a new Worker ignores what it was
        // given and runs the test's script from a data address.
        const Own = Worker;
        globalThis.Worker = class extends Own {
          constructor() {
            super(`data:text/javascript,${encodeURIComponent(code)}`);
          }
        };
      }, script),
  });
  const open = async (script: string) => {
    const { page, errors } = await openApp(prepare(script));
    // Success and failure both end as a string: the state and whether more than five records were
    // read, or else the message of the error.
    const result = await page.evaluate(
      (text) => ifc.openIfcAsync(new TextEncoder().encode(text)).then(({ ix }) => `${ifc.ifcWorkerState()} ${ix.count > 5}`, (error: Error) => error.message),
      rows(1),
    );
    errors.length = 0; // the worker's own
    return result;
  };
  // The first worker reports that it is ready and throws at its first message, so the request
  // fails with that message. The second throws before it is ready, and the page reads the file
  // itself.
  expect(await open("postMessage({ kind: 'ready', id: 0 }); onmessage = () => { throw new Error('out of memory'); }")).toContain('out of memory');
  expect(await open("throw new Error('not here')")).toBe('main true');
});
