/// The office's own standard, kept in the browser for all its projects.

import { officeRow, type OfficeRow, type OfficeStandard } from './standard';

const KEY = 'orvane.office';

export function sharedStandard(): OfficeRow | null {
  try {
    const kept: unknown = JSON.parse(localStorage.getItem(KEY) ?? 'null');
    return typeof kept === 'object' ? (kept as OfficeRow | null) : null;
  } catch {
    return null;
  }
}

/// Keeps a standard for the office. False when it is too large or the browser keeps nothing.
export function keepShared(standard: OfficeStandard): boolean {
  const before = sharedStandard();
  const row = officeRow(standard, { id: before?.id ?? 'office', version: (before?.record_version ?? 0) + 1, created: before?.created_at });
  if (!row) return false;
  try {
    localStorage.setItem(KEY, JSON.stringify(row));
    return true;
  } catch {
    return false;
  }
}
