/// What the plan editor knows of the whole building: its elements as records, and whose the picked ones are.

import type { DrawExtension, PickedItem } from '../../plan/draw/kit';
import type { PropsKit } from '../../plan/draw/props-kit';
import type { Room } from '../../spaces/spaces';
import type { ModelSnapshot } from './snapshot';

export interface PickedRecord {
  walls: string[]; // GlobalIds
  openings: string[]; // of doors and windows
  derived: { kind: string; guid: string }[];
  ext: { x: DrawExtension; it: PickedItem }[];
  others: number[]; // line ids of elements that no tool owns
  count: number;
  label: string; // the element's name when one is picked
}

declare module '../../plan/draw/kit' {
  interface DrawState {
    data: ModelSnapshot | null;
  }
  interface DrawKit {
    pickedElements(): PickedRecord;
    /// The underside of the ceiling over a point of the model's plan, above the storey; null without one.
    ceilingZ(storey: number, x: number, y: number): number | null;
  }
  interface DrawExtension {
    roomProps?(room: Room, kit: PropsKit): void;
  }
  interface ModelUi {
    wallsPicked(): string[];
    pickedElements(): PickedRecord;
    ceilingZ: DrawKit['ceilingZ'];
    edit(command: string): boolean;
  }
}
