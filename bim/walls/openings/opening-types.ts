/// The built-in doors and windows. Their keys are stored in files; regulation checks tell from words in a
/// window's key how much of it opens: fixed, picture, transom, hung, slider.

import { t } from '../../../shell/texts/i18n';

export interface OpeningType {
  key: string;
  kind: 'door' | 'window';
  width: number; // mm, of a new one
  height: number;
  sill: number;
  leaves?: 1 | 2;
  sidelites?: boolean;
  bifold?: boolean;
  slide?: boolean;
  pocket?: boolean;
  barn?: boolean;
  garage?: boolean;
  revolving?: boolean;
  pivot?: boolean;
  casement?: boolean;
  rail?: boolean; // two sashes one over the other
  stile?: boolean; // two sashes side by side
  well?: boolean; // stands below the ground, behind a window well
  louvred?: boolean;
  glazed?: boolean; // a door with a pane in its leaf
  lod?: number;
}

type Flags = Omit<OpeningType, 'key' | 'kind' | 'width' | 'height' | 'sill'>;

const door = (key: string, width: number, height: number, flags: Flags): OpeningType => ({ key: `door-${key}`, kind: 'door', width, height, sill: 0, ...flags });
const window = (key: string, width: number, height: number, sill: number, flags: Flags = {}): OpeningType => ({ key: `win-${key}`, kind: 'window', width, height, sill, ...flags });

/// The first one is taken where nobody named a type.
export const DOOR_TYPES: readonly OpeningType[] = [
  door('single', 900, 2100, { leaves: 1 }),
  door('double', 1600, 2100, { leaves: 2 }),
  door('glazed', 900, 2100, { leaves: 1, glazed: true }),
  door('sidelites', 1700, 2100, { leaves: 1, sidelites: true }),
  door('sliding', 1800, 2100, { slide: true, glazed: true }),
  door('pocket', 900, 2100, { pocket: true }),
  door('barn', 900, 2100, { barn: true }),
  door('bifold', 1200, 2100, { bifold: true }),
  door('pivot', 1100, 2400, { leaves: 1, pivot: true }),
  door('louvred', 800, 2100, { leaves: 1, louvred: true }),
  door('revolving', 2000, 2300, { revolving: true, glazed: true }),
  door('garage', 2500, 2125, { garage: true }),
];

export const WINDOW_TYPES: readonly OpeningType[] = [
  window('casement', 1000, 1200, 900, { casement: true }),
  window('tiltturn', 1000, 1200, 900),
  window('fixed', 1000, 1200, 900),
  window('picture', 2000, 1500, 600),
  window('transom', 1000, 400, 2100),
  window('hung', 900, 1400, 800, { rail: true }),
  window('slider', 1600, 1200, 900, { stile: true }),
  window('louvred', 800, 1200, 900, { louvred: true }),
  window('basement', 1000, 600, 1600, { well: true, casement: true }),
];

/// Roof windows stand in roofs, not in walls, and are offered apart from the others.
export const ROOF_WINDOW: OpeningType = window('roof', 780, 1180, 0);

const ALL = new Map([...DOOR_TYPES, ...WINDOW_TYPES, ROOF_WINDOW].map((type) => [type.key, type]));

export const openingType = (key: string | null | undefined): OpeningType | null => ALL.get(key ?? '') ?? null;

export function openingTypeName({ key }: Pick<OpeningType, 'key'>): string {
  const text = `model.ot.${key}`;
  const name = t(text);
  return name === text ? key : name;
}

/// How finely a type is modelled, on the scale of element types.
export const openingLod = (type: Pick<OpeningType, 'lod'> | null | undefined): number => type?.lod ?? 300;

/// What flipping an opening's hand changes: the hinges, the way it slides or the way it folds. Null when it has
/// no hand.
export function handKind(type: OpeningType): 'hinges' | 'slides' | 'folds' | null {
  if (type.bifold) return 'folds';
  if (type.kind === 'door' && (type.slide || type.pocket || type.barn)) return 'slides';
  return type.leaves === 1 || type.casement || type.key === 'win-tiltturn' ? 'hinges' : null;
}
