/// Doors and windows of other programs take other types of their own file. Such a type may lie anywhere in its axes, so
/// its shape and its seat in the wall are those of one that stands in a wall already.

import { refuse } from '../../../base/refusal';
import { mul } from '../../ifc/geometry/math';
import { retype } from '../../write/retype';
import type { ModelWriter } from '../../write/writer';
import type { Opening, Wall } from '../wall';
import { readWalls } from '../wall-model';
import { FILL_PSET, readOpenings } from './opening-records';
import { seatAt, seatOf } from './seats';

const CLASSES = { door: ['IFCDOORTYPE', 'IFCDOORSTYLE'], window: ['IFCWINDOWTYPE', 'IFCWINDOWSTYLE'] };
const SAID = ['PredefinedType', 'OperationType', 'UserDefinedOperationType', 'PartitioningType', 'UserDefinedPartitioningType'];

export interface OtherType {
  id: number;
  guid: string;
  name: string; // with its family, where the file tells it
  way: string; // how it opens
}

/// The types of other programs that something in a wall has, by name. Some programs write one for each way in which a
/// door opens.
export function typesOfOthers(w: ModelWriter, kind: Opening['kind']): OtherType[] {
  const { filledBy, voidHost } = w.hostIndex();
  const text = (id: number, attribute: string) => w.read.str(w.read.a(id, attribute)) ?? '';
  const inWall = (id: number) => /^IFCWALL/.test(w.file.type(voidHost.get(filledBy.get(id) ?? 0) ?? 0) ?? '') && !w.defNamed(id, FILL_PSET);
  return CLASSES[kind]
    .flatMap((name) => (w.file.schema.entity(name) ? w.index.ofType(name) : []))
    .flatMap((id): OtherType[] => {
      const those = w.relationsOf(id, 'IFCRELDEFINESBYTYPE', 'RelatingType').flatMap((relation) => w.read.refs(w.read.a(relation, 'RelatedObjects')));
      const one = those.find(inWall);
      const name = text(id, 'Name');
      if (one === undefined || !name) return [];
      const [family, rest] = text(one, 'Name').split(`:${name}`, 2);
      return [{ id, guid: w.guidOf(id) ?? '', name: rest === undefined ? name : `${family}: ${name}`, way: w.read.enm(w.read.a(id, 'OperationType')) ?? '' }];
    })
    .sort((a, b) => a.name.localeCompare(b.name, undefined, { numeric: true }));
}

/// What a door or window can have instead of its own type: each name once, in the way in which it opens now.
export function otherTypesFor(w: ModelWriter, { kind, typeId }: Pick<Opening, 'kind' | 'typeId'>): { own?: OtherType; others: OtherType[] } {
  const all = typesOfOthers(w, kind);
  const own = all.find(({ id }) => id === typeId);
  const names = [...new Set(all.map(({ name }) => name))].filter((name) => name !== own?.name);
  return { own, others: names.map((name) => all.find((each) => each.name === name && each.way === own?.way) ?? all.find((each) => each.name === name)!) };
}

/// One that shows how a type stands in a wall, in the size that most of them have.
function exampleOf(w: ModelWriter, type: number): { example: Opening; wall: Wall } {
  const walls = readWalls(w);
  const all = readOpenings(w, null, walls).filter(({ foreign, typeId }) => foreign && typeId === type);
  const sizeOf = ({ width, height }: Opening) => `${Math.round(width)} ${Math.round(height)}`;
  const alike = (one: Opening) => all.filter((other) => sizeOf(other) === sizeOf(one)).length;
  const [example] = all.sort((a, b) => alike(b) - alike(a));
  return example ? { example, wall: walls.find(({ id }) => id === example.wall)! } : refuse('model.err.noopening');
}

/// What a door or window is with another type: its middle and its sill stay. `dress` gives it the shape, once its
/// opening has the new size.
export function withOtherType(w: ModelWriter, old: Opening, guid: string): { next: Opening; dress: (to: Wall) => void } {
  const type = w.byGuid(guid) ?? refuse('model.err.gone');
  const { example, wall } = exampleOf(w, type);
  const { width, height } = example;
  const next: Opening = { ...old, width, height, offset: old.offset + (old.width - width) / 2, typeId: type, typeName: example.typeName };
  return {
    next,
    dress(to) {
      const seat = seatOf(w, example.id, wall, example);
      // half a turn where the one looks to the left of its wall and the other to the right
      seatAt(w, old.id, old.face === example.face ? seat : mul([-1, 0, 0, 0, 0, -1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1], seat), to, next);
      w.setShape(old.id, w.read.refs(w.read.a(w.read.r(example.id, 'Representation'), 'Representations')).map((shape) => w.copyLine(shape)));
      const [line, like] = [w.touch(old.id), w.touch(example.id)];
      for (const name of SAID) if (name in line) line[name] = like[name];
      // a name that says the type says the new one; one that a person gave stays
      const tag = (id: number) => w.read.str(w.read.a(id, 'Tag')) || '\0';
      for (const name of ['Name', 'ObjectType']) {
        const [text, theirs] = [old.id, example.id].map((id) => w.read.str(w.read.a(id, name)) ?? '');
        if (old.typeName && text.includes(old.typeName)) line[name] = w.L(theirs.replace(tag(example.id), tag(old.id)));
      }
      w.write(line);
      retype(w, old.id, type);
    },
  };
}
