/// Ways to settle clashes: proposals of each discipline for its own elements, tried on copies and listed best first.

export const VERSION = 1;
export * from './model';
export { blocksOf, boxOf, contact, holesFor } from './geometry';
export { COSTS, DISCIPLINES, mergeLimits, ownerOf } from './disciplines';
export { applyActions, checks, crossedPath, evaluate, nearest } from './sandbox';
export { hitLegs, ruleProposer, type Proposer } from './proposers';
export { addProposal, askAssistants, brief, type Brief, coordinate, type Coordination, findClashes, type Item } from './coordinate';
