export const VERSION = 1;

export { MESSAGES, msg, setTranslator } from './messages';
export { problem, type Problem, type Severity } from './problem';
