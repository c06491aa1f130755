/// The settings that new columns and beams share: their section, and how far up they reach.

import type { DrawKit } from '../plan/draw/kit';
import { isMetric } from '../../shell/units/display';
import { fieldsOf, type Choices, type OptionField } from '../plan/tools/options-ui';
import { allProfiles } from '../walls/profiles';
import { topLevelChoices } from '../model/levels';
import { boxOf, familyRows, findSection, sectionFamilies, sectionLabel, sectionNames } from './steel/sections';

/**
 * One object that is changed in place: memberFields fills the empty section and replaces a profile
 * or section that is no longer offered, and memberSpec reads the result. Values of shapes not in
 * use stay here, and are blanked only in what memberSpec returns.
 */
export interface MemberSettings {
  shape: 'rect' | 'round' | 'steel' | 'profile';
  width: number; // mm
  depth: number;
  family: string; // of steel sections; empty until one is offered
  section: string;
  usual: readonly [metric: string, imperial: string]; // the section that is offered first
  profileId: string; // of a drawn profile
  material: string;
  top: string; // GlobalId of a level, "next" for the one above, or "fixed"
  height: number;
}

export const MATERIALS = ['concrete', 'timber', 'steel'] as const;

/**
 * The changes are spread last, so they win over the defaults. Family and section start empty on
 * purpose, which tells memberFields to fill them from the usual pair.
 */
export const newMember = (changes: Partial<MemberSettings> = {}): MemberSettings => ({
  shape: 'rect', width: 300, depth: 300, family: '', section: '', usual: ['HEA200', 'W8x31'], profileId: '', material: 'concrete', top: 'next', height: 3000, ...changes,
});

/// The heights that something on the storey shown can reach up to.
export function topChoices({ S, t }: DrawKit): Choices {
  // The first level above is offered as "next" and not by its GlobalId, so the choice keeps its
  // meaning on another storey. With two levels above, the list is "next", the second one's
  // GlobalId, then "fixed"; with none above, only "fixed" is left.
  const [next, ...further] = topLevelChoices(S.data?.levels ?? [], S.level);
  return [...(next ? [['next', next.name] as const] : []), ...further.map(({ guid, name }) => [guid, name] as const), ['fixed', t('model.wall.top.fixed')]];
}

export function topOfSettings({ S }: DrawKit, { top, height }: Pick<MemberSettings, 'top' | 'height'>): { topLevel: string; height: number } {
  const above = topLevelChoices(S.data?.levels ?? [], S.level);
  // "fixed" matches no GlobalId, and neither does a level that isn't above the storey shown. Both
  // give an empty topLevel, with which topOf in members.ts takes the height instead.
  const level = top === 'next' ? above[0] : above.find(({ guid }) => guid === top);
  return { topLevel: level?.guid ?? '', height };
}

export function memberFields(kit: DrawKit, settings: MemberSettings, round: boolean): OptionField[] {
  const { t } = kit;
  const { choice, length } = fieldsOf(settings);
  const profiles = profileChoices(kit);
  // The chosen profile may be gone from the model by now. This has to come before the fields are
  // made, as they show what the settings hold.
  if (!profiles.some(([id]) => id === settings.profileId)) settings.profileId = profiles[0]?.[0] ?? '';
  const shapes = (['rect', ...(round ? ['round'] : []), 'steel', ...(profiles.length ? ['profile'] : [])] as const).map((shape) => [shape, t(`struct.shape.${shape}`)] as const);
  const tops = topChoices(kit);
  // Runs as long as no family is set. Metric units take the first of the usual pair, HEA200 by
  // default, and others the second; either name has to be one that findSection knows.
  if (!settings.family) {
    settings.section = settings.usual[isMetric(kit.units) ? 0 : 1];
    settings.family = findSection(settings.section)!.family;
  }
  const steel = findSection(settings.section);
  // After a change of family the old section belongs to another one, so a section of similar depth
  // takes its place. A section that still fits is kept, under the name the table gives it.
  settings.section = steel?.family === settings.family ? steel.name : firstOf(settings.family, settings.section);
  const sizes =
    settings.shape === 'steel'
      ? [choice('family', t('struct.family'), familyChoices()), choice('section', t('struct.section'), sizeChoices(settings.family))]
      : settings.shape === 'profile'
        ? [choice('profileId', t('sweep.profile'), profiles)]
        : settings.shape === 'round'
          ? [length('width', t('struct.diameter'))]
          : [length('width', t('struct.width')), length('depth', t('struct.depth'))];
  // On the topmost level "next" isn't offered, so the field shows "fixed" and the height field
  // appears with it. The list ends with "fixed" and so is never empty, which makes tops[0] certain
  // to exist.
  const top = { ...choice('top', t('struct.top'), tops), value: tops.some(([value]) => value === settings.top) ? settings.top : tops[0][0] } as OptionField;
  return [
    choice('shape', t('struct.shape'), shapes),
    ...sizes,
    ...(settings.shape === 'steel' ? [] : [choice('material', t('struct.material'), materialChoices(t))]),
    top,
    ...(top.kind === 'choice' && top.value === 'fixed' ? [length('height', t('struct.height'))] : []),
  ];
}

export const familyChoices = (): Choices => sectionFamilies().map(({ id }) => [id, id]);
export const sizeChoices = (family: string): Choices => sectionNames(family).map((name) => [name, sectionLabel(name)]);

/// The section of another family that is as deep as the one before.
export function firstOf(family: string, before: string): string {
  const old = findSection(before);
  const depth = old ? boxOf(old).depth : 200;
  const rows = familyRows(family);
  // Takes the first row in the table's order that is at most 10 mm shallower than before: from a
  // depth of 190, the first of 180 or more. If none is deep enough the last row is used, so the
  // family needs at least one row.
  return (rows.find((row) => boxOf(row).depth >= depth - 10) ?? rows[rows.length - 1]).name;
}

/// The drawn profiles that a member can have as its section.
export const profileChoices = ({ writer }: DrawKit): Choices => allProfiles(writer()).map(({ id, name }) => [id, name]);

export const materialChoices = (t: DrawKit['t']): Choices => MATERIALS.map((material) => [material, t(`struct.material.${material}`)]);

/// The settings as the operations take them.
export const memberSpec = (kit: DrawKit, settings: MemberSettings) => ({
  shape: settings.shape,
  width: settings.width,
  depth: settings.shape === 'round' ? settings.width : settings.depth,
  section: settings.shape === 'steel' ? settings.section : '',
  profileId: settings.shape === 'profile' ? settings.profileId : '',
  material: settings.shape === 'steel' ? 'steel' : settings.material,
  ...topOfSettings(kit, settings),
});
