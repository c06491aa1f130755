/// Every type of record that is read, by its name. A type without a decoder is kept as it stands in the file.

import type { EntityDecoders, ObjectDecoders } from './decoder';
import { dimensions } from './dimensions';
import { fields } from './fields';
import { hatches } from './hatches';
import { inserts } from './inserts';
import { multileaders, multileaderStyles } from './multileaders';
import { objects } from './objects';
import { pictures } from './pictures';
import { shapes } from './shapes';
import { solids } from './solids';
import { parts } from './structure';
import { tableEntity, tableObjects } from './table-content';
import { tableStyles } from './table-styles';
import { tables } from './tables';
import { words } from './words';

const entities: EntityDecoders = { ...shapes, ...words, ...inserts, ...dimensions, ...hatches, ...pictures, ...solids, ...multileaders, ...tableEntity };

const nonGraphic: ObjectDecoders = { ...objects, ...tableObjects, ...tableStyles, ...fields, ...multileaderStyles };

export const DECODERS = { entities, objects: nonGraphic, tables, parts };
