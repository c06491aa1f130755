/// Connections in words.

import { t } from '../../../shell/texts/i18n';
import { fmtLen, getDisplayUnits, isMetric, lenMark, type DisplayUnit } from '../../core/units';
import { pipeRow } from '../runs/run';
import type { EquipmentPort } from './built';

/// "DN 25", "400 × 200"
export function portSize({ kind, shape, size, h = size, nominal }: Pick<EquipmentPort, 'kind' | 'shape' | 'size' | 'h' | 'nominal'>, units: DisplayUnit = getDisplayUnits()): string {
  // A pipe without a nominal size shows its measured size as a length. In metric units the DN
  // comes from the pipe table, or from the rounded size if no row is found.
  if (kind === 'pipe') return !nominal ? lenMark(size, units) : isMetric(units) ? `DN ${pipeRow('steel', '40', nominal)?.dn ?? Math.round(size)}` : `${nominal}"`;
  return shape === 'round' ? `Ø ${lenMark(size, units)}` : `${fmtLen(size, units)} × ${lenMark(h, units)}`;
}

/// "Main flow", "Return 3"
export function portName(name: string): string {
  // No match leaves `side` undefined, so "main-flow" goes on to the lookup below, while "return-3"
  // gives "return" and "3".
  const [, side, n] = /^(flow|return)-(\d+)$/.exec(name) ?? [];
  if (side) return t(`mep.port.n.${side}`, { n });
  const words = t(`mep.port.${name}`);
  return words === `mep.port.${name}` ? name : words;
}
