/// Plans in working days: critical path, resources, cost over time, earned value, maintenance and risk.

export const VERSION = 1;

export * from './common';
export { cpm, lowerBound, normalise, topo, type CriticalPath, type Network, type Timing } from './cpm';
export * from './resources';
export * from './cost';
export * from './fourd';
export * from './turnaround';
export * from './risk';
export * from './plan';
