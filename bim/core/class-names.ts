/// How IFC classes are shown to people: a word and an icon. Subtypes that only differ in how they are
/// stored ("IfcWallStandardCase") read as what they are.

import { iconNames } from '../../shell/icons/icon';
import { has, t } from '../../shell/texts/i18n';

/// "IfcWallStandardCase" as "WallStandardCase".
export const shortClass = (cls: string): string => cls.replace(/^Ifc/i, '');

const plainClass = (cls: string): string => shortClass(cls).replace(/(StandardCase|ElementedCase)$/, '');

/// "Wall" for one, "Walls" for several.
export function classLabel(cls: string, n = 1): string {
  const plain = plainClass(cls);
  const key = `class.${plain}`;
  if (has(key)) return t(key, { n });
  // "BuildingElementProxy" reads as "Building element proxy"
  const words = plain.replace(/(?<=[a-z0-9])(?=[A-Z])/g, ' ').toLowerCase();
  return words.charAt(0).toUpperCase() + words.slice(1);
}

const [project, site, building, storey, room] = iconNames('folder', 'map-pin', 'building', 'stack-2', 'room');
const [wall, curtain, door, window, opening] = iconNames('wall', 'curtain-wall', 'door', 'window', 'opening');
const [slab, floor, roof, stair, ramp, railing] = iconNames('slab', 'floor', 'roof', 'stair', 'ramp', 'railing');
const [column, beam, footing, pile, ceiling] = iconNames('column', 'beam', 'footing', 'pile', 'ceiling');
const [furniture, bath, pipe, lamp, plug, bolt] = iconNames('armchair', 'bath', 'pipeline', 'lamp', 'plug', 'bolt');
const [tree, grid, note, assembly, thing] = iconNames('trees', 'grid', 'pencil', 'components', 'box');

/// The first word that a class begins with decides.
const ICONS: [begin: string, icon: string][] = [
  ['Project', project],
  ['Site', site],
  ['BuildingStorey', storey],
  ['BuildingElement', thing],
  ['Building', building],
  ['Space', room],
  ['Zone', room],
  ['CurtainWall', curtain],
  ['Wall', wall],
  ['Door', door],
  ['Window', window],
  ['Opening', opening],
  ['Slab', slab],
  ['Plate', floor],
  ['Roof', roof],
  ['Stair', stair],
  ['Ramp', ramp],
  ['Railing', railing],
  ['Column', column],
  ['Beam', beam],
  ['Member', beam],
  ['Footing', footing],
  ['Pile', pile],
  ['Covering', ceiling],
  ['Furni', furniture],
  ['SystemFurniture', furniture],
  ['SanitaryTerminal', bath],
  ['FlowTerminal', assembly], // a lamp, an outlet or a basin: its type alone knows
  ['LightFixture', lamp],
  ['Lamp', lamp],
  ['Outlet', plug],
  ['Electric', plug],
  ['Cable', plug],
  ['Switching', plug],
  ['Sensor', plug],
  ['Protective', plug],
  ['Pipe', pipe],
  ['Duct', pipe],
  ['Flow', pipe],
  ['Fastener', bolt],
  ['MechanicalFastener', bolt],
  ['Geographic', tree],
  ['Grid', grid],
  ['Annotation', note],
  ['ElementAssembly', assembly],
];

export function classIcon(cls: string): string {
  const plain = shortClass(cls);
  return ICONS.find(([begin]) => plain.startsWith(begin))?.[1] ?? thing;
}
