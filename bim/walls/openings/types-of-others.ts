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

/// The types of other programs that something in a wall has, by name.
export function typesOfOthers(w: ModelWriter, kind: Opening['kind']): { guid: string; name: string }[] {
  const { filledBy } = w.hostIndex();
  return CLASSES[kind]
    .flatMap((name) => (w.file.schema.entity(name) ? w.index.ofType(name) : []))
    .filter((type) =>
      w.relationsOf(type, 'IFCRELDEFINESBYTYPE', 'RelatingType').some((relation) => w.read.refs(w.read.a(relation, 'RelatedObjects')).some((id) => filledBy.has(id) && !w.defNamed(id, FILL_PSET))),
    )
    .map((type) => ({ guid: w.guidOf(type) ?? '', name: w.read.str(w.read.a(type, 'Name')) ?? '' }))
    .filter(({ guid, name }) => guid && name)
    .sort((a, b) => a.name.localeCompare(b.name, undefined, { numeric: true }));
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
      for (const name of ['Name', 'ObjectType']) {
        const text = w.read.str(w.read.a(old.id, name));
        if (text && old.typeName && text.includes(old.typeName)) line[name] = w.L(text.replace(old.typeName, example.typeName));
      }
      w.write(line);
      retype(w, old.id, type);
    },
  };
}
