/*
 * Binds the shared problem maker to this engine's "wj-sys" and passes on its types.
 */
import { problemsOf } from './shared/problem';

export type { About, Problem, ProblemFacts, Severity } from './shared/problem';

export const problem = problemsOf('wj-sys');
