/// What the reading of an IFCX file has to say, in as few lines as possible.

import { t } from '../../shell/texts/i18n';
import type { IfcxIssue } from '../ifc/forms/ifcx/file';

export interface IssueLine {
  level: IfcxIssue['level'];
  text: string;
}

const LEVELS = ['error', 'warning', 'info'];
const LONGEST = 60; // characters of a path

/// Issues of one level, code, attribute and address are one line; errors come first.
export function ifcxIssueLines(issues: readonly IfcxIssue[]): IssueLine[] {
  const lines = new Map<string, { issue: IfcxIssue; count: number }>();
  for (const issue of issues) {
    const key = JSON.stringify([issue.level, issue.code, issue.attribute, issue.vars.uri]);
    const same = lines.get(key);
    if (same) same.count++;
    else lines.set(key, { issue, count: 1 });
  }
  return [...lines.values()]
    .sort((a, b) => LEVELS.indexOf(a.issue.level) - LEVELS.indexOf(b.issue.level))
    .map(({ issue, count }) => {
      const path = String(issue.path ?? issue.vars.path ?? '');
      const text = t(`ifcx.issue.${issue.code}`, {
        ...issue.vars,
        path: path.length > LONGEST ? `…${path.slice(-LONGEST)}` : path,
        attribute: issue.attribute ?? '',
        where: issue.where ? ` (${issue.where})` : '',
      });
      return { level: issue.level, text: count > 1 ? `${text} (×${count})` : text };
    });
}
