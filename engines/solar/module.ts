/// Solar modules as their data sheets describe them.

export interface PvModule {
  id: string;
  name: string;
  starter: boolean; // it came with the program
  wp: number; // W at standard conditions
  voc: number; // V
  vmp: number;
  isc: number; // A
  imp: number;
  noct: number; // °C
  lengthMm: number;
  widthMm: number;
  thicknessMm: number;
  betaVoc: number; // change for each kelvin, as a share: of the open-circuit voltage,
  betaVmp: number; // of the voltage at full power,
  gammaPmax: number; // of the power,
  alphaIsc: number; // of the short-circuit current
  iamB0: number; // how much light a slanting sun loses in the glass
}

/// No maker's: a common size.
export const STARTER_MODULE: PvModule = {
  id: 'starter-430', name: '430 W', starter: true, wp: 430, voc: 38.6, vmp: 32.4, isc: 14.0, imp: 13.28, noct: 45,
  lengthMm: 1722, widthMm: 1134, thicknessMm: 30, betaVoc: -0.0025, betaVmp: -0.0029, gammaPmax: -0.003, alphaIsc: 0.0005, iamB0: 0.05,
};

const COEFFICIENTS = { betaVoc: [-0.01, 0, -0.0028], betaVmp: [-0.01, 0, -0.0028], gammaPmax: [-0.01, 0, -0.0035], alphaIsc: [0, 0.01, 0.0005], iamB0: [0, 0.3, 0.05] } as const;
const SIZES = ['wp', 'voc', 'vmp', 'isc', 'imp', 'noct', 'lengthMm', 'widthMm'] as const;

export interface CleanModule {
  ok: boolean;
  module: PvModule;
  errors: string[]; // names of the fields that fail
}

const empty = (value: unknown) => value === undefined || value === null || value === '';

export function cleanModule(given: unknown): CleanModule {
  const raw = (given && typeof given === 'object' ? given : {}) as Record<string, unknown>;
  const errors: string[] = [];
  const id = String(raw.id ?? '').trim().slice(0, 60);
  if (!id) errors.push('id');
  const module = { id, name: String(raw.name || id).trim().slice(0, 120), starter: raw.starter === true } as PvModule;
  const fail = (key: string) => void (errors.includes(key) || errors.push(key));
  for (const key of SIZES) {
    module[key] = empty(raw[key]) ? NaN : Number(raw[key]);
    if (!(module[key] > 0 && Number.isFinite(module[key]))) fail(key);
  }
  if (module.vmp >= module.voc) fail('vmp');
  if (module.imp >= module.isc) fail('imp');
  module.thicknessMm = empty(raw.thicknessMm) ? 30 : Number(raw.thicknessMm);
  if (!(module.thicknessMm > 0)) module.thicknessMm = 30;
  for (const key of Object.keys(COEFFICIENTS) as (keyof typeof COEFFICIENTS)[]) {
    const [low, high, usual] = COEFFICIENTS[key];
    const value = key === 'betaVmp' && empty(raw.betaVmp) ? raw.betaVoc : raw[key];
    module[key] = empty(value) ? usual : Number(value);
    if (!(module[key] >= low && module[key] <= high)) fail(key);
  }
  return { ok: !errors.length, module, errors };
}

export interface ModuleError {
  index: number;
  id: string;
  keys: string[];
}

/// The good ones in order; of two with the same id the first.
export function cleanModules(list: unknown): { modules: PvModule[]; errors: ModuleError[] } {
  const modules = new Map<string, PvModule>();
  const errors: ModuleError[] = [];
  (Array.isArray(list) ? list : []).forEach((each, index) => {
    const { ok, module, errors: keys } = cleanModule(each);
    if (!ok) errors.push({ index, id: module.id, keys });
    else if (modules.has(module.id)) errors.push({ index, id: module.id, keys: ['duplicate'] });
    else modules.set(module.id, module);
  });
  return { modules: [...modules.values()], errors };
}
