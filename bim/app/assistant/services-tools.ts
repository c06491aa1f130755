/// Tools for building services: the runs of pipes, ducts and cable carriers, what they are worked out to need, and what
/// elements take. Lengths are millimetres, other units stand in the names.

import type { JsonSchema } from '../../../base/json-schema';
import { type Fields, type ToolDefinition, ToolError } from '../../../base/tool-dispatcher';
import { csvText } from '../../../base/csv';
import { CURVES, parseCurveText, scheduleRows } from '../../../engines/flow';
import { t } from '../../../shell/texts/i18n';
import type { HalvynContext } from '../../core/state';
import { readLevels } from '../../model/levels';
import { checkCarriers, readCables } from '../../services/calc/carriers-in-model';
import { calcDucts, calcPipes, type Checked, type CheckOf } from '../../services/calc/checks';
import { planReslope, reslopeDrains } from '../../services/calc/drains';
import { calcLighting, setPhotometry } from '../../services/calc/lighting-in-model';
import { roomsFor } from '../../services/calc/rooms-for';
import { setLoad, type Loads } from '../../services/calc/loads';
import { cableReport } from '../../services/calc/reports';
import { conduitOd, CONDUIT_SIZES, placeRun, runDefaults, setRunSizes } from '../../services/runs/run-ops';
import { sectionOf } from '../../services/runs/run';
import { nameOfRun, readRuns, RUN_DEFAULTS } from '../../services/runs/store';
import { CARRIERS, DUCT_SYSTEMS, PIPE_SYSTEMS, systemKind, type RunKind } from '../../services/runs/systems';
import type { ModelWriter } from '../../write/writer';
import { linkedRooms, linksLoaded, roomsFrom } from './link-tools';
import type { Doer } from './steps';
import { FAR, guid, input, level, levelRef, m2, mm, round, toolHands } from './tool-parts';

const LIMIT = 200; // segments at once
const LONGEST_CSV = 40_000; // characters
/**
 * `satisfies` makes the compiler ask for a text here for each key of Loads. The same keys build
 * the input of loads_set and pick what it stores, so a new kind of load needs its line here and
 * nothing more in that tool.
 */
const LOADS = { fixtureUnits: 'Fixture units of water', flowLps: 'Water in L/s', airflowLps: 'Air in L/s', gasInputKw: 'Gas that it burns, in kW', minInletKpa: 'Gas pressure that it needs, in kPa', deliveryKpa: 'Gas pressure behind a regulator, in kPa' } satisfies Record<keyof Loads, string>;

const number = (minimum: number, maximum: number, description: string): JsonSchema => ({ type: 'number', minimum, maximum, description });
const text = (maxLength: number, description: string): JsonSchema => ({ type: 'string', minLength: 1, maxLength, description });
/**
 * The values are copied because the schema wants an array that can be changed. Without a
 * description the spread adds no key at all, rather than one that is undefined.
 */
const choice = (values: readonly string[], description?: string): JsonSchema => ({ type: 'string', enum: [...values], ...(description && { description }) });
const limit: JsonSchema = { type: 'integer', minimum: 0, maximum: 5000, description: `Pieces at most; ${LIMIT} without it` };
const source: JsonSchema = text(200, 'Key of where it begins, of those in `sources`; the first of them without it');
const points: JsonSchema = { type: 'array', minItems: 2, maxItems: 500, items: { type: 'array', minItems: 3, maxItems: 3, items: { type: 'number', minimum: -FAR, maximum: FAR } }, description: 'Its corners, [x, y, z] in the level’s plan in mm, z above the level' };

/**
 * The handlers call `open` on each run and not once here, so each call works on the model as it is
 * then. Tools that only read are plain definitions in the group 'read'. Those that change the
 * model are wrapped in `edits`, pass their change to `step` and hand its `undo` back to the
 * caller.
 */
export function servicesTools(core: () => { app: HalvynContext } | null, doer?: Doer): ToolDefinition[] {
  const { open, step, edits } = toolHands(core, doer);
  const cannot = (key: string, next: string) => new ToolError('failed', t(key), { next: [next] });
  /// What the checks of pipes and of ducts tell alike.
  const common = <R extends { cycles: string[]; unreached: string[] }>(w: ModelWriter, { res, sources, assumed, proposals, network }: CheckOf<R>): Fields => {
    const names = new Map(readRuns(w).map((run) => [run.guid, nameOfRun(run)]));
    const about = (ids: readonly string[]) => [...new Set(ids.map((id) => id.split(':')[0]))].slice(0, 50);
    const problem = (code: string, ids: readonly string[]) => (ids.length ? [{ code, severity: 'warning', text: t(`mepc.${code}`, { n: ids.length }), about: about(ids) }] : []);
    return {
      sources: sources.map(({ key, connection }) => ({ key, at: connection?.name || 'an open end' })),
      problems: [...problem('net.loop', res.cycles), ...problem('net.unreached', res.unreached)],
      proposals: proposals.map(({ guid: run, size, w: wide, h }) => ({ run, name: names.get(run) ?? '', ...(size ? { size } : { width: wide, height: h }) })),
      notes: [...(assumed.length ? [`${assumed.length} ends have no load of their own and are taken as usual: loads_set says what they take.`] : []), ...(proposals.length ? ['run_sizes_set gives runs the sizes that are proposed.'] : [])],
      runs: network.runs.length,
    };
  };
  // Turns a check that failed into a refusal with advice, and narrows the type of one that passed,
  // so that the handlers can read `res` without asking again.
  const passed = <R>(check: Checked<R>, next: string): CheckOf<R> => {
    if (!check.ok) throw cannot(check.key, next);
    return check;
  };
  // A piece is named by the guid of its run, a colon and a part of its own. GlobalIds have no
  // colon in their alphabet, so the split can’t cut one short. Several rows of an answer may
  // therefore name the same run.
  const runOf = (id: string) => id.split(':')[0];

  return [
    {
      name: 'runs',
      title: 'List pipes and ducts',
      description: 'The pipes, ducts, cable trays and conduits that are drawn as runs.',
      group: 'read',
      untrusted: true,
      inputSchema: input({ kind: choice(['pipe', 'duct']), system: text(20, 'Key of a system, such as cw or supply'), level: { ...level, description: 'Name or GlobalId of a level; all levels without it' }, offset: { type: 'integer', minimum: 0 }, limit }),
      run({ kind, system, level: named, offset = 0, limit: most = LIMIT }) {
        const { w } = open();
        // levelRef is left out when no level is named, because here that means all levels, while
        // the tools that draw let levelRef settle it.
        const on = named === undefined ? null : levelRef(w, named);
        const names = new Map(readLevels(w).map(({ id, name }) => [id, name]));
        // A run that is read back holds the id of its level, not the guid that run_add passes when
        // it draws. Trays and conduits are stored with the kind duct, so they are listed under
        // that kind too; the system tells them apart.
        const all = readRuns(w).filter((run) => (!on || run.storey === on.id) && (kind === undefined || run.kind === kind) && (system === undefined || run.system === system));
        const from = offset as number;
        // The total is counted before the cut. Of 450 runs, offset 200 with limit 200 returns 200
        // and points to offset 400; an offset past the end returns an empty list and no `next`.
        const shown = all.slice(from, from + (most as number));
        return {
          untrusted: true, total: all.length, offset: from, returned: shown.length, ...(from + shown.length < all.length && { next: `offset: ${from + shown.length}` }),
          runs: shown.map((run) => ({ guid: run.guid, kind: run.kind, system: run.system, level: names.get(run.storey) ?? '', size: sectionOf(run)?.label ?? '', material: run.mat, points: run.points.map((p) => p.map(round)), ...(run.slope && { slope: run.slope }) })),
        };
      },
    },
    edits({
      name: 'run_add',
      title: 'Draw a pipe or duct',
      description: 'Draws a run with its bends. An end that lies on a free connection of equipment is joined to it, and one on another run branches off it.',
      after: ['runs', 'equipment_add'],
      inputSchema: input({ level, kind: choice(['pipe', 'duct']), system: text(20, `Of pipes ${Object.keys(PIPE_SYSTEMS).join(', ')}; of ducts ${Object.keys(DUCT_SYSTEMS).join(', ')}`), points, size: text(20, 'Of a pipe, by the name its material has for it, such as 3/4; as usual without it'), shape: choice(['rect', 'round']), width: mm('Of a duct, or its diameter', 10), height: mm('Of a rectangular duct', 10) }, ['kind', 'system', 'points']),
      async run({ level: named, kind, system, points: line, size, shape, width, height }) {
        const { app, w } = open();
        const on = levelRef(w, named);
        // The second half turns away trays and conduits, which are stored as ducts but are drawn
        // by carrier_add. This comes before anything is drawn, so a wrong system leaves the model
        // as it was.
        if (!systemKind(kind as RunKind, system as string) || Object.hasOwn(CARRIERS, system as string)) throw new ToolError('invalid_argument', `There is no ${kind} system "${system}".`, { next: [`Use one of ${Object.keys(kind === 'pipe' ? PIPE_SYSTEMS : DUCT_SYSTEMS).join(', ')}.`] });
        const isRound = shape === 'round';
        // Later spreads win: general defaults, then those of the system, then what the caller
        // gave. A round duct has its diameter in both w and h, so width 200 gives 200 × 200 and
        // height is passed over. A rectangular one with only a width keeps the default height. For
        // pipes, shape, width and height have no effect.
        const run = { ...RUN_DEFAULTS, ...runDefaults(kind as RunKind, system as string, size as string), kind: kind as RunKind, ...(kind === 'duct' && { ...(shape ? { shape: shape as 'rect' | 'round' } : {}), ...(width ? { w: width as number, ...(isRound && { h: width as number }) } : {}), ...(height && !isRound ? { h: height as number } : {}) }) };
        // The size that came back from runDefaults is compared with the one asked for. If they
        // differ, the material has no such size, and the call is refused rather than drawing
        // another size without a word.
        if (size !== undefined && kind === 'pipe' && run.size !== size) throw new ToolError('invalid_argument', `Pipes of ${run.mat} have no size "${size}".`, { next: ['Leave size out, or use a name such as 1/2, 3/4, 1 or 2.'] });
        // The caller gives only points, so both ends are passed as null and no connection is named
        // here.
        return { level: on.name, ...(await drawn(app, `add a ${kind}`, { ...run, storey: on.guid, points: line as [number, number, number][], ends: [null, null] })) };
      },
    }),
    edits({
      name: 'carrier_add',
      title: 'Draw a cable tray or conduit',
      description: 'Draws a run that cables go through.',
      after: ['cables_fill'],
      inputSchema: input({ kind: choice(['tray', 'conduit']), level, points, widthMm: number(10, 5000, 'Of a tray; 300 without it'), depthMm: number(10, 5000, 'Of a tray; 100 without it'), type: choice(['emt', 'rigid'], 'Of a conduit'), size: choice(CONDUIT_SIZES, 'Of a conduit; 3/4 without it') }, ['kind', 'points']),
      async run({ kind, level: named, points: line, widthMm = 300, depthMm = 100, type = 'emt', size = '3/4' }) {
        const { app, w } = open();
        const on = levelRef(w, named);
        // The assertion leans on the schema, which admits only the listed types and CONDUIT_SIZES.
        // For a tray the value is 0 and isn’t used.
        const wide = kind === 'conduit' ? conduitOd(type as string, size as string)! : 0;
        // A conduit is kept by its outer diameter in both w and h, as a round duct is, with its
        // type as the material. A tray is a rectangle of the width and depth given.
        const shape = kind === 'tray' ? { shape: 'rect' as const, w: widthMm as number, h: depthMm as number } : { shape: 'round' as const, mat: type as string, size: size as string, w: wide, h: wide, flex: false };
        // Stored as a duct whose system is 'tray' or 'conduit'. That key is what cables_fill looks
        // for, and what keeps run_add from drawing one. The shape is spread after RUN_DEFAULTS so
        // that its sizes replace the general ones.
        return { kind, ...(await drawn(app, `add ${kind}`, { ...RUN_DEFAULTS, kind: 'duct', system: kind as string, slope: 0, ...shape, storey: on.guid, points: line as [number, number, number][], ends: [null, null] })) };
      },
    }),
    edits({
      name: 'run_sizes_set',
      title: 'Resize pipes and ducts',
      description: 'Gives runs other sizes, such as those that pipes_calc and ducts_calc propose.',
      after: ['pipes_calc', 'ducts_calc'],
      inputSchema: input({ runs: { type: 'array', minItems: 1, maxItems: 500, items: input({ run: guid, size: text(20, 'Of a pipe or conduit'), width: mm('Of a duct', 10), height: mm('Of a duct', 10) }, ['run']) } }, ['runs']),
      async run({ runs: wanted }) {
        const { app, w } = open();
        const known = new Set(readRuns(w).map((run) => run.guid));
        // Only what was given becomes a key: a width alone gives guid and w, so that the change
        // says nothing of the height.
        const changes = (wanted as { run: string; size?: string; width?: number; height?: number }[]).map(({ run, size, width, height }) => ({ guid: run, ...(size && { size }), ...(width && { w: width }), ...(height && { h: height }) }));
        // All guids are checked before the step, so one unknown run refuses the whole list and no
        // run is resized halfway. The message relies on this when it says that nothing was
        // changed.
        const missing = changes.find((change) => !known.has(change.guid));
        if (missing) throw new ToolError('not_found', `No pipe or duct with GlobalId ${missing.guid}. Nothing was changed.`, { next: ['Call runs to get their ids.'] });
        // All runs go into one step, so one undo takes the whole list back.
        const { undo } = await step(app, `resize ${changes.length} run${changes.length > 1 ? 's' : ''}`, setRunSizes(changes));
        return { runs: changes.length, undo };
      },
    }),
    {
      name: 'pipes_calc',
      title: 'Work out pipes',
      description: 'How fast water flows in the pipes of a system, and what pressure is left at each tap or piece of equipment.',
      group: 'read',
      kind: 'check',
      untrusted: true,
      after: ['runs'],
      inputSchema: input({
        system: choice(Object.keys(PIPE_SYSTEMS).filter((key) => !PIPE_SYSTEMS[key].drain && key !== 'vent' && key !== 'gas')), source, curve: choice(Object.keys(CURVES), 'How many litres fixture units add up to'), curveTable: text(20_000, 'A table of your own in its place: fixture units and L/s in each line'),
        vmax: number(0.1, 20, 'Highest speed in m/s; 2.4 without it'), availKpa: number(0, 10_000, 'Pressure at the source in kPa; 300 without it'), minKpa: number(0, 10_000, 'Pressure that each end needs in kPa; 100 without it'), limit,
      }, ['system']),
      run({ system, source: from, curve: named = 'tank', curveTable, vmax = 2.4, availKpa = 300, minKpa = 100, limit: most = LIMIT }) {
        const { w } = open();
        // Null means that no table was given, which differs from a table that can’t be read. The
        // latter is refused below rather than replaced by a built-in curve, since the flows would
        // then rest on figures that the caller didn’t choose.
        const typed = curveTable === undefined ? null : parseCurveText(curveTable as string, 'lps');
        if (typed && typed.error !== undefined) throw new ToolError('invalid_argument', `The table can’t be read${typed.line ? ` (line ${typed.line})` : ''}.`, { next: ['Give fixture units and L/s in each line, such as “10, 0.5”.'] });
        // A table of the caller’s own goes before the named curve, even when both are given.
        const curve = typed?.curve ?? CURVES[named as string];
        const check = passed(calcPipes(w, { system: system as string, source: from as string, curve, opts: { vmax: vmax as number, availKpa: availKpa as number, minKpa: minKpa as number } }), `Call runs with system ${system} first, or check the system key.`);
        const { segs, loads, worst } = check.res;
        // The limit only shortens the list of pieces. The whole system is worked out first, and
        // loads, worst end and problems are told in full.
        const shown = segs.slice(0, most as number);
        // The flow is turned from m³/s into L/s and losses from Pa into kPa: 0.0005 becomes 0.5
        // L/s, and 12 000 Pa of friction with 3 000 Pa of fittings become 15 kPa.
        return {
          untrusted: true, system, total: segs.length, returned: shown.length,
          pipes: shown.map(({ id, units, flow, V, long, friction, fittings, fast }) => ({ run: runOf(id), units: round(units), flowLps: m2(flow * 1000), speed: m2(V), lengthM: m2(long), lossKpa: m2((friction + fittings) / 1000), fast })),
          loads: loads.map(({ key, label, reached, dpKpa, leftKpa, short }) => ({ key, label, reached, lossKpa: round(dpKpa), leftKpa: round(leftKpa), short })), worst: worst && { key: worst.key, lossKpa: round(worst.dpKpa) }, curve: curve.label, ...common(w, check),
        };
      },
    },
    {
      name: 'ducts_calc',
      title: 'Work out ducts',
      description: 'What air the ducts of a system carry and lose, what each outlet’s damper takes, and what the fan has to give.',
      group: 'read',
      kind: 'check',
      untrusted: true,
      after: ['runs'],
      inputSchema: input({ system: choice(Object.keys(DUCT_SYSTEMS)), source, ratePaPerM: number(0.01, 100, 'Highest loss in Pa/m; 0.8 without it'), vmaxMs: number(0.1, 50, 'Highest speed in m/s; 7.5 without it'), equipPa: number(0, 10_000, 'What the equipment itself takes, in Pa'), limit }, ['system']),
      run({ system, source: from, ratePaPerM = 0.8, vmaxMs = 7.5, equipPa = 0, limit: most = LIMIT }) {
        const { w } = open();
        const check = passed(calcDucts(w, { system: system as string, source: from as string, opts: { rate: ratePaPerM as number, vmax: vmaxMs as number, equipDp: equipPa as number } }), `Draw ducts of system ${system}, or check the system key.`);
        const { segs, terminals, critical, fanPa } = check.res;
        // The results know a piece only by its id. This leads back to the run in the network,
        // which has the section that is drawn now.
        const pieces = new Map(check.network.pieces.map((piece) => [piece.id, piece.run]));
        const shown = segs.slice(0, most as number);
        return {
          untrusted: true, system, total: segs.length, returned: shown.length,
          ducts: shown.map(({ id, flow, V, long, rate, dp, fast, tight, needDeMm }) => {
            const sec = pieces.get(id)?.sec;
            // Unlike in pipes_calc, the flow is in L/s already and the loss stays in Pa, so
            // neither is converted. The aspect is the longer side over the shorter: 400 × 200
            // gives 2, and a round duct gives 1. A piece without a known section has an empty
            // sizeNow and no aspect.
            return { run: runOf(id), sizeNow: sec?.label ?? '', flowLps: round(flow), speed: m2(V), lengthM: m2(long), ratePaPerM: m2(rate), lossPa: round(dp), fast, tight, ...(needDeMm && { roundEquivalentNeededMm: Math.round(needDeMm) }), ...(sec && { aspect: round(Math.max(sec.w, sec.h) / Math.min(sec.w, sec.h)) }) };
          }),
          terminals: terminals.map(({ key, label, reached, dp, damperPa }) => ({ key, label, reached, lossPa: round(dp), damperPa: round(damperPa) })), criticalTerminal: critical?.key ?? null, fanPa: round(fanPa), ...common(w, check),
        };
      },
    },
    {
      name: 'cables_fill',
      title: 'Check cable trays and conduits',
      description: 'Leads a list of cables through the trays and conduits of the model, and says how full these get and how long the cables are.',
      group: 'read',
      kind: 'check',
      untrusted: true,
      after: ['carrier_add'],
      inputSchema: input({ cablesCsv: text(200_000, 'A heading line and a line for each cable: tag, od (outside diameter in mm), n (how many side by side), from and to (tags or names of what it joins); circuit, type and size may stand there, too') }, ['cablesCsv']),
      run({ cablesCsv }) {
        const { w } = open();
        // `errors` holds line numbers. Bad rows are reported beside the result and don’t stop the
        // others; the call is refused only when no row is left.
        const { cables, errors } = readCables(cablesCsv as string);
        if (!cables.length) throw new ToolError('invalid_argument', `The cable list has no valid rows${errors.length ? ` (first problem: line ${errors[0]})` : ''}.`, { next: ['Use a header row with tag and od columns, e.g. "tag,od,n,from,to".'] });
        // Comes after the list is read, so a caller with both problems hears of the list first.
        // One tray or conduit anywhere in the model is enough to go on.
        if (!readRuns(w).some(({ system }) => Object.hasOwn(CARRIERS, system))) throw new ToolError('failed', 'The model has no trays or conduits.', { next: ['Draw trays or conduits with carrier_add first.'] });
        const { rows, routes } = checkCarriers(w, cables);
        // The schedule is written in full and then cut at LONGEST_CSV characters, which may fall
        // within a row; `truncated` tells of it. The fills and the cables without a route are not
        // cut, so they are complete even then.
        const csv = csvText(cableReport(scheduleRows(cables, routes)));
        return {
          untrusted: true, cables: cables.length, rowErrors: errors.map((line) => ({ line })), fills: rows.map(({ run, label, cables: own, pct, limitPct, ok, bigger }) => ({ run, label, cables: own, pct: round(pct), limitPct, ok, ...(bigger && { biggerConduit: bigger }) })),
          notRouted: cables.flatMap(({ tag }) => (routes.get(tag)?.found ? [] : [tag])), scheduleCsv: csv.slice(0, LONGEST_CSV), ...(csv.length > LONGEST_CSV && { truncated: true }),
        };
      },
    },
    {
      name: 'lighting_check',
      title: 'Check the lighting of rooms',
      description: 'How bright the rooms are by the direct light of their luminaires, and whether that meets targets.',
      group: 'read',
      kind: 'check',
      untrusted: true,
      after: ['devices_add', 'photometry_set'],
      inputSchema: input({ rooms_from: roomsFrom, targets: input({ avgLux: number(0, 100_000, 'Mean'), minLux: number(0, 100_000, 'Lowest'), uniformity: number(0, 1, 'Lowest over mean'), lpd: number(0, 1000, 'Most W/m²') }), spacingMm: number(50, 10_000, 'Between the points; 500 without it'), heightMm: number(0, 10_000, 'Of the working plane above the floor; 800 without it'), lightLossFactor: number(0.01, 1, 'What is left of the light in use') }),
      run({ rooms_from: asked = 'auto', targets, spacingMm: spacing, heightMm: height, lightLossFactor: llf }) {
        const { app, w } = open();
        // The rooms may come from this model or from loaded links, as rooms_from asks. The answer
        // repeats where they were found, since 'auto' leaves that open to the caller.
        const rooms = roomsFor(w, asked as string, linkedRooms(app));
        // Options that weren’t given are dropped, not passed as undefined, because a key that is
        // undefined would still win over a default in an object spread.
        const found = calcLighting(w, Object.fromEntries(Object.entries({ rooms, targets, spacing, height, llf }).filter(([, value]) => value !== undefined)));
        // The advice depends on what is lacking. Without luminaires it is to place some; otherwise
        // it is about rooms, and then on whether links are loaded, as listing their rooms is of
        // use only if they are.
        if (!found.ok) throw cannot(found.key, found.key === 'mepc.light.none' ? 'Place luminaires with devices_add, and give them their photometry with photometry_set.' : linksLoaded(app) ? 'Call link_rooms_list to see what the loaded links give, or draw closed walls.' : 'Load the linked architecture in the Linked models section (links_list shows what is loaded), or draw closed walls; then call lighting_check again.');
        return {
          untrusted: true,
          rooms_from: rooms.from, links: rooms.links,
          rooms: found.areas.map(({ name, level: on, link, lamps, res: { stats, points: all, lpd, tooMany }, checks }) => ({
            name, level: on, ...(link && { link }), luminaires: lamps.length, points: all.length, minLux: round(stats.min), avgLux: round(stats.avg), maxLux: round(stats.max), uniformity: m2(stats.minAvg), wattsPerM2: m2(lpd), checks, ...(tooMany && { note: 'Too many points: give a larger spacingMm.' }),
          })),
          notes: ['Direct light only, without what walls and ceilings throw back.', ...(found.assumed ? [`${found.assumed} luminaires have no photometry and are taken to shine evenly by their power: photometry_set gives them theirs.`] : [])],
        };
      },
    },
    edits({
      name: 'drains_reslope',
      title: 'Slope the drains again',
      description: 'Gives the waste pipes their fall towards the outlet.',
      after: ['runs'],
      inputSchema: input({ outlet: { ...guid, description: 'GlobalId of the run that leads out, where there are several' }, useMinimum: { type: 'boolean', description: 'true = the least fall of each size, not the one that each run has' } }),
      async run({ outlet, useMinimum }) {
        const { app, w } = open();
        // An outlet that wasn’t given becomes null, which lets the plan answer with `ask` where
        // there are several to choose from.
        const options = { outlet: (outlet as string) ?? null, useMin: useMinimum === true };
        // The plan is only worked out here, and the model changes no earlier than the step below.
        // Its answers are taken in order: which outlet, whether each run has room for its fall,
        // and whether anything moves. The edit gets the same options, so that it does what was
        // planned.
        const plan = planReslope(w, options);
        if (plan.ask) throw new ToolError('invalid_argument', `The drains have ${plan.outlets.length} outlets: give outlet, the GlobalId of one of these runs: ${plan.outlets.slice(0, 10).join(', ')}.`, { next: ['Call drains_reslope again with outlet.'] });
        if (!plan.ok) throw new ToolError('failed', `Not changed. ${plan.problems.slice(0, 20).map(({ guid: run, need, have }) => `Run ${run} needs ${round(need)} mm of fall and has ${round(have)} mm.`).join(' ')}`, { next: ['Move the run higher or shorten it, or use a larger size; then call drains_reslope again.'] });
        // With nothing to move there is no step, so the history gets no empty entry and the answer
        // has no undo.
        if (!plan.moved) return { runs: plan.count, moved: 0 };
        const { undo } = await step(app, 'slope the drains again', reslopeDrains(options));
        return { runs: plan.count, moved: plan.moved, undo };
      },
    }),
    edits({
      name: 'loads_set',
      title: 'Say what an element takes',
      description: 'What a fixture, an air outlet or a gas appliance takes, for pipes_calc and ducts_calc.',
      after: ['pipes_calc', 'ducts_calc'],
      inputSchema: input({ element: guid, ...Object.fromEntries(Object.entries(LOADS).map(([key, description]) => [key, number(-1e6, 1e6, description)])) }, ['element']),
      async run({ element, ...given }) {
        const { app, w } = open();
        if (w.productByGuid(element as string) === null) throw new ToolError('not_found', `No element with GlobalId ${element}.`, { next: ['Use elements_find to get the id.'] });
        // Goes through the keys of LOADS and not those of the input, so nothing else gets into the
        // model. Only undefined is dropped: an airflow of 0 is a value that was given and is
        // stored, and it is enough to pass the check below.
        const loads = Object.fromEntries(Object.keys(LOADS).flatMap((key) => (given[key] === undefined ? [] : [[key, given[key] as number]])));
        if (!Object.keys(loads).length) throw new ToolError('invalid_argument', 'Give at least one of fixtureUnits, flowLps or airflowLps.');
        const { undo } = await step(app, 'set loads', setLoad(element as string, loads));
        return { element, undo };
      },
    }),
    edits({
      name: 'photometry_set',
      title: 'Give luminaires their photometry',
      description: 'Keeps a maker’s light distribution on luminaires, for lighting_check.',
      after: ['lighting_check'],
      inputSchema: input({ elements: { type: 'array', items: guid, minItems: 1, maxItems: 1000, description: 'GlobalIds of luminaires' }, name: text(120, 'Its name; the file’s own without it'), text: text(400_000, 'The whole text of an IES LM-63 type C or EULUMDAT file') }, ['elements', 'text']),
      async run({ elements, name = '', text: file }) {
        const { app, w } = open();
        // A guid that is given twice counts once, or its luminaire would get two steps and the
        // totals would be too high.
        const all = [...new Set(elements as string[])];
        // All ids are looked up before the first write, so an unknown one is refused while no
        // luminaire has been touched.
        const missing = all.find((each) => w.productByGuid(each) === null);
        if (missing !== undefined) throw new ToolError('not_found', `No element with GlobalId ${missing}.`, { next: ['Use devices_list or elements_find to get the luminaires’ ids.'] });
        let undo = '';
        // Each luminaire gets a step of its own. The index is thus also the number of those
        // already done: if the third of five fails, `stored` is 2 and the message says “2 of 5
        // luminaires have it already.”
        for (const [stored, each] of all.entries()) {
          try {
            ({ undo } = await step(app, 'set photometry', setPhotometry([each], name as string, file as string)));
          } catch (error) {
            // If the first one fails, nothing was stored and the error goes on as it is. So does
            // one that isn’t a ToolError, as it has no code to carry over.
            if (!stored || !(error instanceof ToolError)) throw error;
            throw new ToolError(error.code, `${error.message} ${stored} of ${all.length} luminaires have it already.`);
          }
        }
        return { elements: all.length, undo };
      },
    }),
  ];

  // Draws a run and finds out its guid by comparison: the guids are noted before the step, the
  // model is read anew after it, and the first run that wasn’t there is the new one. The order
  // matters, since a set taken after the step would hold the new run too. If no run is new, the
  // guid is empty. As a function declaration it is hoisted, so the handlers above can call it
  // although it stands after the return.
  async function drawn(app: HalvynContext, label: string, run: Parameters<typeof placeRun>[0]): Promise<Fields> {
    const before = new Set(readRuns(open().w).map((each) => each.guid));
    const { undo } = await step(app, label, placeRun(run));
    return { run: readRuns(open().w).find((each) => !before.has(each.guid))?.guid ?? '', undo };
  }
}
