/// What the fix-up panel says: the engine's lines in words, and sizes of files.

import { has, t } from '../../../../shell/texts/i18n';

export interface AnyLine {
  code: string;
  [value: string]: unknown;
}

/// A line of a report or a refusal. One without a text shows its code and values, so that it can be reported.
export function lineText({ code, ...values }: AnyLine): string {
  const key = `ifcfix.${code.replace(/^fixup\./, '')}`;
  if (!has(key)) return `${code} ${JSON.stringify(values)}`;
  const worded = Object.entries(values).map(([name, value]) => [name, Array.isArray(value) ? `(${value.join(', ')})` : (value ?? '')]);
  return t(key, Object.fromEntries(worded)).trim();
}

const KB = 1024;
const MB = KB * KB;

export function sizeWords(bytes: number): string {
  if (bytes < MB) return `${Math.max(1, Math.round(bytes / KB))} KB`;
  return `${(bytes / MB).toFixed(bytes > 10 * MB ? 0 : 1)} MB`;
}
