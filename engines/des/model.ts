/// What a simulation is made of, as a person or a program writes it. Times are numbers in the model's own unit.

import type { Distribution } from './random';

export interface Model {
  nodes: NodeSpec[];
}

/// Where entities go next: one node; drawn by weight; by an attribute of theirs; or the least waiting work.
export type Routing =
  | string
  | { to: string; p: number }[]
  | { by: 'attr'; key: string; map?: Record<string, string>; default?: string }
  | { least: { to: string; extra?: number }[] };

/// When something can be worked with: shifts that repeat from time 0, and breakdowns by the clock.
export interface Working {
  shifts?: { period: number; on: [from: number, to: number][] };
  breakdowns?: { every: Distribution; repair: Distribution };
}

interface Named {
  name: string; // unique; the node's random numbers hang on it too
}

interface Emitting extends Named {
  to: Routing;
  kind?: string; // of the entities, for the sinks' reports; the node's name when missing
  attrs?: Record<string, unknown>;
}

export interface SourceSpec extends Emitting {
  type: 'source';
  arrival: Distribution; // time between arrivals
  start?: number;
  stop?: number;
  max?: number;
  batch?: number;
  onFull?: string; // "block" holds the entity back, anything else loses it
}

export interface BurstSpec extends Emitting {
  type: 'burst';
  count: number;
  at: Distribution; // when each one sets out; all count from time 0
}

export interface JunctionSpec extends Named {
  type: 'junction';
  to: Routing;
}

export interface DelaySpec extends Named {
  type: 'delay';
  time: Distribution;
  to: Routing;
}

export interface QueueSpec extends Named {
  type: 'queue';
  capacity?: number; // unlimited when missing
  to: Routing;
}

export interface ServerSpec extends Named, Working {
  type: 'server';
  units?: number; // how many it works on at a time, 1 when missing
  service: Distribution;
  line?: number; // how many more it accepts while all units are taken, 0 when missing
  needs?: Record<string, number>; // units of resources, held while it works
  leaves?: string; // the junction that an entity leaves when work on it starts
  to: Routing;
}

export interface ResourceSpec extends Named, Working {
  type: 'resource';
  units: number;
}

export interface ConveyorSpec extends Named {
  type: 'conveyor';
  length: number;
  speed: number;
  spacing: number; // from the front of one entity to the front of the next
  to: Routing;
}

export interface FleetSpec extends Named {
  type: 'fleet';
  vehicles: number;
  speed: number;
  start: string; // the place where the vehicles stand at first
  track: { from: string; to: string; length: number; oneWay?: boolean }[]; // places are nodes or points on the way
  handling?: Distribution; // for loading, and again for unloading
}

export interface TransportSpec extends Named {
  type: 'transport'; // entities wait here for a vehicle that takes them to the next node
  fleet: string;
  to: Routing;
}

export interface SinkSpec extends Named {
  type: 'sink';
}

export type NodeSpec =
  | SourceSpec
  | BurstSpec
  | JunctionSpec
  | DelaySpec
  | QueueSpec
  | ServerSpec
  | ResourceSpec
  | ConveyorSpec
  | FleetSpec
  | TransportSpec
  | SinkSpec;
