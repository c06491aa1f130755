/// What an engine reports about its input. An engine stands alone, so each that needs this file holds the
/// same copy.

export type Severity = 'error' | 'warning' | 'info';

export interface About {
  id: string | number;
  kind?: string; // "block", "node", "model", "section", "document"
  label?: string;
}

export interface ProblemFacts {
  found?: unknown; // the value met
  req?: unknown; // the limit it was held against
  from?: number;
  to?: number;
  vars?: Readonly<Record<string, unknown>>; // the values written into the text
}

export interface Problem extends ProblemFacts {
  id: string;
  code: string;
  severity: Severity;
  text: string;
  about: About[]; // empty when it is about the whole input
  source: { kind: 'engine'; name: string };
}

export type MakeProblem = (code: string, severity: Severity, text: string, about?: About[], facts?: ProblemFacts) => Problem;

/// The `problem` function of the engine with this short name. `prefix` stands before its codes, but not in ids.
export function problemsOf(name: string, prefix = ''): MakeProblem {
  return (code, severity, text, about = [], facts = {}) => ({
    id: `${name}:${code}:${about.map(({ id }) => id).join(',')}`,
    code: prefix + code,
    severity,
    text,
    about,
    source: { kind: 'engine', name },
    ...facts,
  });
}
