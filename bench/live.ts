/// What working together costs: how long an edit takes to reach everybody, against the fifth of a second in which it
/// still seems to come at once; and how long it takes to join, against sending the same file packed: packing,
/// unpacking and opening it.

import { IfcAPI } from '../bim/ifc/engine';
import { liveRoom, type Person, until } from '../bim/live/live-room';
import { packHere } from '../bim/live/pieces';
import { manyWalls } from './edit';

const AT_ONCE = 200; // ms
const ROUNDS = 15;
const PEOPLE = 10;
const MB = 1e6;

export default async function live(): Promise<Record<string, number>> {
  const ratios: Record<string, number> = {};
  const room = await liveRoom();
  const reach = async () => {
    const times: number[] = [];
    for (let round = 0; round < ROUNDS; round++) {
      const name = `Wall ${round}, ${room.people.length}`;
      const start = performance.now();
      room.people.at(-1)!.editor.setAttribute(30, 'Name', name);
      await until(() => room.people.every((person) => nameOf(person) === name));
      times.push(performance.now() - start);
    }
    return middle(times);
  };
  while (room.people.length < PEOPLE) {
    await room.join(`Person ${room.people.length}`);
    if (room.people.length === 2) ratios['an edit reaches one other, against 200 ms'] = (await reach()) / AT_ONCE;
  }
  ratios['an edit reaches nine others, against 200 ms'] = (await reach()) / AT_ONCE;
  room.close();

  const bytes = manyWalls(50 * MB);
  const api = new IfcAPI();
  await api.Init({ booleanKernel: false });
  const sending = performance.now();
  const packed = await packHere({ way: 'deflate', bytes, most: Infinity });
  api.OpenModel(await packHere({ way: 'inflate', bytes: packed, most: Infinity }));
  const sent = performance.now() - sending;
  const large = await liveRoom(undefined, bytes);
  const joining: number[] = [];
  for (const name of ['Ben', 'Cleo', 'Dan']) {
    large.host.editor.setAttribute(120, 'Name', name); // another state of the model, which is sent anew
    const start = performance.now();
    await large.join(name);
    joining.push(performance.now() - start);
  }
  ratios['joining with 50 MB, against packing, unpacking and opening them'] = middle(joining) / sent;
  large.close();
  return ratios;
}

const middle = (times: number[]) => times.toSorted((a, b) => a - b)[times.length >> 1];

const nameOf = ({ editor }: Person) => editor.api.file(editor.mid!).attr(30, 'Name');
