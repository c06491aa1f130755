/// What the plan editor knows of walls: their records, the loops that they close, and how they are measured.

import type { PropsKit } from '../../plan/draw/props-kit';
import type { SnapResult } from '../../plan/snap/snap';
import type { OpeningChanges } from '../openings/opening-writer';
import type { Hold } from '../hold';
import type { StoreyLoops } from '../loops/storey-loops';
import type { Outline } from '../outlines';
import type { MeasureLine } from '../square';
import type { LibraryEntry } from '../tools/library-openings';
import type { Opening, Wall, WallType } from '../wall';
import type { WallRecords } from './wall-records';

declare module '../../plan/draw/kit' {
  interface DrawState {
    readonly loops: StoreyLoops | null; // of the storey shown
    wallFrom: MeasureLine; // where lengths of walls are measured
    dims: boolean; // every wall shows its dimensions, not only the picked one
    outlines: Map<string, Outline>; // of the storey's walls, by GlobalId
  }
  interface DrawKit {
    readonly wallRecords: WallRecords | null;
    readonly holds: readonly Hold[]; // the locks that still have both their ends
    readonly wallsHere: readonly Wall[];
    wallsOn(level: number): readonly Wall[];
    openingsIn(wall: Wall): readonly Opening[];
    projectWallType(key: string): WallType | null;
    loopsOf(level: number): StoreyLoops | null;
    /// For moving a wall: neither it nor what is joined to it catches.
    snapBeside(p: [number, number], event: Pick<MouseEvent, 'shiftKey'>, wall: Wall): SnapResult;
  }
  interface DrawExtension {
    wallProps?(wall: Wall, kit: PropsKit): void;
    openingProps?(opening: Opening, kit: PropsKit): void;
  }
  interface ModelUi {
    /// Takes a door or window of the library into its tool. False for items of other kinds.
    placeLibrary(entry: LibraryEntry): boolean;
  }
}

declare module '../../plan/draw/props-kit' {
  interface PropsKit {
    run?(changes: OpeningChanges): void; // changes the door or window shown
  }
}
