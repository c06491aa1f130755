/// What this engine reports. A dotted code carries its own area: "circuit.no-source", "deck.param".

export type Severity = 'error' | 'warning' | 'info';

export interface ProblemFacts {
  severity?: Severity;
  element?: string;
  line?: number;
  fix?: string;
  found?: unknown;
  req?: unknown;
}

export interface Problem extends ProblemFacts {
  code: string;
  severity: Severity;
  message: string;
}

export function problem(code: string, message: string, facts: ProblemFacts = {}): Problem {
  return { code, severity: 'error', message, ...facts };
}
