/// What this engine reports: a problem's code stands in its id, behind "pcb:".

export type Severity = 'error' | 'warning' | 'info';

export interface Problem {
  id: string;
  severity: Severity;
  message: string;
  [fact: string]: unknown; // `objects`, `found`, `req`, `line`, `fix` and the like
}

export function problem(code: string, message: string, facts: Readonly<Record<string, unknown>> = {}): Problem {
  return { id: `pcb:${code}`, severity: 'error', message, ...facts };
}
