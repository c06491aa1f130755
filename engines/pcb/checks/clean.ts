/// Settings typed by a person, laid over example values.

/// What a cleaner refuses: a code, and the field, row or line that it is about.
export interface CodeProblem {
  code: string;
  key?: string;
  row?: number;
  line?: number;
  [fact: string]: unknown;
}

/// Whether a field was left empty; blanks alone are no number either.
export const isEmpty = (value: unknown): boolean => value === undefined || value === null || (typeof value === 'string' && !value.trim());

/// Takes every value that is a number from 0 to 1000; a missing or empty one keeps the example.
export function cleanNumbers<T extends Record<string, number>>(input: unknown, example: T, code: string): { values: T; own: number; problems: CodeProblem[] } {
  const given = (typeof input === 'object' && input !== null ? input : {}) as Record<string, unknown>;
  const values: Record<string, number> = { ...example };
  const problems: CodeProblem[] = [];
  let own = 0;
  for (const key of Object.keys(example)) {
    const value = given[key];
    if (isEmpty(value)) continue;
    const read = typeof value === 'number' || typeof value === 'string' ? Number(value) : NaN;
    if (read >= 0 && read <= 1000) {
      values[key] = read;
      own++;
    } else problems.push({ code, key });
  }
  return { values: values as T, own, problems };
}
