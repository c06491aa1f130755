/// Families to start from. Each is copied into the model when it is first used, and belongs to the project from then on.

import { FORMAT, readFamily, type FamilyRecipe } from '../../engines/family';
import { t } from '../../shell/texts/i18n';
import { categoryOf } from './hosts';
import { both, box, row, turned, type Starter } from './starter-parts';
import { OPENINGS } from './starter-openings';

/**
 * What is built of boxes here is centred on x = 0 and starts at y = 0, while openings run from x =
 * 0 to Width. Repeated parts are drawn once and then copied: a table leg from -760 to -700 gets
 * its twin 1460 further, from 700 to 760. Five shelves give six boards, the lowest included, (2000
 * - 20) / 5 = 396 apart, so that the last one ends at 2000. A key has to be unique, because a
 * second one would replace the first in the map.
 */
const STARTERS: readonly Starter[] = [
  ...OPENINGS,
  {
    key: 'table', category: 'furniture', params: [['Width', 1600], ['Depth', 900], ['Height', 750], ['Top', 30]],
    solids: [
      box('wood', ['-Width / 2', 'Width / 2', '0', 'Depth', 'Height - Top', 'Height']),
      box('dark', ['-Width / 2 + 40', '-Width / 2 + 100', '40', '100', '0', 'Height - Top'], both('40')),
      box('dark', ['-Width / 2 + 40', '-Width / 2 + 100', 'Depth - 100', 'Depth - 40', '0', 'Height - Top'], both('40')),
    ],
  },
  {
    key: 'shelves', category: 'storage', params: [['Width', 900], ['Depth', 320], ['Height', 2000], ['Shelves', 5, 'integer'], ['Back', 1, 'yesno']],
    solids: [
      box('wood', ['-Width / 2', '-Width / 2 + 20', '0', 'Depth', '0', 'Height'], row('2', 'Width - 20')),
      box('wood', ['-Width / 2 + 20', 'Width / 2 - 20', '0', 'Depth', '0', '20'], row('Shelves + 1', '0', '(Height - 20) / Shelves')),
      box('solid', ['-Width / 2 + 20', 'Width / 2 - 20', '0', '8', '20', 'Height - 20'], { visible: 'Back' }),
    ],
  },
  {
    key: 'cupboard', category: 'storage', params: [['Width', 1200], ['Depth', 600], ['Height', 2200], ['Doors', 2, 'integer'], ['Plinth', 80]],
    solids: [
      box('dark', ['-Width / 2', 'Width / 2', '0', 'Depth - 60', '0', 'Plinth']),
      box('white', ['-Width / 2', 'Width / 2', '0', 'Depth - 20', 'Plinth', 'Height']),
      box('white', ['-Width / 2 + 2', '-Width / 2 + Width / Doors - 2', 'Depth - 20', 'Depth', 'Plinth + 2', 'Height - 2'], row('Doors', 'Width / Doors')),
      box('metal', ['-Width / 2 + Width / Doors - 50', '-Width / 2 + Width / Doors - 40', 'Depth', 'Depth + 25', 'Height / 2 - 80', 'Height / 2 + 80'], { ...row('Doors', 'Width / Doors'), detail: 'medium' }),
    ],
  },
  {
    key: 'wallshelf', category: 'wallpiece', params: [['Width', 900], ['Depth', 240], ['Height', 400], ['Shelves', 1, 'integer']],
    solids: [
      box('dark', ['-Width / 2', '-Width / 2 + 20', '0', 'Depth', '0', 'Height'], row('2', 'Width - 20')),
      box('wood', ['-Width / 2 + 20', 'Width / 2 - 20', '0', 'Depth', '0', '25'], row('Shelves + 1', '0', '(Height - 25) / Shelves')),
    ],
  },
  {
    key: 'mirror', category: 'wallpiece', params: [['Width', 600], ['Depth', 40], ['Height', 800], ['Frame', 30]],
    solids: [
      box('metal', ['-Width / 2', '-Width / 2 + Frame', '0', 'Depth', '0', 'Height'], row('2', 'Width - Frame')),
      box('metal', ['-Width / 2 + Frame', 'Width / 2 - Frame', '0', 'Depth', '0', 'Frame'], row('2', '0', 'Height - Frame')),
      box('glass', ['-Width / 2 + Frame', 'Width / 2 - Frame', '0', 'Depth / 2', 'Frame', 'Height - Frame']),
    ],
  },
  {
    key: 'counter', category: 'furniture', params: [['Width', 2400], ['Depth', 600], ['Height', 900], ['Units', 4, 'integer'], ['Top', 40]],
    solids: [
      box('dark', ['-Width / 2', 'Width / 2', '0', 'Depth - 60', '0', '100']),
      box('white', ['-Width / 2', 'Width / 2', '0', 'Depth - 40', '100', 'Height - Top']),
      box('wood', ['-Width / 2 + 2', '-Width / 2 + Width / Units - 2', 'Depth - 40', 'Depth - 20', '102', 'Height - Top - 4'], row('Units', 'Width / Units')),
      box('stone', ['-Width / 2', 'Width / 2', '0', 'Depth', 'Height - Top', 'Height']),
    ],
  },
  {
    key: 'pendant', category: 'light', params: [['Width', 400], ['Height', 900], ['Shade', 240]],
    solids: [
      turned('metal', [['0', '0'], ['Width / 2', '0'], ['Width / 5', 'Shade'], ['0', 'Shade']]),
      turned('dark', [['0', 'Shade'], ['5', 'Shade'], ['5', 'Height - 25'], ['0', 'Height - 25']]),
      turned('metal', [['0', 'Height - 25'], ['55', 'Height - 25'], ['55', 'Height'], ['0', 'Height']]),
    ],
  },
  {
    key: 'planter', category: 'generic', params: [['Width', 500], ['Height', 1400], ['Pot', 450]],
    solids: [
      turned('stone', [['0', '0'], ['Width * 0.35', '0'], ['Width / 2', 'Pot'], ['0', 'Pot']]),
      turned('green', [['0', 'Pot'], ['Width * 0.2', 'Pot'], ['Width * 0.75', 'Pot + (Height - Pot) * 0.45'], ['Width * 0.55', 'Pot + (Height - Pot) * 0.8'], ['0', 'Height']]),
    ],
  },
];

/**
 * Keeps the keys of starters apart from others. The lookups test it first, so a key without it is
 * answered without building the map.
 */
const PREFIX = 'starter-';
/**
 * Null until a starter is first asked for, then kept together with the names and labels that t
 * gave at that moment.
 */
let made: Map<string, FamilyRecipe> | null = null;

function all(): Map<string, FamilyRecipe> {
  // All are built together. If one throws, the map is not stored and the next call tries again.
  return (made ??= new Map(STARTERS.map((starter) => [PREFIX + starter.key, recipeOf(starter)])));
}

/**
 * Turns the short notation into a full recipe: a param without a kind becomes a length, and solids
 * are numbered s1, s2 and so on by their place. Putting a new solid in between therefore shifts
 * the ids after it.
 */
function recipeOf({ key, category, base = '', params, solids }: Starter): FamilyRecipe {
  // The category has to be one that categoryOf knows: the type check is silenced here, and taking
  // apart a missing result would throw.
  const { kind, hosting, ifc: [cls, predefined] } = categoryOf(category)!;
  const { family, errors } = readFamily({
    format: FORMAT, version: 1, key: PREFIX + key, name: t(`fam.starter.${key}`), kind, category, host: hosting === 'wall' ? 'wall' : 'none', base, ifc: { class: cls, predefined },
    params: params.map(([own, value, type = 'length']) => ({ key: own, kind: type, value, label: t(`fam.param.${own}`) })),
    solids: solids.map((solid, i) => ({ ...solid, id: `s${i + 1}` })),
    booleans: [], starter: true,
  });
  // An error here lies in the list above and not in what a user entered, so it is thrown, with the
  // starter's key and the first error.
  if (!family) throw new Error(`The starter ${key} does not read: ${errors[0].key}`);
  return family;
}

/**
 * A new array at each call, but with the same recipe objects in it, so a change made to one would
 * show up in later calls.
 */
export const starters = (): FamilyRecipe[] => [...all().values()];
/**
 * Expects the key with its prefix, 'starter-table' and not 'table'. Gives null for anything else.
 */
export const starterRecipe = (key: string): FamilyRecipe | null => (key.startsWith(PREFIX) ? (all().get(key) ?? null) : null);
export const isStarter = (key: string): boolean => key.startsWith(PREFIX) && all().has(key);
