import { expect, test } from 'vitest';
import * as engine from '../../ifc/engine';
import { IfcModel } from '../../model/ifc-model';
import { asTemplate, newFromTemplate } from '../../model/project/template';
import { HOUSE, ifcText } from '../../write/sample-model';
import { newBuilding, stackLevels } from '../../write/new-building';
import { levelDiagram, templatePreview } from './preview';
import { parseTeamValue, teamClient, teamValue } from './team';

const bytesOf = (text: string) => new TextEncoder().encode(text);
const tower = bytesOf(newBuilding({ name: 'Tower', levels: stackLevels(3, 3000, (at) => `L${at}`) }));
const preview = (bytes: Uint8Array) => templatePreview(bytes, engine, IfcModel);

test('a model kept as a template begins new ones, with its working style', async () => {
  const kept = await asTemplate(tower, { engine, IfcModel, name: ' Office ', style: { grid: false } });
  // An array in toMatchObject must match in length, so there are exactly three levels; L2 stands
  // at 2 × 3000 = 6000.
  expect(await preview(kept)).toMatchObject({ ok: true, levels: [{ name: 'L0' }, { name: 'L1' }, { name: 'L2', elevation: 6000, height: 3000 }], elements: 0 });
  const made = await newFromTemplate(kept, { engine, IfcModel, name: 'Harbour' });
  // The name was given as ' Office ' and comes back without its spaces.
  expect([made.from, made.style]).toEqual(['Office', { grid: false }]);
});

test.each([
  [new Uint8Array(), 'new.pv.err.empty'],
  [bytesOf(ifcText("#1=IFCWALL('0aaaaaaaaaaaaaaaaaaaaa',$,'W',$,$,$,$,$,$);", 'IFC4')), 'new.pv.err.noproject'],
  [bytesOf('no model at all'), 'new.pv.err.noproject'],
])('what can’t be a template says why (%#)', async (bytes, error) => {
  expect(await preview(bytes)).toMatchObject({ ok: false, error });
});

test('a template without levels is one all the same', async () => {
  expect(await preview(bytesOf(ifcText(HOUSE.replace(/#\d+=IFCBUILDINGSTOREY.*\n/g, ''), 'IFC4')))).toMatchObject({ ok: true });
});

test('the picture of the levels shows the first twelve, and nothing of none', () => {
  const drawn = (count: number) => decodeURIComponent(levelDiagram(stackLevels(count, 3000, (at) => `<${at}>`)));
  expect(drawn(15).match(/<text/g)).toHaveLength(12);
  // The name '<0>' must arrive escaped, or it would be read as markup inside the picture.
  expect(drawn(1)).toContain('&#60;0&#62; · 3000');
  expect(drawn(0)).not.toMatch(/<line|<text/);
});

const TEAM = '0f0e0d0c-0b0a-0908-0706-050403020100';

// An id of five characters is refused and one of six passes; a team one character short or a
// missing owner gives null.
test.each([
  [`@team:12:${TEAM}:abc_-9`, { owner: 12, team: TEAM, id: 'abc_-9' }],
  [`@TEAM:12:${TEAM.toUpperCase()}:ABCDEF`, { owner: 12, team: TEAM.toUpperCase(), id: 'ABCDEF' }],
  [`@team:12:${TEAM}:abcde`, null],
  [`@team:12:${TEAM.slice(1)}:abcdef`, null],
  [`@team::${TEAM}:abcdef`, null],
])('%s names a team’s template or doesn’t', (text, named) => {
  expect(parseTeamValue(text)).toEqual(named);
  if (named && text.startsWith('@team')) expect(teamValue({ owner_user_id: named.owner, team: named.team, id: named.id })).toBe(text);
});

test('a team’s service that refuses or is away says so', async () => {
  const asked: string[] = [];
  const client = teamClient(async (url) => (asked.push(String(url)), new Response('', { status: 403 })));
  await expect(client.bytes({ owner: 1, team: TEAM, id: 'abcdef' })).rejects.toThrow('403');
  expect(asked).toEqual([`/api/v1/team/shared?kind=template&owner=1&team=${TEAM}&id=abcdef`]);
  // A rejected fetch must surface with a message of its own, not the bare 'network'.
  await expect(teamClient(() => Promise.reject(new TypeError('network'))).list()).rejects.toThrow('reached');
});
