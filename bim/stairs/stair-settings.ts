/// How stairs draw in a plan, as its view says.

import { recordOf } from '../write/rows';

export interface StairSettings {
  detail: 'scale' | 'outline' | 'simple' | 'full'; // "scale" leaves the choice to the view's scale
  numbers: 'all' | 'ends' | 'none';
  text: boolean;
  breakLine: boolean;
  above: boolean; // what lies above the cut, dashed
}

export function cleanStairs(raw: unknown): StairSettings {
  const { detail, numbers, text, breakLine, above } = recordOf(raw);
  return {
    detail: (['outline', 'simple', 'full'] as const).find((each) => each === detail) ?? 'scale',
    numbers: (['ends', 'none'] as const).find((each) => each === numbers) ?? 'all',
    text: text !== false,
    breakLine: breakLine !== false,
    above: above !== false,
  };
}
