/// By which method a result was worked out, for the reader of a report. An engine stands alone, so each that
/// needs this file holds the same copy.

/// A written text, or the key of one that the caller words.
export type Worded = string | { key: string };

export interface Method {
  name: Worded;
  rule: Worded; // the rule or its reference in one line
  notes: Worded[]; // its limits
}

export function method(name: Worded, rule: Worded, notes: Worded[] = []): Method {
  return { name, rule, notes };
}
