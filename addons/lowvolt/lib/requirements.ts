/// The limits and factors that an installation is judged by, each with where it is from. A project may have its own.

export interface Requirement {
  /**
   * Also the name under which a project sets its own value, so renaming it cuts off settings
   * stored under the old name.
   */
  key: string;
  value: number;
  unit: string;
  cite: string;
  /**
   * Whether the value is a ceiling or a figure to reckon with; the report words it through
   * `lowvolt.read.`.
   */
  reading: 'most' | 'used';
}

/**
 * Percentages are written as 3, not 0.03. settingOf falls back to these values when a project has
 * no setting of its own or one that isn't above 0.
 */
export const REQUIREMENTS: readonly Requirement[] = [
  { key: 'dropLightPct', value: 3, unit: '%', cite: 'IEC 60364-5-52, table G.52.1', reading: 'most' },
  { key: 'dropPct', value: 5, unit: '%', cite: 'IEC 60364-5-52, table G.52.1', reading: 'most' },
  { key: 'dropFeederPct', value: 2, unit: '%', cite: '', reading: 'used' },
  { key: 'tFinalTN', value: 0.4, unit: 's', cite: 'IEC 60364-4-41, table 41.1', reading: 'most' },
  { key: 'tDistTN', value: 5, unit: 's', cite: 'IEC 60364-4-41, 411.3.2.3', reading: 'most' },
  { key: 'tFinalTT', value: 0.2, unit: 's', cite: 'IEC 60364-4-41, table 41.1', reading: 'most' },
  { key: 'tDistTT', value: 1, unit: 's', cite: 'IEC 60364-4-41, 411.3.2.4', reading: 'most' },
  { key: 'finalA', value: 63, unit: 'A', cite: 'IEC 60364-4-41, 411.3.2.2', reading: 'used' },
  { key: 'touchV', value: 50, unit: 'V', cite: 'IEC 60364-4-41, 411.5.3', reading: 'most' },
  { key: 'cMax', value: 1.1, unit: '', cite: 'IEC 60909-0, table 1', reading: 'used' },
  { key: 'cMin', value: 0.95, unit: '', cite: 'IEC 60909-0, table 1', reading: 'used' },
  { key: 'arcDistanceMm', value: 455, unit: 'mm', cite: 'IEEE 1584-2002, table 3', reading: 'used' },
  { key: 'thdVPct', value: 8, unit: '%', cite: 'EN 50160', reading: 'most' },
];

/**
 * Kept in step with the list by hand, since `key` is a plain string there. A name without an entry
 * would compile, but settingOf would throw for a project that doesn't set it.
 */
export type SettingKey = 'dropLightPct' | 'dropPct' | 'dropFeederPct' | 'tFinalTN' | 'tDistTN' | 'tFinalTT' | 'tDistTT' | 'finalA' | 'touchV' | 'cMax' | 'cMin' | 'arcDistanceMm' | 'thdVPct';

/// What the project says, or what is usual.
export const settingOf = (settings: Readonly<Record<string, number>>, key: SettingKey): number =>
  Object.hasOwn(settings, key) && settings[key] > 0 ? settings[key] : REQUIREMENTS.find((each) => each.key === key)!.value;
