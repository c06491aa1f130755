/// What the structure tools read of the storey shown: grids in its plan, columns, beams and footings.

import type { DrawKit } from '../plan/draw/kit';
import { reading } from '../plan/tools/reading-ui';
import { readBeams, type Beam } from './beams';
import { readColumns, type Column } from './columns';
import { readFootings, readPiles, type Footing, type Pile } from './footings';
import { readGrids, toPlan, type Grid } from '../model/grids';

export interface StructureHere {
  grids: Grid[];
  columns: Column[];
  beams: Beam[];
  footings: Footing[];
  piles: Pile[];
}

export type Structure = () => StructureHere;

export const structureHere = (kit: () => DrawKit): Structure =>
  reading(
    kit,
    (w, level) => ({
      grids: toPlan(w, level, readGrids(w)),
      columns: readColumns(w, level),
      beams: readBeams(w, level),
      footings: readFootings(w, level),
      piles: readPiles(w, level),
    }),
    { grids: [], columns: [], beams: [], footings: [], piles: [] },
  );

/// The own grid, or null.
export const ownGridOf = ({ grids }: StructureHere): Grid | null => grids.find(({ own }) => own) ?? null;
