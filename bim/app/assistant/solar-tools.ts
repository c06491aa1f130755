/// Tools for solar arrays: which roofs have room, what is placed on them, what it yields in a year, and how it is strung
/// and wired.

import type { JsonSchema } from '../../../base/json-schema';
import { type Fields, type ToolDefinition, ToolError } from '../../../base/tool-dispatcher';
import {
  buildOneline, cleanModule, DEFAULT_CODE, DEFAULT_LOSSES, DEFAULT_STRING, designSystem, fitFace, hasRoom, liesOn, onelineProblems, onelineRecord, STARTER_INVERTER, STARTER_MODULE,
  type Inverter, type Orient, type PvModule, type PvProblem, type Sky, type SolarSite, type WireCode,
} from '../../../engines/solar';
import { t } from '../../../shell/texts/i18n';
import type { HalvynContext, ModelEntry } from '../../core/state';
import { placeArray, readArrays, removeArrays, type PvArray } from '../../services/solar/arrays';
import { onelineSvg } from '../../services/solar/oneline-svg';
import { solarSite } from '../../services/solar/settings';
import { facesIn, shadesIn } from '../../services/solar/sunlight';
import { findYield } from '../../services/solar/year';
import type { Doer } from './steps';
import { guid, input, levelRef, level, m2, mm, round, toolHands } from './tool-parts';

/**
 * faces limits the roof faces listed; svg is the greatest length of a drawing, in characters of
 * its text.
 */
const MOST = { faces: 200, svg: 60_000 };
const number = (minimum: number, maximum: number, description?: string): JsonSchema => ({ type: 'number', minimum, maximum, ...(description && { description }) });
const text = (maxLength: number, description: string): JsonSchema => ({ type: 'string', minLength: 1, maxLength, description });

/**
 * Only lat is required, as that is what siteOf works from.
 */
const site: JsonSchema = { ...input({ lat: number(-90, 90), lon: number(-180, 180) }, ['lat']), description: 'Where it stands, when the model doesn’t say' };
const module: JsonSchema = {
  ...input({
    id: text(60, 'Any'), name: text(120, 'Any'), wp: number(1, 5000, 'Peak power in W'), voc: number(0.1, 2000), vmp: number(0.1, 2000), isc: number(0.1, 1000), imp: number(0.1, 1000), noct: number(1, 100, '°C'), lengthMm: number(1, 10_000), widthMm: number(1, 10_000), thicknessMm: number(1, 500),
    betaVocPctPerK: number(-1, 0, 'Percent for each kelvin'), betaVmpPctPerK: number(-1, 0), gammaPmaxPctPerK: number(-1, 0),
  }, ['wp', 'voc', 'vmp', 'isc', 'imp', 'lengthMm', 'widthMm']),
  description: 'From its datasheet; a usual 430 W module without it',
};
/**
 * Nothing is required: inverterFrom fills the gaps from the starter inverter.
 */
const inverter: JsonSchema = { ...input({ name: text(120, 'Any'), vdcMax: number(1, 5000, 'Highest input voltage'), mpptMin: number(0, 5000), mpptMax: number(0, 5000, '0 = no upper end'), pacKw: number(0.1, 100_000, 'AC power in kW'), inputs: { type: 'integer', minimum: 1, maximum: 1000, description: 'Strings that it takes' } }), description: 'From its datasheet; a usual 10 kW inverter for what is left out' };
const inverters: JsonSchema = { type: 'integer', minimum: 1, maximum: 500, description: 'How many; 1 without it' };
/**
 * The text key is built from the code, so a new problem code needs a text under "pv." as well. The
 * code "window" is the exception and has its text under pv.window.none.
 */
const problem = ({ code, severity, part, vars }: PvProblem): Fields => ({ code, severity, text: t(code === 'window' ? 'pv.window.none' : `pv.${code}`, vars), about: part });

/**
 * Turns the typed fields into a module that the engine accepts, or refuses with the names of the
 * fields that fail. Without any input the starter module is used as it is.
 */
function moduleFrom(given: unknown): PvModule {
  if (given === undefined) return STARTER_MODULE;
  // The percent fields are taken out of rest, so that they don't reach cleanModule beside the
  // shares made from them.
  const { betaVocPctPerK: voc, betaVmpPctPerK: vmp, gammaPmaxPctPerK: gamma, ...rest } = given as Record<string, number | undefined>;
  // -0.25 percent becomes -0.0025. A missing value stays undefined instead of turning into NaN.
  const share = (percent: number | undefined) => (percent === undefined ? undefined : percent / 100);
  // The order matters: id and noct stand before the spread, so given values replace them, and name
  // stands after it because it falls back on the given id first. A module with id "A1" and no name
  // is called "A1".
  const read = cleanModule({ id: 'typed', noct: 45, ...rest, name: rest.name ?? rest.id ?? 'typed module', betaVoc: share(voc), betaVmp: share(vmp), gammaPmax: share(gamma) });
  // The schema looks at each number alone; a rule between two fields, such as Vmp below Voc, can
  // only fail here.
  if (!read.ok) throw new ToolError('invalid_argument', `The module does not read: check ${read.errors.join(', ')} (Vmp must be below Voc, Imp below Isc, coefficients negative).`, { next: ['Fix those fields from the datasheet and call again.'] });
  return read.module;
}
/**
 * Later spreads win: starter values first, then the marks of a typed inverter, then what was
 * given. { pacKw: 5 } keeps the starter's voltages but is no longer flagged as starter, and a
 * given name replaces "typed inverter".
 */
const inverterFrom = (given: unknown): Inverter => (given === undefined ? STARTER_INVERTER : { ...STARTER_INVERTER, id: 'typed', name: 'typed inverter', starter: false, ...(given as Partial<Inverter>) });

/**
 * The helpers below are shared so that the tools agree: siteOf settles latitude and north,
 * arraysOr refuses a model without arrays, and design sizes the strings for both pv_strings and
 * pv_oneline.
 */
export function solarTools(core: () => { app: HalvynContext } | null, doer?: Doer): ToolDefinition[] {
  const { open, step, edits } = toolHands(core, doer);
  // A latitude in the call wins over that of the model, which allows a trial elsewhere without an
  // edit. North still comes from the model, or is the plan's y axis when the model has none.
  const siteOf = (entry: ModelEntry, given: unknown): SolarSite & { stated: boolean } => {
    const own = solarSite(entry);
    const { lat } = (given ?? {}) as { lat?: number };
    // Compared with undefined and not tested for truth, since latitude 0 is the equator and a
    // valid answer.
    if (lat === undefined && !own) throw new ToolError('failed', t('pv.err.nosite'), { next: ['Give site: { lat, lon } or set the latitude and longitude on the IfcSite.'] });
    return lat === undefined ? own! : { lat, north: own?.north ?? [0, 1], stated: false };
  };
  const arraysOr = (found: readonly PvArray[]) => {
    if (!found.length) throw new ToolError('failed', t('pv.err.noarray'), { next: ['Place an array with pv_array_add first.'] });
    return found;
  };
  // A flat array has no azimuth. The null is kept, because rounding it would give 0, which reads
  // as a real direction.
  const told = ({ guid: own, id, name, modules, module: { name: type }, kwp, tilt, azimuth, mount }: PvArray): Fields => ({ guid: own, id, name, mount, modules: modules.length, module: type, kwp, tiltDeg: round(tilt), azimuthDeg: azimuth === null ? null : round(azimuth) });
  // Sizes either the placed arrays or a bare number of modules. A stated number becomes a single
  // array with id "1" and needs nothing placed in the model; otherwise each array brings its own
  // module, unless the call names one to try on them all.
  const design = (entry: ModelEntry, { module: asked, modules, inverter: unit, inverters: many = 1, limits = DEFAULT_STRING }: Fields & { limits?: typeof DEFAULT_STRING }) => {
    const { w } = open();
    // solarSite is used here instead of siteOf, so that a model without a latitude is not refused:
    // strings depend on temperatures and voltages, not on the sun's path.
    const placed = modules === undefined ? arraysOr(readArrays(w, solarSite(entry))).map(({ id, name, module: own, modules: all }) => ({ id, name, module: asked === undefined ? own : moduleFrom(asked), count: all.length })) : [{ id: '1', name: 'PV', module: moduleFrom(asked), count: modules as number }];
    return designSystem({ arrays: placed, inverter: inverterFrom(unit), inverters: many as number, limits });
  };

  // Only pv_array_add and pv_arrays_remove go through edits() and step; the other four compute
  // from the model and write nothing.
  return [
    {
      name: 'pv_arrays_check',
      title: 'Look at roofs and solar arrays',
      description: 'The roof faces that solar modules fit on, and the arrays that are placed.',
      group: 'read',
      untrusted: true,
      inputSchema: input({ site, faces: { type: 'boolean', description: 'false = without the faces' } }),
      run({ site: given, faces: listed }) {
        const { app, entry, w } = open();
        const { lat, north, stated } = siteOf(entry, given);
        // The faces are worked out even when faces is false, because the check for loose arrays
        // below needs them.
        const faces = facesIn(app, entry, w, { lat, north });
        const arrays = readArrays(w, { lat, north });
        // The list shows faces with room for the starter module, so a larger typed module may
        // still find no place on one of them. The check for loose arrays uses the unfiltered
        // faces, and only for arrays mounted on a roof: one module off the faces is enough for the
        // warning.
        return {
          untrusted: true, site: { lat, fromModel: stated },
          ...(listed !== false && { faces: faces.filter((face) => hasRoom(face, STARTER_MODULE)).slice(0, MOST.faces).map(({ id, owner, tilt, azimuth, areaM2 }) => ({ id, roof: owner, tiltDeg: round(tilt), azimuthDeg: azimuth === null ? null : round(azimuth), flat: azimuth === null, areaM2: m2(areaM2) })) }),
          arrays: arrays.map(told),
          problems: arrays.flatMap((array) => (array.mount === 'roof' && !array.modules.every(({ c }) => liesOn(faces, c)) ? [{ code: 'loose', severity: 'warning', text: t('pv.loose'), about: array.guid }] : [])),
        };
      },
    },
    edits({
      name: 'pv_array_add',
      title: 'Place a solar array',
      description: 'Fills a roof face with modules, leaving out what is there already.',
      after: ['pv_arrays_check'],
      inputSchema: input({ face: text(200, 'Id of a face of pv_arrays_check'), level, module, orient: { type: 'string', enum: ['portrait', 'landscape'] }, setback: mm('From the edges; 300 without it', 0), gap: mm('Between modules; 20 without it', 0), most: { type: 'integer', minimum: 1, maximum: 10_000, description: 'Modules at most' }, name: text(120, 'Its name'), site }, ['face']),
      // Lays out the modules on the face first and writes only when at least one fits, so the
      // refusals before the step leave the model untouched.
      async run({ face: wanted, level: named, module: asked, orient = 'portrait', setback = 300, gap = 20, most, name = '', site: given }) {
        const { app, entry, w } = open();
        const on = levelRef(w, named);
        const { lat, north } = siteOf(entry, given);
        // The face is worked out afresh from the present model, so an id from an earlier
        // pv_arrays_check only holds while the roof has not changed.
        const face = facesIn(app, entry, w, { lat, north }).find(({ id }) => id === wanted);
        if (!face) throw new ToolError('not_found', `No roof face "${wanted}".`, { next: ['Call pv_arrays_check and use the ids of its faces. They are others when the roof was changed.'] });
        const type = moduleFrom(asked);
        // Kept in one object because it is used twice: for the layout and in the stored array,
        // which thus records the settings it was laid out with.
        const options = { orient: orient as Orient, setback: setback as number, gap: gap as number };
        // taken holds the corners of the modules of every array in the model. A second call for
        // the same face therefore fills what is left, or fails below when nothing is. max is left
        // out unless most was given.
        const layout = fitFace(face, type, { ...options, ...(most !== undefined && { max: most as number }), taken: readArrays(w, { lat, north }).flatMap(({ corners }) => corners) });
        if (!layout.modules.length) throw new ToolError('failed', t('pv.err.nofit'), { next: ['Choose a larger face, a smaller setback or the other orientation.'] });
        const { result, undo } = await step(app, 'add a PV array', placeArray({ array: { ...layout, ...options, name: name as string, mount: 'roof', module: type, tilt: face.tilt, azimuth: face.azimuth, faceId: face.id, lat }, storey: on.guid }));
        // The answer is read back from the model after the step, so it tells what was stored and
        // not what was asked. Should no array match the new id, only undo is returned.
        const made = readArrays(open().w, { lat, north }).find(({ line }) => line === result.id);
        return { ...(made && told(made)), undo };
      },
    }),
    {
      name: 'pv_yield',
      title: 'Work out the solar yield',
      description: 'What the arrays yield in a year and in each month, with the shadows of all that stands in the model.',
      group: 'read',
      untrusted: true,
      after: ['pv_array_add'],
      inputSchema: input({
        site, sky: input({ mode: { type: 'string', enum: ['clear', 'monthly'] }, factor: number(0, 1.2, 'Share of a clear sky’s light'), ghiKwhPerDay: { type: 'array', items: number(0, 20), maxItems: 12, description: 'Twelve monthly means of the light on level ground, in kWh/m² a day, January first' } }, ['mode']),
        airTempC: number(-60, 60, '20 without it'), losses: input(Object.fromEntries(Object.keys(DEFAULT_LOSSES).map((key) => [key, number(0, 1)]))), inverterKw: number(0.1, 1e6, 'AC power that it is cut off at'), shading: { type: 'boolean', description: 'false = without shadows' },
      }),
      // The signal is handed on to findYield, so that a long calculation can be cancelled.
      async run({ site: given, sky, airTempC = 20, losses, inverterKw, shading }, { signal }) {
        const { app, entry, w } = open();
        const { lat, north } = siteOf(entry, given);
        const arrays = arraysOr(readArrays(w, { lat, north }));
        const { mode = 'clear', factor = 1, ghiKwhPerDay: ghi = [] } = (sky ?? {}) as { mode?: string; factor?: number; ghiKwhPerDay?: number[] };
        // The schema allows up to twelve values but sets no lower count, so eleven would pass it;
        // the month would then have no light figure. In clear mode the list is not looked at.
        if (mode === 'monthly' && ghi.length !== 12) throw new ToolError('invalid_argument', 'mode "monthly" needs ghiKwhPerDay with twelve numbers (kWh/m² per day, January first).', { next: ['Give twelve monthly means, or use mode "clear" for the clear-sky ceiling.'] });
        // The lowest height among the module corners, over all arrays. Math.min without arguments
        // gives Infinity, which is one reason why arraysOr comes first.
        const low = Math.min(...arrays.flatMap(({ corners }) => corners.flatMap((each) => each.map(([, , z]) => z))));
        // Corners are paired with modules by index, so both lists of an array must keep the same
        // order. Given losses replace single defaults and leave the others. With shading false the
        // list of triangles is empty. A factor is dropped in monthly mode, where the stated light
        // takes its place.
        const year = await findYield({
          site: { lat, north }, sky: (mode === 'monthly' ? { mode, ghi } : { mode: 'clear', factor }) as Sky, air: airTempC as number, losses: { ...DEFAULT_LOSSES, ...(losses as Partial<typeof DEFAULT_LOSSES>) },
          arrays: arrays.map(({ id, name, module: type, modules, n, tables, corners }) => ({ id, name, module: type, count: modules.length, n, tables, modules: modules.map(({ table }, i) => ({ corners: corners[i], table })) })),
          tris: shading === false ? new Float64Array(0) : shadesIn(app, entry, new Set(arrays.map(({ line }) => line)), low), ...(inverterKw !== undefined && { pacKw: inverterKw as number }),
        }, signal);
        const { total } = year;
        // The peak power is summed here from the arrays, as the total of the year is not asked for
        // it.
        const kwp = arrays.reduce((sum, array) => sum + array.kwp, 0);
        // year.arrays is matched to arrays by index, so findYield must return them in the order
        // given. Months are rounded one by one and may not add up to the year: twelve times 100.4
        // shows as 100 each, 1200 together, beside an annual 1205.
        return {
          untrusted: true, site: { lat },
          total: { kwp: m2(kwp), acKwhPerYear: Math.round(total.acKwh), specificKwhPerKwp: Math.round(total.specific), performanceRatio: m2(total.pr), clippedPct: round(total.clippedPct), shadeLossPct: round(total.shadeLossPct), acKwhByMonth: total.monthly.map(Math.round) },
          arrays: year.arrays.map(({ id, name, acKwh, monthly, shadeLossPct }, i) => ({ id, name, kwp: arrays[i].kwp, modules: arrays[i].modules.length, tilt: round(arrays[i].tilt), azimuth: arrays[i].azimuth === null ? null : round(arrays[i].azimuth!), annual: Math.round(acKwh), monthly: monthly.map(Math.round), shadeLossPct: round(shadeLossPct) })),
          notes: [...(mode === 'clear' ? [t('pv.clearnote')] : []), ...(year.toobright.length ? [`More light is stated than the sun brings in months ${year.toobright.join(', ')}.`] : [])],
        };
      },
    },
    {
      name: 'pv_strings',
      title: 'Size solar strings',
      description: 'How many modules go on a string and how many strings on the inverters, for the placed arrays or a number of modules.',
      group: 'read',
      untrusted: true,
      after: ['pv_array_add'],
      inputSchema: input({
        module, modules: { type: 'integer', minimum: 1, maximum: 100_000, description: 'How many; those of the placed arrays without it' }, inverter, inverters, coldestC: number(-70, 40, 'Record low of the site; -10 without it'), hotCellC: number(20, 110, '70 without it'), systemVoltage: number(1, 5000, '1000 without it'),
        vocFactor: number(0.5, 2), dcAcMin: number(0, 10), dcAcMax: number(0.1, 10),
      }),
      // The arguments are renamed to the fields of DEFAULT_STRING, which also gives their
      // defaults, apart from vocFactor with its plain 1. What remains in args is the module, the
      // number of modules and the inverters, which design reads by those names.
      run({ coldestC: tMin = DEFAULT_STRING.tMin, hotCellC: tHot = DEFAULT_STRING.tHot, systemVoltage: vSys = DEFAULT_STRING.vSys, vocFactor = 1, dcAcMin: dcacMin = DEFAULT_STRING.dcacMin, dcAcMax: dcacMax = DEFAULT_STRING.dcacMax, ...args }) {
        const found = design(open().entry, { ...args, limits: { tMin, tHot, vSys, vocFactor, dcacMin, dcacMax } as typeof DEFAULT_STRING });
        // Warnings leave ok true; only an error makes it false. String voltages are the unrounded
        // module value times the length: 18 modules of 45 V in the cold give 810 V. The note about
        // the starter inverter appears when the call gave none.
        return {
          untrusted: true, ok: !found.problems.some(({ severity }) => severity === 'error'),
          arrays: found.arrays.map(({ id, name, count, strings: { n, count: strings, leftover, window } }) => ({
            id, name, modules: count, modulesPerString: n, strings, leftoverModules: leftover,
            window: { vocColdPerModule: m2(window.vocCold), vmpColdPerModule: m2(window.vmpCold), vmpHotPerModule: m2(window.vmpHot), maxModules: window.nMax, minModules: window.nMin }, string: { vocColdV: round(n * window.vocCold), vmpHotV: round(n * window.vmpHot), vmpColdV: round(n * window.vmpCold) },
          })),
          inverters: found.inverters.map(({ kwp, strings, ratio }) => ({ dcKwp: m2(kwp), strings, dcToAc: m2(ratio) })), problems: found.problems.map(problem), notes: args.inverter === undefined ? [t('pv.starter')] : [],
        };
      },
    },
    {
      name: 'pv_oneline',
      title: 'Draw up the solar one-line plan',
      description: 'How the strings, inverters and the board are wired, with the sizes of wires and fuses by the factors and tables that are given.',
      group: 'read',
      untrusted: true,
      after: ['pv_strings'],
      inputSchema: input({
        inverter, inverters, acVoltage: number(1, 100_000, '400 without it'), acPhases: { type: 'integer', enum: [1, 3] }, panel: text(80, 'Name of the board'), iscFactor: number(1, 3), continuousFactor: number(1, 3), acFactor: number(1, 3),
        wireTable: { type: 'array', maxItems: 60, items: input({ size: text(40, 'Such as 6 mm²'), amps: number(0.1, 10_000) }, ['size', 'amps']) }, fuseSizes: { type: 'array', maxItems: 60, items: number(0.1, 10_000) }, svg: { type: 'boolean', description: 'true = the drawing, too' },
      }),
      run({ acVoltage = 400, acPhases = 3, panel = 'Main board', iscFactor, continuousFactor, acFactor, wireTable, fuseSizes, svg, ...args }) {
        // The keys are those of WireCode, which differ from the argument names: continuousFactor
        // becomes contFactor, wireTable becomes wire and fuseSizes becomes ocpd.
        const given = { iscFactor, contFactor: continuousFactor, acFactor, wire: wireTable, ocpd: fuseSizes };
        // Missing values are filtered out first, because spreading an undefined would wipe the
        // default. With only iscFactor given, the other factors and both tables stay as in
        // DEFAULT_CODE.
        const code = { ...DEFAULT_CODE, ...Object.fromEntries(Object.entries(given).filter(([, value]) => value !== undefined)) } as WireCode;
        // sort works in place, and without a given table this is the array of DEFAULT_CODE itself.
        // The copy keeps that shared default from being reordered.
        code.wire = [...code.wire].sort((a, b) => a.amps - b.amps);
        // The comparison is needed because a plain sort compares as text and would put 100 before
        // 25.
        code.ocpd = [...code.ocpd].sort((a, b) => a - b);
        // The schema has no number of modules, so design takes the placed arrays here and fails
        // when there are none.
        const system = design(open().entry, args);
        // The inverter is built a second time from the same argument, so the plan shows the one
        // that the strings were sized for. Change both together.
        const plan = buildOneline({ name: 'PV system', design: system, inverter: inverterFrom(args.inverter), ac: { voltage: acVoltage as number, phases: acPhases as 1 | 3 }, panel: panel as string, code, words: { inverter: t('pv.inverter'), grid: t('pv.line.grid') } });
        const drawing = svg ? onelineSvg(plan) : '';
        // Problems from the sizing come before those from the wiring. They stand after the spread
        // record, so this list wins over a field of the same name in it.
        return {
          untrusted: true, ...onelineRecord(plan), problems: [...system.problems, ...onelineProblems(plan)].map(problem), notes: [t('pv.note.code')],
          ...(drawing && (drawing.length > MOST.svg ? { truncated: true, note: 'The drawing is too large to send.' } : { svg: drawing })), // half a drawing can't be shown
        };
      },
    },
    edits({
      name: 'pv_arrays_remove',
      title: 'Remove solar arrays',
      description: 'Removes arrays from the model.',
      after: ['pv_arrays_check'],
      inputSchema: input({ arrays: { type: 'array', items: guid, minItems: 1, maxItems: 500, description: 'GlobalIds' } }, ['arrays']),
      async run({ arrays }) {
        const { app, w } = open();
        // Duplicates are dropped, so that deleted counts arrays and not mentions: the same
        // GlobalId twice gives 1.
        const wanted = [...new Set(arrays as string[])];
        // No site is passed, so arrays can be removed from a model that has no latitude.
        const known = new Set(readArrays(w, null).map((array) => array.guid));
        // One unknown GlobalId refuses the whole call before the step, so the arrays are removed
        // together or not at all.
        const missing = wanted.find((each) => !known.has(each));
        if (missing !== undefined) throw new ToolError('not_found', `No PV array with GlobalId ${missing}.`, { next: ['Call pv_arrays_check and use the guids it lists.'] });
        const { undo } = await step(app, 'delete PV arrays', removeArrays(wanted));
        return { deleted: wanted.length, undo };
      },
    }),
  ];
}
