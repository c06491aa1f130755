/// Requirements and what stands against them: the model, its checks, the V-model, ReqIF, and a history that can
/// be trusted.

export const VERSION = 1;

export { MESSAGES } from './messages';
export type { Problem, Severity } from './problem';
export * from './model';
export * from './audit';
export * from './checks';
export * from './vee';
export * from './tables';
export * from './reqif';
export * from './shared/xml';
