/// Files of other programs: a drawing to model on, and a mesh beside it.

import { readFile } from 'node:fs/promises';
import { expect, test } from 'vitest';
import { command } from '../harness';
import { newModel } from './drive';

/**
 * DXF is made of pairs, a code on one line and its value on the next. 10 and 20 hold the start of
 * a line, 11 and 21 its end. The four lines close a rectangle of 6000 × 4000.
 */
const LINES = [[0, 0, 6000, 0], [6000, 0, 6000, 4000], [6000, 4000, 0, 4000], [0, 4000, 0, 0]].map(([x0, y0, x1, y1]) => `0\nLINE\n8\nWalls\n10\n${x0}\n20\n${y0}\n11\n${x1}\n21\n${y1}`);
/**
 * There is no header section that could name a unit, which is why the import has to ask.
 */
const DRAWING = `0\nSECTION\n2\nENTITIES\n${LINES.join('\n')}\n0\nTEXT\n8\nRooms\n10\n2000\n20\n2000\n40\n250\n1\nKitchen\n0\nENDSEC\n0\nEOF\n`;

/// A square of one metre, in centimetres and with z up, placed twice.
const MESH = `<?xml version="1.0"?><COLLADA xmlns="http://www.collada.org/2005/11/COLLADASchema" version="1.4.1"><asset><unit name="centimeter" meter="0.01"/><up_axis>Z_UP</up_axis></asset>
<library_geometries><geometry id="g" name="Plate"><mesh><source id="p"><float_array id="a" count="12">0 0 0 100 0 0 100 100 0 0 100 0</float_array><technique_common><accessor source="#a" count="4" stride="3"><param name="X" type="float"/><param name="Y" type="float"/><param name="Z" type="float"/></accessor></technique_common></source>
<vertices id="v"><input semantic="POSITION" source="#p"/></vertices><triangles count="2"><input semantic="VERTEX" source="#v" offset="0"/><p>0 1 2 0 2 3</p></triangles></mesh></geometry></library_geometries>
<library_visual_scenes><visual_scene id="s"><node id="n1"><translate>100 100 50</translate><instance_geometry url="#g"/></node><node id="n2"><translate>300 100 50</translate><instance_geometry url="#g"/></node></visual_scene></library_visual_scenes><scene><instance_visual_scene url="#s"/></scene></COLLADA>`;

test('a drawing without a unit is asked for it, and a COLLADA mesh stands in its own', async () => {
  const app = await newModel({ downloads: true });
  const { page } = app;
  // Hands a file over from memory. The chooser is awaited from before the command, so its event
  // can't be missed.
  const bring = async (name: string, text: string) => {
    const chooser = page.waitForEvent('filechooser');
    await command(page, 'Import', 'File');
    await (await chooser).setFiles({ name, mimeType: 'text/plain', buffer: Buffer.from(text) });
  };
  // An empty model has no box, and then this gives undefined rather than failing, so it can be
  // polled from the start.
  const box = () => page.evaluate(() => globalThis.wexlanApp!.model.box()?.max.map((value) => Number(value.toFixed(4))));
  await bring('plan.dxf', DRAWING);
  await page.getByRole('dialog').getByRole('button', { name: 'Open' }).click();
  await page.getByLabel('Letters of faces').check();
  await app.look('wexlan-texts');
  await page.getByRole('dialog').getByRole('button', { name: 'Import' }).click();
  // 6000 × 4000 has become 6 × 4 m: the unit taken over from the dialog was the millimetre.
  await expect.poll(box).toEqual([6, 4, 0]);
  // "Kitchen" has seven letters, and a dot
  await expect.poll(() => page.evaluate(() => [...globalThis.wexlanApp!.model.defs.values()].map(({ faces }) => faces.size))).toContain(8);
  await app.look('wexlan-plan');

  await bring('plates.dae', MESH);
  // The plates reach x = 300 + 100 cm = 4 m and y = 2 m, both within the drawing. The height of 50
  // cm is all that widens the box.
  await expect.poll(box).toEqual([6, 4, 0.5]);
  // Shapes without a name are left out, which leaves those of the mesh.
  const shapes = await page.evaluate(() => [...globalThis.wexlanApp!.model.defs.values()].filter(({ name }) => name).map(({ name, faces, verts }) => [name, faces.size, verts.size]));
  // Both nodes share one shape, and its two triangles in one plane have become a single face with
  // four corners.
  expect(shapes).toEqual([[expect.any(String), 1, 4]]);
  // and out again, for the CAD program that the drawing came from
  for (const [kind, begins] of [['DXF', '  0'], ['DWG', 'AC1024']]) {
    // The wait for the download begins before the command that sets it off.
    const given = page.waitForEvent('download');
    await command(page, kind, 'File');
    const file = await (await given).path();
    // Read as latin1, each byte is one character, so the binary DWG can be compared as well. A DXF
    // may begin with "0" or with "  0"; the replacement makes both alike.
    expect((await readFile(file, 'latin1')).replace(/^0/, '  0').slice(0, begins.length)).toBe(begins);
  }
  // A file that can't be read must end in a message with its name. The list of messages has to
  // hold this exact text as one entry.
  await bring('broken.glb', 'nothing');
  await expect.poll(() => page.getByRole('status').allInnerTexts()).toContain('broken.glb can’t be opened: It can’t be read: it is damaged, or needs files that lie beside it.');
});
