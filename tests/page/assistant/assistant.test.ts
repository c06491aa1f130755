/// An outside program that speaks the Model Context Protocol works on the open house, and can do no more than
/// the person allows.

import { copyFile, mkdir, mkdtemp, readFile, rm, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { Client } from '@modelcontextprotocol/sdk/client/index.js';
import { StdioClientTransport } from '@modelcontextprotocol/sdk/client/stdio.js';
import type { CallToolResult } from '@modelcontextprotocol/sdk/types.js';
import { expect, onTestFinished, test } from 'vitest';
import type { DesktopHost } from '../../../host/server';
import { start } from '../app/start';

/**
 * Drives the tools through a real protocol client that starts the connecting command as a process
 * of its own and talks to it over its standard streams. The first three tests point the command at
 * the host of an open page, where the person's settings decide what is let through. The last two
 * give it a root folder instead and need no page. Steps are read from the editor in the page and
 * files from the disk, so a tool's own answer is not the only evidence.
 */
const house = fileURLToPath(new URL('../../../bim/app/sample/sample-house.ifc', import.meta.url));
const command = fileURLToPath(new URL('../../../host/connect.js', import.meta.url));

/**
 * The jobs folder lies inside the folder with the house. A path that climbs out of jobs therefore
 * ends in a place that exists and can be written, and only the permission can stop it.
 */
async function folderWithHouse() {
  const folder = await mkdtemp(join(tmpdir(), 'assistant-'));
  onTestFinished(() => rm(folder, { recursive: true, force: true }));
  await mkdir(join(folder, 'jobs'));
  const file = join(folder, 'house.ifc');
  await copyFile(house, file);
  return { folder, file, jobs: join(folder, 'jobs') };
}

/// Connects as an assistant's program does: by the command, which finds the running host in its record.
async function connect(host: DesktopHost, folder: string): Promise<Client> {
  const record = join(folder, 'running.json');
  // The command gets no address, only the path of this record, so the record must be written
  // before the client connects. The port is taken from the origin of the host that the test
  // started.
  await writeFile(record, JSON.stringify({ port: Number(new URL(host.origin).port), secret: host.secret }));
  const client = new Client({ name: 'Test assistant', version: '1' });
  await client.connect(new StdioClientTransport({ command: process.execPath, args: [command, record] }));
  onTestFinished(() => client.close());
  return client;
}

test('an assistant reads, changes and saves the house as far as the person allows', async () => {
  const { folder, file, jobs } = await folderWithHouse();
  const { page, host, look } = await start({ files: [file] });
  await page.getByRole('tree', { name: 'Model' }).waitFor();
  const client = await connect(host, folder);
  // A refusal comes back as a result with isError set, not as an exception, so it is handed on as
  // a flag beside the text. The fields of data are typed as never so that each test can use them
  // as the type it expects.
  const call = async (name: string, args: Record<string, unknown> = {}) => {
    const answer = (await client.callTool({ name: `halvyn_${name}`, arguments: args })) as CallToolResult;
    const text = answer.content[0].type === 'text' ? answer.content[0].text : '';
    return { refused: answer.isError === true, text, data: answer.structuredContent as Record<string, never> };
  };
  const toolNames = async () => (await client.listTools()).tools.map(({ name }) => name);

  // nothing before the person lets assistants in
  expect(await toolNames()).toEqual(['applications', 'notices', 'watch', 'windows']);
  // The tool is called although it isn't in the list, since leaving it out of the list would not
  // by itself stop a call.
  expect((await call('model_describe')).refused).toBe(true);
  await page.getByRole('button', { name: 'Settings' }).first().click();
  const settings = page.getByRole('dialog', { name: 'Settings' });
  await settings.getByRole('tab', { name: 'Assistants' }).click();
  await settings.getByRole('switch', { name: 'Let assistants connect' }).check();
  // The list is asked for anew at each try, as the switch takes effect in another process than the
  // client's.
  await expect.poll(toolNames).toContain('halvyn_model_describe');

  const { data: model } = await call('model_describe');
  expect(model).toMatchObject({ file: 'house.ifc', levels: expect.arrayContaining([expect.objectContaining({ name: expect.any(String) })]) });
  const { data: found } = await call('elements_query', { query: 'select name from walls limit 1' });
  // The answer holds a list of GlobalIds for each row, so this takes the first one of the only
  // row.
  const [[wall]] = found.guids as string[][];

  // an edit needs its own permission
  const rename = { guids: [wall], values: { Name: 'Garden wall' } };
  const refusal = await call('elements_set', rename);
  expect(refusal.refused).toBe(true);
  expect(refusal.text).toContain('has not allowed assistants to change the model');
  // Who made a step is read along with its label, so the change can be told from one by the
  // person, where the kind may be absent.
  const steps = () => page.evaluate(() => halvynApp.ST.editor!.changes.map(({ label, by }) => [label, by?.kind]));
  await expect.poll(steps).toEqual([]);
  await settings.getByLabel('Change the model').check();
  expect((await call('elements_set', rename)).refused).toBe(false);
  await expect.poll(steps).toEqual([['Assistant: Name “Garden wall” on 1 element', 'assistant']]);

  // files only in the folders that the person chose, whatever leads out of them
  await settings.getByLabel('Save files').check();
  // Leave to save is not enough by itself. As long as no folder was chosen, even a plain file name
  // is refused.
  const none = await call('model_save', { path: 'house.ifc' });
  expect(none.text).toContain('has not given assistants any folder');
  // Puts a function that answers at once in the place of the system's folder dialog, which the
  // test can't operate. It has to be there before the button is pressed.
  await page.evaluate((path) => (orvaneDesktop!.openFolderDialog = async () => path), jobs);
  await settings.getByRole('button', { name: 'Add folder…' }).click();
  await settings.getByRole('listitem').filter({ hasText: jobs }).waitFor();
  await look('assistant-settings');
  // The link makes out/taken.ifc look like a path inside jobs while it really leads to the parent
  // folder. A check of the path's text alone would let it through.
  await symlink(folder, join(jobs, 'out'));
  for (const path of [join(folder, 'taken.ifc'), '../taken.ifc', 'out/taken.ifc']) {
    const outside = await call('model_save', { path });
    // The path stands on both sides so that a failure shows which of the three got through.
    expect([path, outside.refused]).toEqual([path, true]);
  }
  // All three paths lead to this one file, so a single look shows that none of the calls wrote
  // anything in spite of its refusal.
  await expect(readFile(join(folder, 'taken.ifc'))).rejects.toThrow('ENOENT');
  // A relative path counts from the chosen folder. The save makes a copy there, and the file that
  // the person opened keeps its old content, as the next two lines check.
  expect((await call('model_save', { path: 'copy.ifc' })).data).toEqual({ path: join(jobs, 'copy.ifc'), copy: true });
  expect(await readFile(join(jobs, 'copy.ifc'), 'latin1')).toContain("'Garden wall'");
  expect(await readFile(file, 'latin1')).not.toContain("'Garden wall'");

  // one step takes it back
  await settings.getByText('Close', { exact: true }).click();
  await page.getByRole('button', { name: 'Undo' }).first().click();
  await expect.poll(steps).toEqual([]);
});

test('with suggesting alone, a change waits for the person', async () => {
  const { folder, file } = await folderWithHouse();
  const { page, host, look } = await start({ files: [file] });
  await page.getByRole('tree', { name: 'Model' }).waitFor();
  await page.evaluate(() => halvynApp.host.control!.configure!({ enabled: true, groups: ['suggest'] }));
  const client = await connect(host, folder);
  // Only the structured part of the answer is returned here, so the refusals below are recognised
  // by the isError field inside it.
  const call = async (name: string, args: Record<string, unknown>) => (await client.callTool({ name: `halvyn_${name}`, arguments: args })).structuredContent as Record<string, never>;
  const { guids } = await call('elements_query', { query: 'select name from doors limit 1' });
  // Two suggestions for the same door wait side by side. Neither is applied, so the second doesn't
  // replace the first.
  for (const name of ['Front door', 'Back door']) expect(await call('elements_set', { guids: guids[0], values: { Name: name } })).toMatchObject({ suggested: true, applied: false });

  // the person sees what they decide about, and nothing that could not be done
  expect(await call('undo', {})).toMatchObject({ isError: true });
  expect(await call('model_open', { path: '/etc/house.ifc' })).toMatchObject({ isError: true });
  expect(await call('elements_set', { guids: guids[0], values: { Description: '' } })).toMatchObject({ applied: false, total: 0 });
  // The person's own step gives the assistant something to undo. Before it the list was empty and
  // the same tool answered with an error.
  await page.evaluate(() => halvynApp.edit((editor) => editor.setAttribute(halvynApp.ST.model!.storeys[0].id, 'Name', 'Entrance')));
  await call('undo', { any: true });

  const card = page.getByRole('region', { name: 'Suggestions' });
  await look('assistant-suggests');
  await card.getByText(/^Test assistant suggests: Undo “.+”$/).waitFor();
  // The suggestions stand in the order they came: Front door, Back door, Undo. The last Accept is
  // thus the undo, which takes back the person's rename, and the first Refuse drops Front door.
  await card.getByRole('button', { name: 'Accept' }).last().click();
  await card.getByRole('button', { name: 'Refuse' }).first().click();
  const steps = () => page.evaluate(() => halvynApp.ST.editor!.changes.map(({ label }) => label));
  await expect.poll(steps).toEqual([]);
  // Only Back door is left now. The locator names no position, and the click would fail if more
  // than one Accept were still there.
  await card.getByRole('button', { name: 'Accept' }).click();
  await expect.poll(steps).toEqual(['Assistant: Name “Back door” on 1 element']);
  await card.waitFor({ state: 'hidden' });
});

test('who somebody is stays here, until the person lets it out', async () => {
  const { folder, file } = await folderWithHouse();
  const { page, host } = await start({ files: [file] });
  await page.getByRole('tree', { name: 'Model' }).waitFor();
  await page.evaluate(async () => {
    halvynApp.host.control!.configure!({ enabled: true, groups: ['read'] });
    const door = [...halvynApp.ST.model!.classOf].find(([, cls]) => cls === 'IfcDoor')![0];
    // The address sits in the middle of an ordinary name, so the test can see that only this part
    // is replaced and the words around it stay.
    await halvynApp.edit((editor) => editor.setAttribute(door, 'Name', 'Key with ada@example.org'));
  });
  const client = await connect(host, folder);
  // The whole answer is turned into text, and the quotes in the expected strings make sure that
  // the complete name is compared.
  const names = async () => JSON.stringify((await client.callTool({ name: 'halvyn_elements_query', arguments: { query: 'select name from doors' } })).structuredContent);
  expect(await names()).toContain('"Key with [e-mail]"');
  await page.getByRole('button', { name: 'Settings' }).first().click();
  await page.getByRole('tab', { name: 'Assistants' }).click();
  await page.getByLabel('Hold back names, e-mail addresses and phone numbers').uncheck();
  await expect.poll(names).toContain('"Key with ada@example.org"');
});

test('with folders named on the command, an assistant works without a window', async () => {
  const { folder } = await folderWithHouse();
  const client = new Client({ name: 'Test assistant', version: '1' });
  // With --root the command is given no record of a running host, and the folder named here is the
  // one that relative paths count from.
  await client.connect(new StdioClientTransport({ command: process.execPath, args: [command, '--root', folder] }));
  onTestFinished(() => client.close());
  await expect.poll(async () => (await client.listTools()).tools.map(({ name }) => name)).toContain('halvyn_model_open');
  const call = async (name: string, args: Record<string, unknown>) => (await client.callTool({ name: `halvyn_${name}`, arguments: args })).structuredContent;
  expect(await call('model_open', { path: 'house.ifc' })).toMatchObject({ path: join(folder, 'house.ifc'), active: true });
  expect(await call('table_export', { query: 'select name from doors', path: 'doors.csv' })).toMatchObject({ path: join(folder, 'doors.csv') });
  // Naming a root also sets the limit: an absolute path outside it is refused.
  expect(await call('model_open', { path: '/etc/house.ifc' })).toMatchObject({ isError: true });
});

test('an outside assistant builds a house of two storeys by what the tools say of themselves, and finds it again', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'assistant-'));
  onTestFinished(() => rm(folder, { recursive: true, force: true }));
  const client = new Client({ name: 'Test assistant', version: '1' });
  await client.connect(new StdioClientTransport({ command: process.execPath, args: [command, '--root', folder] }));
  onTestFinished(() => client.close());
  await expect.poll(async () => (await client.listTools()).tools.map(({ name }) => name)).toContain('halvyn_model_new');
  // Compares the content of an error with an empty text, so that a failure prints what the tool
  // said, under the name of the tool. Every call in this test has to succeed the first time.
  const call = async <T = Record<string, unknown>>(name: string, args: Record<string, unknown> = {}) => {
    const { isError, content, structuredContent } = (await client.callTool({ name: `halvyn_${name}`, arguments: args })) as CallToolResult;
    expect(isError ? content : '', name).toBe(''); // no second try
    return structuredContent as T;
  };
  await call('model_new', { path: 'mill.ifc', name: 'Mill', levels: [{ name: 'Ground', height: 2800 }, { name: 'Upper', height: 2600 }] });
  const outline = [[0, 0], [9000, 0], [9000, 6000], [0, 6000]];
  for (const level of ['Ground', 'Upper']) {
    const { walls } = await call<{ walls: string[] }>('walls_add', { level, points: outline, closed: true });
    // The partition runs across the full depth at 5000 and splits each storey into two rooms,
    // which makes the four rooms expected below.
    await call('walls_add', { level, points: [[5000, 0], [5000, 6000]], type: 'int-2x4' });
    await call('floor_add', { level, points: outline });
    for (const wall of [walls[0], walls[2]]) await call('opening_add', { wall, kind: 'window', offset: 1200, width: 1500 });
    if (level === 'Ground') await call('opening_add', { wall: walls[1], kind: 'door', offset: 2500, hand: 'b' });
  }
  await call('stair_add', { level: 'Ground', start: [600, 5000] });
  await call('columns_add', { level: 'Ground', points: [[10_500, 500], [10_500, 5500]] });
  await call('roof_add', { level: 'Upper', style: 'gable-short', pitch: 38 });
  const { rooms } = await call<{ rooms: { guid: string }[] }>('rooms_list');
  expect(rooms).toHaveLength(4);
  await call('room_change', { guid: rooms[0].guid, name: 'Kitchen' });
  await call('schedule_setup_save', { source: 'Windows', name: 'Windows by level', columns: ['Width', 'Type'], group_by: 'storey' });
  // Saves without a path, to the file named when the model was made. This must come before the
  // model is closed, since everything checked after that is read from the file again.
  await call('model_save');

  // A second model is open when the first one is closed and read again, so the first has to be
  // made the active one before it is described.
  await call('model_new', { path: 'other.ifc', name: 'Other', levels: [{ name: 'Ground', height: 3000 }] });
  await call('model_close', { model: 'mill.ifc' });
  await call('model_open', { path: 'mill.ifc' });
  await call('model_activate', { model: 'mill.ifc' });
  // Each storey has four outer walls and one partition, so two storeys make 10 walls. Two windows
  // on each make 4, and the door was added on the ground storey only.
  expect((await call<{ types: object }>('model_describe')).types).toMatchObject({ IfcWall: 10, IfcWindow: 4, IfcDoor: 1, IfcColumn: 2, IfcStair: 1, IfcSpace: 4 });
  // The four windows come under two storey headings, and a heading counts as a row: 4 + 2 = 6.
  expect((await call('schedule_read', { id: 'windows-by-level' })).rows).toHaveLength(6);
});
