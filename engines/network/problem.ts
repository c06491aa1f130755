/// What the solvers report: a code, the words, and what it is about.

export interface Problem {
  code: string;
  severity: 'error' | 'warning' | 'info';
  message: string;
  about: { kind: string; id: string }[];
  req?: { op: string; value: number; unit: string };
  found?: { value: number; unit: string };
}

export function problem(code: string, message: string, about: Problem['about'] = [], more: Partial<Problem> = {}): Problem {
  return { code, severity: 'error', message, about, ...more };
}
