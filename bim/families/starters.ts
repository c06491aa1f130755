/// Families to start from. Each is copied into the model when it is first used, and belongs to the project from then on.

import { FORMAT, readFamily, type FamilyRecipe, type Param, type Solid } from '../../engines/family';
import { t } from '../../shell/texts/i18n';
import { categoryOf } from './hosts';

type Corners = readonly [x0: string, x1: string, y0: string, y1: string, z0: string, z1: string];
type More = Partial<Pick<Solid, 'array' | 'visible' | 'detail'>>;

interface Starter {
  key: string; // its name stands under "fam.starter." and the key
  category: string;
  base?: string;
  params: readonly (readonly [key: string, value: number, kind?: Param['kind']])[];
  solids: readonly Omit<Solid, 'id'>[];
}

const box = (style: string, [x0, x1, y0, y1, z0, z1]: Corners, more: More = {}) => ({ op: 'box' as const, style, x0, x1, y0, y1, z0, z1, ...more });
const row = (count: string, dx: string, dz = '0'): More => ({ array: { count, dx, dy: '0', dz } });
const both = (inset: string): More => row('2', `Width - 2 * ${inset} - 60`);
const turned = (style: string, profile: [string, string][]) => ({ op: 'revolve' as const, style, plane: 'xz' as const, at: 'Width / 2', profile, axis: ['0', '0', '0', '1'] as [string, string, string, string], angle: '360' });

const frame = (depth: string): ReturnType<typeof box>[] => [
  box('white', ['0', 'Frame', `-${depth} / 2`, `${depth} / 2`, '0', 'Height'], row('2', 'Width - Frame')),
  box('white', ['Frame', 'Width - Frame', `-${depth} / 2`, `${depth} / 2`, 'Height - Frame', 'Height']),
];

const STARTERS: readonly Starter[] = [
  {
    key: 'window', category: 'window', base: 'win-fixed', params: [['Width', 1200], ['Height', 1200], ['Frame', 60], ['Columns', 2, 'integer'], ['Rows', 1, 'integer']],
    solids: [
      ...frame('70'),
      box('white', ['Frame', 'Width - Frame', '-35', '35', '0', 'Frame']),
      box('glass', ['Frame', 'Width - Frame', '-12', '12', 'Frame', 'Height - Frame']),
      box('white', ['Frame + (Width - 2 * Frame) / Columns - 20', 'Frame + (Width - 2 * Frame) / Columns + 20', '-25', '25', 'Frame', 'Height - Frame'], row('Columns - 1', '(Width - 2 * Frame) / Columns')),
      box('white', ['Frame', 'Width - Frame', '-25', '25', 'Frame + (Height - 2 * Frame) / Rows - 20', 'Frame + (Height - 2 * Frame) / Rows + 20'], row('Rows - 1', '0', '(Height - 2 * Frame) / Rows')),
    ],
  },
  {
    key: 'door', category: 'door', base: 'door-single', params: [['Width', 900], ['Height', 2100], ['Frame', 50], ['Glazed', 1, 'yesno']],
    solids: [
      ...frame('WallThickness'),
      box('wood', ['Frame', 'Width - Frame', 'WallThickness / 2 - 40', 'WallThickness / 2', '5', 'Height - Frame'], { visible: 'not Glazed' }),
      box('wood', ['Frame', 'Frame + 110', 'WallThickness / 2 - 40', 'WallThickness / 2', '5', 'Height - Frame'], { ...row('2', 'Width - 2 * Frame - 110'), visible: 'Glazed' }),
      box('wood', ['Frame + 110', 'Width - Frame - 110', 'WallThickness / 2 - 40', 'WallThickness / 2', '5', '205'], { ...row('2', '0', 'Height - Frame - 205'), visible: 'Glazed' }),
      box('glass', ['Frame + 110', 'Width - Frame - 110', 'WallThickness / 2 - 28', 'WallThickness / 2 - 12', '205', 'Height - Frame - 200'], { visible: 'Glazed' }),
      box('metal', ['Width - Frame - 130', 'Width - Frame - 30', 'WallThickness / 2', 'WallThickness / 2 + 50', '1040', '1060'], { detail: 'medium' }),
    ],
  },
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

const PREFIX = 'starter-';
let made: Map<string, FamilyRecipe> | null = null;

function all(): Map<string, FamilyRecipe> {
  return (made ??= new Map(STARTERS.map((starter) => [PREFIX + starter.key, recipeOf(starter)])));
}

function recipeOf({ key, category, base = '', params, solids }: Starter): FamilyRecipe {
  const { kind, hosting, ifc: [cls, predefined] } = categoryOf(category)!;
  const { family, errors } = readFamily({
    format: FORMAT, version: 1, key: PREFIX + key, name: t(`fam.starter.${key}`), kind, category, host: hosting === 'wall' ? 'wall' : 'none', base, ifc: { class: cls, predefined },
    params: params.map(([own, value, type = 'length']) => ({ key: own, kind: type, value, label: t(`fam.param.${own}`) })),
    solids: solids.map((solid, i) => ({ ...solid, id: `s${i + 1}` })),
    booleans: [], starter: true,
  });
  if (!family) throw new Error(`The starter ${key} does not read: ${errors[0].key}`);
  return family;
}

export const starters = (): FamilyRecipe[] => [...all().values()];
export const starterRecipe = (key: string): FamilyRecipe | null => (key.startsWith(PREFIX) ? (all().get(key) ?? null) : null);
export const isStarter = (key: string): boolean => key.startsWith(PREFIX) && all().has(key);
