/// The kinds of elements that a colour look tells apart, in the order of its legend.

export const ELEMENT_KINDS = [
  'wall',
  'curtain',
  'window',
  'door',
  'floor',
  'roof',
  'ceiling',
  'stair',
  'railing',
  'column',
  'beam',
  'foundation',
  'furniture',
  'services',
  'electrical',
  'site',
  'room',
  'other',
] as const;

export type ElementKind = (typeof ELEMENT_KINDS)[number];

/// The first pattern that a class name fits, "Ifc" left out, decides.
const KINDS: [RegExp, ElementKind][] = [
  [/^Wall/, 'wall'],
  [/^(CurtainWall|Plate)/, 'curtain'],
  [/^Window/, 'window'],
  [/^Door/, 'door'],
  [/^(Slab|Pavement)/, 'floor'],
  [/^(Roof|Chimney)/, 'roof'],
  [/^Covering/, 'ceiling'],
  [/^(Stair|Ramp)/, 'stair'],
  [/^Railing/, 'railing'],
  [/^Column/, 'column'],
  [/^(Beam|Member)/, 'beam'],
  [/^(Footing|Pile|DeepFoundation|CaissonFoundation)/, 'foundation'],
  [/^(Furni|SystemFurniture)/, 'furniture'],
  [/^(Electric|LightFixture|Lamp|Outlet|Cable|Switching|ProtectiveDevice|Communication|AudioVisual|Junction|Motor|Transformer|SolarDevice|Alarm)/, 'electrical'],
  [/^(Flow|Distribution|Duct|Pipe|AirTerminal|Sanitary|Valve|Pump|Fan|Boiler|Chiller|Coil|Damper|Tank|Waste|FireSuppression|SpaceHeater|Unitary|Heat|Cool|Humidifier|Evaporat|Condenser|Burner|Compressor|Filter|Intercept|Medical|Stack|Tube|Vibration|Actuator|Controller|Sensor|Energy|Engine)/, 'services'],
  [/^(Geo|Civil|Site|Earthworks|Course|Kerb|Rail|TrackElement|Sign|Bearing)/, 'site'],
  [/^Space/, 'room'],
];

const known = new Map<string, ElementKind>();

export function kindOfClass(cls: string): ElementKind {
  let kind = known.get(cls);
  if (!kind) {
    const name = cls.replace(/^Ifc/i, '');
    known.set(cls, (kind = KINDS.find(([pattern]) => pattern.test(name))?.[1] ?? 'other'));
  }
  return kind;
}

/// Elements that are mostly glass, and may keep their own see-through look.
export const isGlass = (cls: string): boolean => /^Ifc(Window|CurtainWall)/i.test(cls);
