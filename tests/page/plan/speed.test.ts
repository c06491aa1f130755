/// A storey with 2,000 walls stays as quick as a small one.

import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { draw } from './draws';

/// 40 by 24 rooms, each with two walls of its own.
function office(): string {
  const lines: string[] = [];
  // Adds one numbered line and returns its number, since push gives the new length. A line can
  // therefore refer only to lines added before it.
  const line = (text: string) => lines.push(`#${lines.length + 1}=${text};`);
  // The count of lines so far, padded to the 22 characters of an IFC GlobalId. It is read before
  // its own line is added, so it stays unique as long as a line asks for only one.
  const guid = () => `'${String(lines.length).padStart(22, '0')}'`;
  const origin = line('IFCCARTESIANPOINT((0.,0.,0.))');
  const axes = line(`IFCAXIS2PLACEMENT3D(#${origin},$,$)`);
  const up = line('IFCDIRECTION((0.,0.,1.))');
  const context = line(`IFCGEOMETRICREPRESENTATIONCONTEXT($,'Model',3,1.E-05,#${axes},$)`);
  const unit = line('IFCSIUNIT(*,.LENGTHUNIT.,.MILLI.,.METRE.)');
  const units = line(`IFCUNITASSIGNMENT((#${unit}))`);
  const project = line(`IFCPROJECT(${guid()},$,'Office',$,$,$,$,(#${context}),#${units})`);
  const place = line(`IFCLOCALPLACEMENT($,#${axes})`);
  const building = line(`IFCBUILDING(${guid()},$,'Office',$,$,#${place},$,$,.ELEMENT.,$,$,$)`);
  const storey = line(`IFCBUILDINGSTOREY(${guid()},$,'Ground floor',$,$,#${place},$,$,.ELEMENT.,0.)`);
  line(`IFCRELAGGREGATES(${guid()},$,$,$,#${project},(#${building}))`);
  line(`IFCRELAGGREGATES(${guid()},$,$,$,#${building},(#${storey}))`);
  const directions = ['1.,0.,0.', '0.,1.,0.'].map((d) => line(`IFCDIRECTION((${d}))`));
  // Two bodies, 4 m and 3 m long, serve all the walls. The profile is centred at half the length,
  // so a wall begins at its placement and runs along its own x axis. The point after each number
  // makes it a real, as the format asks.
  const shapes = [4000, 3000].map((length) => {
    const middle = line(`IFCCARTESIANPOINT((${length / 2}.,0.))`);
    const centred = line(`IFCAXIS2PLACEMENT2D(#${middle},$)`);
    const profile = line(`IFCRECTANGLEPROFILEDEF(.AREA.,$,#${centred},${length}.,150.)`);
    return line(`IFCEXTRUDEDAREASOLID(#${profile},#${axes},#${up},2800.)`);
  });
  const walls: number[] = [];
  for (let i = 0; i < 2000; i++) {
    // Two walls in turn belong to one room: the even one runs along x, the odd one along y. For i
    // = 83 the room is 41 and the way 1, so the wall starts at 4000, 3000 and is 3 m long.
    const [room, way] = [i >> 1, i & 1];
    const at = line(`IFCCARTESIANPOINT((${(room % 40) * 4000}.,${Math.floor(room / 40) * 3000}.,0.))`);
    const turned = line(`IFCAXIS2PLACEMENT3D(#${at},#${up},#${directions[way]})`);
    const own = line(`IFCLOCALPLACEMENT(#${place},#${turned})`);
    const body = line(`IFCSHAPEREPRESENTATION(#${context},'Body','SweptSolid',(#${shapes[way]}))`);
    const shape = line(`IFCPRODUCTDEFINITIONSHAPE($,$,(#${body}))`);
    walls.push(line(`IFCWALL(${guid()},$,'W${i}',$,$,#${own},#${shape},$,$)`));
  }
  line(`IFCRELCONTAINEDINSPATIALSTRUCTURE(${guid()},$,$,$,(${walls.map((wall) => `#${wall}`).join()}),#${storey})`);
  return `ISO-10303-21;\nHEADER;\nFILE_DESCRIPTION((''),'2;1');\nFILE_NAME('','',(''),(''),'','','');\nFILE_SCHEMA(('IFC4'));\nENDSEC;\nDATA;\n${lines.join('\n')}\nENDSEC;\nEND-ISO-10303-21;\n`;
}

/**
 * A matcher for use inside toEqual. SLOWER stretches every limit for slow machines: with 3, a
 * limit of 8 ms becomes 24.
 */
const under = (ms: number) => expect.toSatisfy((took: number) => took < ms * Number(process.env.SLOWER ?? 1), `less than ${ms} ms`);

test('panning, zooming and snapping among 2,000 walls', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'plan-'));
  onTestFinished(() => rm(folder, { recursive: true, force: true }));
  const file = join(folder, 'office.ifc');
  await writeFile(file, office());
  const { page } = await draw(file);
  await page.waitForFunction(() => halvynApp.ST.modelUi!.kit.pv.scene.cut.length === 2000);

  // Measured inside the page, so that the way between test and browser doesn't count.
  const { frame, snap, hit } = await page.evaluate(() => {
    const { kit } = halvynApp.ST.modelUi!;
    const { pv } = kit;
    // a busy machine interrupts some of them
    const quickest = (times: number[]) => Math.min(...times);
    // Times only work that is done when the call returns; a promise would not be waited for.
    const time = (work: () => unknown) => {
      const start = performance.now();
      work();
      return performance.now() - start;
    };
    const box = pv.element.getBoundingClientRect();
    const runs = Array.from({ length: 60 }, (_, i) => i);
    return {
      frame: quickest(runs.map((i) => {
        // Zooms in for 30 runs and out for 30, and shifts a little each time, so each drawing is
        // of a new view. Only draw() is timed, not the zoom, pan and render before it.
        pv.zoom(pv.scale * (i < 30 ? 1.04 : 0.96), [pv.w / 3, pv.h2 / 3]);
        pv.pan(3, 2);
        pv.render();
        return time(() => pv.draw());
      })),
      snap: quickest(runs.map((i) => time(() => kit.snapFrom([i * 2500, i * 1300], { shiftKey: false }, [100, 100])))),
      hit: quickest(runs.map((i) => time(() => pv.hit(box.left + i * 7, box.top + 200 + i * 3)))),
    };
  });
  // Compared as one object, so a failure shows all three times together.
  expect({ frame, snap, hit }).toEqual({ frame: under(8), snap: under(2), hit: under(2) });
});
