/// The walls, floors and roofs that are framed as panels, kept on the project with what they are made of; and what is
/// wrong with a panel.

import { refuse } from '../../../base/refusal';
import { op } from '../../write/operation';
import type { ModelWriter } from '../../write/writer';
import { ownSet } from '../../write/own-sets';
import { STOCK } from './nesting';
import { cutList, type Panel, type PanelSettings } from './panel';

export interface StoredPanel extends PanelSettings {
  id: string;
  host: string; // GlobalId
  rim: boolean;
  blocking: boolean;
}

/**
 * Stored panels are found by this name, so a new name would leave those in existing models unread.
 */
export const PANELS_PSET = 'Orvane_FramingPanels';
/**
 * Reading cuts a longer list off here, while saving refuses it.
 */
const MOST = 200;
/**
 * Lets the inch spacing of 609.6 mm pass without a warning.
 */
const WIDEST = 610; // mm, between the studs of a wall

const isRecord = (value: unknown): value is Record<string, unknown> => typeof value === 'object' && value !== null && !Array.isArray(value);

/**
 * Gives a copy with known fields only, or null when the kind, host, material, size or spacing
 * cannot be used. Missing rim and blocking count as true; an id that is not text becomes empty and
 * is named later.
 */
function cleanPanelSpec(raw: unknown): StoredPanel | null {
  if (!isRecord(raw)) return null;
  const { id, host, kind, material, size, spacing, rim = true, blocking = true } = raw;
  const known = kind === 'wall' || kind === 'floor' || kind === 'roof';
  if (!known || typeof host !== 'string' || !host || typeof material !== 'string' || typeof size !== 'string') return null;
  const gap = Number(spacing);
  // Written as a negation so that NaN is turned away too.
  if (!(gap >= 100 && gap <= 3000)) return null;
  return { id: typeof id === 'string' ? id.slice(0, 40) : '', host, kind, material, size, spacing: gap, rim: !!rim, blocking: !!blocking };
}

/// Stored panels as they can be used; nothing when none can.
export function cleanFraming(raw: unknown): { panels: StoredPanel[] } | null {
  if (!isRecord(raw)) return null;
  // The cut comes before the cleaning, so unusable entries count towards the limit.
  const panels = (Array.isArray(raw.panels) ? raw.panels.slice(0, MOST) : []).flatMap((each) => cleanPanelSpec(each) ?? []);
  const taken = new Set<string>();
  for (const [i, panel] of panels.entries()) {
    if (!panel.id || taken.has(panel.id)) {
      // The number is the place among the usable panels, counted from 1. Earlier panels keep their
      // ids, and a later one with the same id is renamed.
      panel.id = `p${i + 1}`;
      while (taken.has(panel.id)) panel.id += 'x';
    }
    taken.add(panel.id);
  }
  return panels.length ? { panels } : null;
}

const storedText = (w: ModelWriter): string => ownSet(w, w.index.ofType('IFCPROJECT')[0] ?? 0, PANELS_PSET)?.text('Panels') ?? '';

function parsed(json: string): unknown {
  try {
    return JSON.parse(json);
  } catch {
    // JSON never yields undefined, so it marks unreadable text apart from a stored null.
    return undefined;
  }
}

export const readPanels = (w: ModelWriter): StoredPanel[] => cleanFraming(parsed(storedText(w)))?.panels ?? [];

/// Text that cannot be read is not written over.
export const savePanels = (panels: readonly StoredPanel[]) =>
  op((w) => {
    const before = storedText(w);
    // Empty text passes, since nothing would be lost; the check comes before the write.
    if (before && parsed(before) === undefined) refuse('frm.err.file');
    if (panels.length > MOST) refuse('frm.err.many', { n: MOST });
    w.upsertPset(w.index.ofType('IFCPROJECT')[0], PANELS_PSET, [['Panels', 'IFCTEXT', JSON.stringify({ panels })]]);
    return { id: null, ids: [] };
  });

export interface PanelProblem {
  id: string;
  code: string;
  severity: 'error' | 'warning';
  msg: { key: string; vars: Record<string, string | number> };
  about: [];
  source: { kind: 'engine'; name: string };
  panel: string;
}

/**
 * Joins three sources: the issues of the panel itself, pieces longer than the longest stock, and
 * the studs of a wall standing too far apart.
 */
export function panelProblems(panel: Panel, stock: readonly number[] = STOCK, { name = '' }: { name?: string } = {}): PanelProblem[] {
  const problem = (code: string, severity: PanelProblem['severity'], values: Record<string, string | number>): PanelProblem => ({
    id: `frm:${code}:${name}:${values.at ?? values.size ?? values.mark ?? ''}`,
    code: `frm.${code}`,
    severity,
    msg: { key: `frm.prob.${code}`, vars: { name, ...values } },
    about: [],
    source: { kind: 'engine', name: 'plisset.framing' },
    panel: name,
  });
  const max = Math.max(...stock);
  const { kind, spacing } = panel.spec;
  return [
    ...panel.issues.map(({ code, ...values }) => problem(code, 'error', values)),
    ...cutList(panel).flatMap(({ mark, length }) => (length > max ? [problem('long', 'warning', { mark, length: Math.round(length), max })] : [])),
    ...(kind === 'wall' && spacing > WIDEST ? [problem('spacing', 'warning', { spacing })] : []),
  ];
}
