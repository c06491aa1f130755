/// What a copy onto other levels made, in words.

import { t } from '../../../shell/texts/i18n';
import { fmtLen, getDisplayUnits } from '../../core/units';
import { openingType, openingTypeName } from '../../walls/openings/opening-types';
import { KINDS, type LevelCounts, type Skipped } from './copy-to-levels';

/**
 * `kept` and `skipped` are told apart from the counts, so a copy that made nothing can still give
 * its reasons.
 */
export interface CopyResult {
  perLevel: readonly LevelCounts[];
  skipped: readonly Skipped[];
  kept: number;
}

/// `left` are the picked things that can't be copied this way.
export function report({ perLevel, skipped, kept }: CopyResult, left: number): string {
  const levels = perLevel.flatMap((counts) => {
    // A kind with a count of zero or none is left out, and a level with no kinds left gives no
    // entry at all.
    const what = KINDS.flatMap((kind) => (counts[kind] ? [t(`copylv.n.${kind}`, { n: counts[kind] })] : []));
    return what.length ? [t('copylv.level', { name: counts.name, what: what.join(', ') })] : [];
  });
  // Conditions that fail leave `false` in the list, which the filter removes before joining.
  return [
    levels.length ? t('copylv.done', { levels: levels.join('; ') }) : t('copylv.err.nothing'),
    ...skipped.map((each) => t(`copylv.skip.${each.why}`, { what: words(each), level: each.level })),
    kept > 0 && t('copylv.kept', { n: kept }),
    left > 0 && t('copylv.left', { n: left }),
    levels.length > 0 && t('copylv.notcopied'),
  ]
    .filter(Boolean)
    .join(' ');
}

function words({ kind, typeKey, width, height }: Skipped): string {
  // Doors and windows go by their type's name if it is found; the rest fall back to the word for
  // their kind.
  const type = kind === 'door' || kind === 'window' ? openingType(typeKey) : null;
  const name = type ? openingTypeName(type) : t(`copylv.kind.${kind}`);
  const unit = getDisplayUnits();
  // Without a width, or with 0, no size is given.
  return width ? `${name} ${fmtLen(width, unit)} × ${fmtLen(height, unit)}` : name;
}
