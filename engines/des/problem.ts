/*
 * Binds the shared problem maker to this engine's name.
 */
import { problemsOf } from './shared/problem';

export type { About, Problem, ProblemFacts, Severity } from './shared/problem';

export const NAME = 'wj-des';

export const problem = problemsOf(NAME);
