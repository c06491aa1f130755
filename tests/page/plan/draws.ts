/// Draws in the running application as a person does: the pointer goes to places of the plan in millimetres.

import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { onTestFinished } from 'vitest';
import { command, idle, openApp, type AppOptions, type AppPage } from '../harness';

export interface Drawing extends AppPage {
  file: string;
  to(x: number, y: number): Promise<void>;
  click(x: number, y: number): Promise<void>;
  /// Brings a part of the plan into sight.
  see(box?: { x0: number; y0: number; x1: number; y1: number }): Promise<void>;
  drag(from: [x: number, y: number], to: [x: number, y: number]): Promise<void>;
  /// Types a length beside the pointer.
  type(text: string): Promise<void>;
  press(keys: string): Promise<void>;
  /// Draws a wall to the right, as long as is typed.
  wall(from: [x: number, y: number], length: string): Promise<void>;
  tool(name: string): Promise<void>;
  /// Runs a command by its id, and waits until its tool is in hand or its dialog is open.
  run(id: string): Promise<void>;
  /// Waits until everything asked for is done and shown.
  idle(): Promise<void>;
  /// What plan, 3D view and room schedule say at this moment.
  said(): Promise<Said>;
}

export interface Said {
  walls: number;
  openings: string[]; // their marks
  above: number; // walls of all other storeys
  plan: string[]; // room labels, sorted
  schedule: string[]; // the rooms of the schedule in the same words
  solid: number; // elements that the 3D view draws, rooms apart
}

const { PAGES: pages } = process.env;

const EMPTY = `ISO-10303-21;
HEADER;
FILE_DESCRIPTION((''),'2;1');
FILE_NAME('','',(''),(''),'','','');
FILE_SCHEMA(('IFC4'));
ENDSEC;
DATA;
#1=IFCPROJECT('0000000000000000000001',$,'Lindenhof',$,$,$,$,(#2),#4);
#2=IFCGEOMETRICREPRESENTATIONCONTEXT($,'Model',3,1.E-05,#10,$);
#4=IFCUNITASSIGNMENT((#5,#6,#7));
#5=IFCSIUNIT(*,.LENGTHUNIT.,.MILLI.,.METRE.);
#6=IFCSIUNIT(*,.AREAUNIT.,$,.SQUARE_METRE.);
#7=IFCSIUNIT(*,.VOLUMEUNIT.,$,.CUBIC_METRE.);
#8=IFCCARTESIANPOINT((0.,0.,0.));
#9=IFCCARTESIANPOINT((0.,0.,2800.));
#10=IFCAXIS2PLACEMENT3D(#8,$,$);
#11=IFCAXIS2PLACEMENT3D(#9,$,$);
#12=IFCLOCALPLACEMENT($,#10);
#13=IFCLOCALPLACEMENT(#12,#10);
#14=IFCLOCALPLACEMENT(#12,#11);
#15=IFCBUILDING('0000000000000000000002',$,'House',$,$,#12,$,$,.ELEMENT.,$,$,$);
#16=IFCBUILDINGSTOREY('0000000000000000000003',$,'Ground floor',$,$,#13,$,$,.ELEMENT.,0.);
#17=IFCBUILDINGSTOREY('0000000000000000000004',$,'Upper floor',$,$,#14,$,$,.ELEMENT.,2800.);
#18=IFCRELAGGREGATES('0000000000000000000005',$,$,$,#1,(#15));
#19=IFCRELAGGREGATES('0000000000000000000006',$,$,$,#15,(#16,#17));
ENDSEC;
END-ISO-10303-21;
`;

export async function emptyHouse(): Promise<string> {
  const folder = await mkdtemp(join(tmpdir(), 'plan-'));
  onTestFinished(() => rm(folder, { recursive: true, force: true }));
  const file = join(folder, 'house.ifc');
  await writeFile(file, EMPTY);
  return file;
}

/// Opens a file and waits until its plan is there.
export async function draw(file: string, options: AppOptions = {}): Promise<Drawing> {
  return drawIn(await openApp({ ...(pages && { pages }), ...options, files: [file] }), file);
}

/// The same in an application where a model is being opened already.
export async function drawIn(app: AppPage, file = ''): Promise<Drawing> {
  const { page } = app;
  await page.waitForFunction(() => globalThis.halvynApp?.ST.modelUi?.kit.S.level);

  const done = () => idle(page);
  const at = async (x: number, y: number, inSight = false) => {
    await idle(page, 'input');
    return page.evaluate(([px, py, needed]) => {
      const { pv } = halvynApp.ST.modelUi!.kit;
      const { left, top, width, height } = pv.element.getBoundingClientRect();
      const [sx, sy] = pv.toScreen([px, py]);
      if (needed && (sx < 0 || sy < 0 || sx > width || sy > height)) throw new Error(`${px}, ${py} is out of sight: show that part of the plan first.`);
      return [left + sx, top + sy] as const;
    }, [x, y, inSight] as const);
  };
  const to = async (x: number, y: number, steps = 1) => page.mouse.move(...(await at(x, y)), { steps });
  const press = async (keys: string) => {
    await idle(page, 'input');
    await page.keyboard.press(keys);
    await done();
  };

  const click = async (x: number, y: number) => {
    await page.mouse.click(...(await at(x, y, true)));
    await done();
  };
  const type = async (text: string) => {
    await idle(page, 'input');
    await page.keyboard.type(text);
    await press('Enter');
  };

  await done();
  await to(0, 0);
  return {
    ...app,
    file,
    to,
    press,
    click,
    see: (box = { x0: -3000, y0: -3000, x1: 12_000, y1: 9000 }) => page.evaluate((to) => halvynApp.ST.modelUi!.kit.pv.fit(to), box),
    async drag(from, target) {
      await to(...from);
      await page.mouse.down();
      await to(...target, 6);
      await page.mouse.up();
      await done();
    },
    type,
    async wall([x, y], length) {
      await press('w');
      await click(x, y);
      await to(x + 3000, y + 10);
      await type(length);
      await press('Escape');
      await press('Escape');
    },
    async tool(name) {
      await command(page, name);
      await done();
    },
    async run(id) {
      await page.evaluate((command) => void halvynApp.commands.execute(command), id);
      await done();
    },
    idle: done,
    said: () =>
      page.evaluate(() => {
        const { kit } = halvynApp.ST.modelUi!;
        const { model, viewer } = halvynApp.ST;
        const rooms = kit.schedules()!.rooms;
        const drawn = new Set(model!.batches.flatMap((batch) => (batch.space ? [] : [...batch.elems.ids])));
        return {
          walls: kit.wallsHere.length,
          above: kit.S.data!.walls.length - kit.wallsHere.length,
          openings: kit.S.data!.openings.map(({ mark }) => mark).sort(),
          plan: kit.pv.scene.rooms.map(({ label }) => label.join(' ')).sort(),
          schedule: rooms.rows.map(([number, name, , area]) => `${name || number} ${area}`).sort(),
          solid: [...drawn].filter((key) => !viewer.vis.isHidden(key)).length,
        };
      }),
  };
}
