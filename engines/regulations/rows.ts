/// One element held against one rule.

import type { Rule } from './pack';
import { ruleBounds } from './profiles';

export interface CheckRow {
  kind: string; // "stair", "room"
  where: string;
  rule: Rule;
  found: number | null; // in the rule's unit; null when it could not be measured
  ok: boolean | null;
  guid: string;
}

const SLACK = 1e-6; // of the limit: figures of files carry the dust of their units

export function judge(rule: Rule, found: number | null): boolean | null {
  if (found === null || !Number.isFinite(found)) return null;
  const { low, high } = ruleBounds(rule);
  return (low === null || found >= low - Math.abs(low) * SLACK) && (high === null || found <= high + Math.abs(high) * SLACK);
}

export const row = (kind: string, where: readonly string[], rule: Rule, found: number | null | undefined, guid = ''): CheckRow => {
  const value = found === undefined || found === null || !Number.isFinite(found) ? null : found;
  return { kind, where: where.filter(Boolean).join(' '), rule, found: value, ok: judge(rule, value), guid };
};
