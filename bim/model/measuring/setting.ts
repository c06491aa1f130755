/// The project's measuring method, kept in the model so that the file says to every reader how it was measured.

import type { Translate } from '../../../base/texts';
import { refuse } from '../../../base/refusal';
import type { ModelWriter } from '../../write/writer';
import { cleanMethod, DEFAULT_METHOD, defaultMethod, findMethod, isDefault, methodRule, outlineArea, QUANTITIES, type Method, type MethodRule, type Quantity } from './methods';

export const METHOD_PSET = 'Orvane_Measurement';
const MM2 = { m2: 1e6, mm: 1 };

export interface MethodSetting {
  id: string;
  method: Method;
  own: Method | null;
  missing: boolean; // a method is named that nobody has
}

export function readMethodSetting(w: ModelWriter): MethodSetting {
  const plain = { id: DEFAULT_METHOD, method: defaultMethod(), own: null, missing: false };
  const [project] = w.index.ofType('IFCPROJECT');
  const set = project === undefined ? null : w.readPset(project, METHOD_PSET);
  const id = String(set?.Method ?? '').trim();
  if (!id || id === DEFAULT_METHOD) return plain;
  let own: Method | null = null;
  try {
    const { method } = cleanMethod(JSON.parse(String(set?.MethodFile ?? '')));
    if (method?.id === id && !findMethod(id)) own = method;
  } catch {
    // a method that can't be read is one that is missing
  }
  const method = findMethod(id, own ? [own] : []);
  return method ? { id, method, own, missing: false } : { ...plain, id, missing: true };
}

/// Inside a run: makes a method the project's.
export function writeMethodSetting(w: ModelWriter, id: string, own: Method | null = null): Method {
  const method = findMethod(id, own ? [own] : []) ?? refuse('measure.err.unknown');
  const [project] = w.index.ofType('IFCPROJECT');
  if (project === undefined) refuse('measure.err.noproject');
  if (isDefault(method) && !w.readPset(project, METHOD_PSET)) return method;
  w.upsertPset(project, METHOD_PSET, [
    ['Format', 'IFCLABEL', 'orvane-quantities 1'],
    ['Method', 'IFCIDENTIFIER', method.id],
    ['MethodName', 'IFCLABEL', method.name],
    ['MethodFile', 'IFCTEXT', own?.id === id && !findMethod(id) ? JSON.stringify(own) : ''],
  ]);
  return method;
}

/// The project's rule for a quantity, for areas in mm²; nothing when it measures plainly.
export function ruleOf(w: ModelWriter, quantity: Quantity): MethodRule | null {
  const { method } = readMethodSetting(w);
  return isDefault(method) ? null : methodRule(method, quantity, MM2);
}

/// What a schedule needs to measure by a method and to say so.
export interface MeasureContext {
  method: Method;
  rules: Record<Quantity, MethodRule>;
  line: string;
  /// The net area of a wall's side.
  net(gross: number, holes: readonly number[]): number;
}

/// Nothing for the plain way of measuring. The snapshot would serve for walls that are measured otherwise at junctions.
export function measureCtx(_snapshot: unknown, method: Method, t: Translate): MeasureContext | null {
  if (isDefault(method)) return null;
  const rules = Object.fromEntries(QUANTITIES.map((key) => [key, methodRule(method, key, MM2)])) as Record<Quantity, MethodRule>;
  return { method, rules, line: methodLine(method, t), net: (gross, holes) => outlineArea(gross, holes, rules['wall.side']).net };
}

export function methodLine(method: Method, t: Translate): string {
  const { title, edition, publisher, read } = method.source;
  const { state, by, date } = method.review;
  const openings = method.quantities['wall.side']?.openings;
  const source = [title, edition, publisher].filter(Boolean).join(', ');
  return [
    t('measure.line', { name: method.name }),
    openings?.state === 'stated' && t('measure.openings', { area: `${openings.minArea} ${openings.unit === 'ft2' ? 'ft²' : 'm²'}`, clause: openings.clause }),
    method.quantities['wall.side']?.junctions.mode === 'clear' && t('measure.line.clear'),
    method.quantities['finish.wall']?.reveals.measured && t('measure.line.reveals'),
    source && t(read ? 'measure.line.source' : 'measure.line.from', { source, read }),
    state === 'checked' ? t('measure.review.checked', { by, date }) : source && t('measure.review.unchecked'),
  ].filter(Boolean).join(' ');
}
