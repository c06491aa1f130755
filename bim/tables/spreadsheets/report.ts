/// What an import would change, as a table to keep. Its heading is part of the file and stays English.

import { csvText } from '../../../base/csv';
import { t } from '../../../shell/texts/i18n';
import type { ChangePlan, PlannedChange, SkippedCell } from './changes';
import { cellOf, cellText } from './table';

export const noteText = ({ note }: PlannedChange): string => (note ? t(`propsheet.note.${note}`) : '');
export const whyText = ({ reason }: SkippedCell): string => t(`propsheet.why.${reason}`);
export const valueText = (value: PlannedChange['value']): string => cellText(cellOf(value));

export function reportCsv({ changes, skipped }: ChangePlan): string {
  return `\ufeff${csvText([
    ['Result', 'Element', 'GlobalId', 'Property', 'Old', 'New', 'Reason'],
    ...changes.map((each) => ['change', each.name, each.guid, each.column, valueText(each.old), valueText(each.value), noteText(each)]),
    ...skipped.map((each) => ['skipped', each.name, each.guid, each.column, '', each.value, whyText(each)]),
  ])}`;
}
