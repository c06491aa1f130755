/// Discrete-event simulation: entities flow from sources through queues, servers, conveyors and vehicles to
/// sinks; a building's rooms and doors become such a network for egress studies.

export const VERSION = 1;

export { NAME, problem, type About, type Problem, type Severity } from './problem';
export { Stream } from './shared/stream';
export * from './random';
export * from './stats';
export * from './model';
export type { BurstReport, DelayReport, JunctionReport, SinkReport, SourceReport } from './flow';
export type { ConveyorReport, QueueReport, ResourceReport, ServerReport } from './work';
export type { FleetReport, TransportReport } from './agv';
export { checkModel } from './check';
export * from './simulate';
export * from './people';
