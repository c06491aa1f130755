/// Framing walls, floors and roofs: a click frames what lies there, a button everything of its kind on the level. Plans
/// show the studs that they cut, and the 3D view the frames in place of what they stand in.

import { inPolygon, type Point, type Polygon } from '../../base/plane';
import { iconNames } from '../../shell/icons/icon';
import type { HalvynContext, SectionContent } from '../core/state';
import { isMetric, lenMark } from '../core/units';
import { readDrawnFloors } from '../floors/drawn-floors';
import { floorLoop, readLoopFloors } from '../floors/loop-floors';
import { readLevels } from '../model/levels';
import type { DrawExtension, DrawKit } from '../plan/draw/kit';
import type { Schedule, Schedules } from '../plan/schedules/schedules';
import { createOptions, fieldsOf, type OptionField } from '../plan/tools/options-ui';
import { reading } from '../plan/tools/reading-ui';
import { rowsOf } from '../plan/tools/rows-ui';
import { spotTool } from '../plan/tools/spot-tool-ui';
import { roofsHere } from '../roofs/roofs-here-ui';
import { shapeOf } from '../structure/beams';
import { loopReader } from '../walls/loops/storey-loops';
import { readWalls } from '../walls/wall-model';
import { ownSet } from '../write/own-sets';
import { changeFraming, FRAME_DEFAULTS, frameHosts, FRAMING_PSET, keepPiece, LUMBER_PSET, readFraming, removeFraming, type Framing, type FramingOptions } from './framings';
import { hostsIn } from './hosts';
import { activeTji, parseTjiTable, setActiveTji } from './joist-tables';
import { lumberList, sizeLabel } from './lumber-list';
import { footprint, parseSize, sizeText } from './pieces';
import { studBand } from './wall-hosts';

const [framingIcon] = iconNames('framing');
const TOOL = 'framing';
const KINDS = ['wall', 'floor', 'roof'] as const;
const CORNERS = ['three-stud', 'california'] as const;
const ROOFS = ['stick', 'truss'] as const;
const FLOORS = ['lumber', 'tji'] as const;
const DIRECTIONS = ['auto', 'x', 'y'] as const;

/**
 * One thing that a click can hit. poly is its outline in the plan: the hit test and the outline
 * shown under the pointer both use it, so what lights up is what a click would frame.
 */
interface Aim {
  kind: (typeof KINDS)[number];
  guid: string;
  poly: Polygon;
}

/// What can be framed on the level shown, the walls first.
const aimsHere = (kit: () => DrawKit) => {
  // Made once, outside the reading below, and asked again on each run of it. It covers more than
  // one level, so its roofs are filtered by the level that their walls stand on.
  const roofs = roofsHere(kit);
  return reading(
    kit,
    (w, level): Aim[] => {
      // One reader serves all loop floors of the level.
      const loops = loopReader(w, readLevels(w));
      // The order counts, since aimAt takes the first hit of the chosen kind: where a loop floor
      // and a drawn floor overlap, the loop floor wins. Walls that studBand turns down never
      // become aims, so neither a click nor the button reaches them.
      return [
        ...readWalls(w, level).filter(studBand).map(({ guid, a, b, bulge, t }): Aim => ({ kind: 'wall', guid, poly: shapeOf(a, b, bulge, t) })),
        ...readLoopFloors(w, level).flatMap((floor): Aim[] => {
          // A floor whose loop isn't found has no outline and is left out.
          const loop = floorLoop(floor, loops(level));
          return loop ? [{ kind: 'floor', guid: floor.guid, poly: loop.poly }] : [];
        }),
        ...readDrawnFloors(w, level).map(({ guid, points }): Aim => ({ kind: 'floor', guid, poly: points })),
        ...roofs().filter(({ wallsLv }) => wallsLv.id === level).map(({ roof, plan }): Aim => ({ kind: 'roof', guid: roof.guid, poly: plan.eave })),
      ];
    },
    [],
  );
};

/**
 * Holds the framings of all levels, so whoever needs one level alone filters by storey, as
 * framingPicture does for its cut studs.
 */
export const framingsHere = (kit: () => DrawKit) => reading(kit, (w) => readFraming(w), []);

/// What the 3D view shows of frames. It begins with the building as it is.
export interface FramingView {
  show: boolean;
  see: boolean; // what is framed makes room for its frame
  apply(): void;
}

export function framingView(app: HalvynContext, kit: () => DrawKit, framings: () => readonly Framing[]): FramingView {
  const { viewer } = app.ST;
  // Viewer keys, which are line ids with the key base kb added.
  let taken: number[] = []; // only what was hidden here is shown again
  const view: FramingView = {
    show: false,
    see: false,
    // Works out what should be hidden now and changes only the difference from last time, so it
    // can be called as often as one likes. With taken [5, 6] and off [6, 7], 5 is shown again, 7
    // is hidden and taken becomes [6, 7].
    apply() {
      const { kb, writer } = kit();
      const all = framings();
      // A host that is no longer in the model gives no key.
      const hosts = () => all.flatMap(({ host }) => {
        const id = writer().productByGuid(host);
        return id === null ? [] : [kb + id];
      });
      // The two switches are independent. With both off, the pieces are hidden and the hosts stand
      // as usual; with both on, the pieces show and their hosts are hidden.
      const off = [...(view.show ? [] : all.flatMap(({ parts }) => parts.map((id) => kb + id))), ...(view.see && all.length ? hosts() : [])];
      const now = new Set(off);
      const back = taken.filter((key) => !now.has(key));
      // what the person hid stays theirs
      const mine = new Set(taken);
      // A key that was already hidden by other means is not added to taken, so a later call won't
      // show it again.
      const added = off.filter((key) => !mine.has(key) && !viewer.vis.isHidden(key));
      taken = [...taken.filter((key) => now.has(key)), ...added];
      // The sum makes both calls run. With || in its place, hide would be skipped whenever unhide
      // had changed something.
      if (viewer.vis.unhide(back) + viewer.vis.hide(added)) viewer.applyVisibility();
    },
  };
  return view;
}

/// `loadTable` asks for a file with a span table and puts it in use.
export function framingTool(kit: () => DrawKit, view: FramingView, framings: () => readonly Framing[], loadTable: () => Promise<void>): DrawExtension {
  const { t } = kit();
  // The panel writes its choices right into this object. what belongs to the panel alone and is
  // taken out in optionsNow before the rest goes to frameHosts.
  const settings = { ...FRAME_DEFAULTS, what: 'wall' as Aim['kind'] };
  const aims = aimsHere(kit);
  // The button's tip names the table in use, so the panel is drawn again once loading is done.
  // options is declared further down, which works because this runs only on a press.
  const load = () => void loadTable().then(() => options.refresh());
  const optionsNow = (): FramingOptions => {
    const { what: _, ...options } = settings;
    return options;
  };
  // Shared by the click and the button. If the commit gives nothing, the switches of the view stay
  // as they were.
  const frame = (guids: readonly string[], label: string) => {
    if (!kit().commit(frameHosts({ hosts: guids, ...optionsNow() }), { label, verb: t('res.verb.framed') })) return;
    // one wants to see what was made
    [view.show, view.see] = [true, true];
    // Setting the two switches does nothing by itself; apply carries them to the viewer, and
    // refresh brings the panel's flags in line.
    view.apply();
    options.refresh();
  };
  // Takes its hosts from the aims, so it frames the chosen kind on the level shown and nothing on
  // other levels.
  const every = () => {
    const all = aims().filter(({ kind }) => kind === settings.what);
    if (!all.length) return kit().status(t(settings.what === 'wall' ? 'res.err.noframe' : 'res.err.fr.none'), true);
    // One host is named by its kind, several by a text key made with an added s and their number:
    // three walls use res.fr.walls with n = 3. A new kind needs both keys.
    frame(all.map(({ guid }) => guid), all.length === 1 ? t(`res.fr.of.${settings.what}`) : t(`res.fr.${settings.what}s`, { n: all.length }));
  };
  // The fields are given by a function because they depend on the settings: another what or
  // floorMode brings other rows.
  const options = createOptions(kit, (): OptionField[] => {
    const { choice, length, flag } = fieldsOf(settings);
    // view is the same object that framingPicture reads, so these flags act on the plan as well as
    // on the 3D view.
    const shown = fieldsOf(view);
    // Wraps a field so that a change takes effect at once: apply for the 3D view, and buildScene
    // because the plan draws its studs only while show is on. The casts are needed since each kind
    // of field takes a value of its own type.
    const seen = (field: OptionField): OptionField => ({ ...field, set: (value: never) => { (field as { set: (value: unknown) => void }).set(value); view.apply(); kit().buildScene(); } }) as OptionField;
    // The 101 given with the spacing lies just above the 100 that changeFraming wants a spacing to
    // exceed.
    return [
      choice('what', t('res.fr.what'), KINDS.map((each) => [each, t(`res.fr.what.${each}`)])),
      { kind: 'button', id: 'all', label: t(`res.fr.all.${settings.what}`), icon: 'framing', run: every },
      length('spacing', t('res.fr.spacing'), 101),
      ...(settings.what === 'wall' ? [choice('corners', t('res.fr.corners'), CORNERS.map((each) => [each, t(`res.fr.corners.${each}`)])), flag('blocking', t('res.fr.blocking'))] : []),
      ...(settings.what === 'floor' ? [choice('floorMode', t('res.fr.joists'), FLOORS.map((each) => [each, t(`res.fr.joists.${each}`)])), ...(settings.floorMode === 'tji' ? [{ kind: 'button' as const, id: 'tji', label: t('tji.load'), tip: t('tji.load.tip', { table: activeTji().example ? t('tji.example') : activeTji().id }), run: load }] : []), choice('floorDir', t('res.fr.dir'), DIRECTIONS.map((each) => [each, t(`res.fr.dir.${each}`)]))] : []),
      ...(settings.what === 'roof' ? [choice('roofMode', t('res.fr.roof'), ROOFS.map((each) => [each, t(`res.fr.roof.${each}`)]))] : []),
      seen(shown.flag('show', t('res.fr.show'))),
      seen(shown.flag('see', t('res.fr.see'))),
    ];
  });
  // Things of another kind under the pointer are passed over, so a click inside a floor does
  // nothing while walls are chosen.
  const aimAt = (p: Point): Aim | undefined => aims().find(({ kind, poly }) => kind === settings.what && inPolygon(poly, p));
  return spotTool(kit, {
    tool: TOOL,
    face: () => ({ label: t('res.fr'), icon: framingIcon, hint: t(`res.fr.hint.${settings.what}`) }),
    options,
    // A host that is framed already can be clicked again: frameHosts then makes its frame anew
    // with the settings of the panel.
    click(p) {
      const aim = aimAt(p);
      if (aim) frame([aim.guid], t(`res.fr.of.${aim.kind}`));
      else kit().status(t(`res.fr.hint.${settings.what}`), true);
    },
    // The outline is copied, so the overlay holds no reference to the polygon that the reading
    // keeps. The text differs for a host that has a frame, as a click would replace what is there.
    show(overlay, p) {
      const aim = aimAt(p);
      if (!aim) return;
      overlay.walls.push([...aim.poly]);
      const again = framings().some(({ host }) => host === aim.guid);
      overlay.hud = { p, text: t(again ? 'res.fr.hud.again' : 'res.fr.hud', { what: t(`res.fr.one.${aim.kind}`) }) };
    },
  });
}

/// The studs that a plan cuts, and what all frames give to the schedules.
export function framingPicture(kit: () => DrawKit, view: FramingView, framings: () => readonly Framing[]): DrawExtension {
  // The studs are worked out from the host and the framing's options, not read from the file, so
  // they come in building coordinates and need no placement applied.
  const cut = reading(
    kit,
    (w, level) => {
      // One set of hosts serves all framings of this run.
      const hosts = hostsIn(w);
      return framings().filter(({ kind, storey }) => kind === 'wall' && storey === level).flatMap((framing) => {
        const framed = hosts.frame(framing.host, framing);
        // frame may give nothing or an error, and then there is nothing to draw. The pattern takes
        // every role that begins with stud, so corner and backing studs too, but no cripples; z[2]
        // === 1 leaves only pieces that stand upright.
        return framed && 'pieces' in framed ? framed.pieces().filter(({ role, z }) => /^(stud|king|jack)/.test(role) && z[2] === 1) : [];
      });
    },
    [],
  );
  const owner = (key: number) => framings().find(({ id, parts }) => id === key - kit().kb || parts.includes(key - kit().kb));
  return {
    tools: [],
    ownKeys(keys, keyBase) {
      for (const { parts } of framings()) for (const id of parts) keys.add(keyBase + id);
    },
    scene(scene) {
      if (!view.show) return;
      // An upright piece reaches from at[2] to at[2] + long. One that starts at 40 and is 2700
      // long is cut at 1200, since 1200 lies between 40 and 2740; one that starts at 2100 is not.
      const thin = cut().filter(({ at, long }) => at[2] <= scene.cutZ && at[2] + long >= scene.cutZ).flatMap((piece) => {
        const ring = footprint(piece);
        // Each corner is joined to the next as one line of four numbers. The remainder closes the
        // ring: of four corners, the last has (3 + 1) % 4 = 0 as its next.
        return ring.map((p, i) => [...p, ...ring[(i + 1) % ring.length]]);
      });
      if (thin.length) scene.symbols.push({ key: 'framing', thin });
    },
    // Framing anew can make pieces with new ids, which the viewer doesn't yet hide, so the
    // switches are applied again here and once things have settled.
    refresh: () => view.apply(),
    settled: () => view.apply(),
    // A piece is never picked by itself here: the plan gets the whole framing.
    pick(key) {
      const found = owner(key);
      return found ? { kind: 'framing', guid: found.guid, label: kit().t(`res.fr.of.${found.kind}`) } : null;
    },
    // Several picked pieces may name the same framing, so each guid is passed on once.
    remove: (items) => removeFraming([...new Set(items.map(({ guid }) => guid))]),
    schedules: (): Schedules => {
      const lumber = lumberSchedule(kit());
      // Without lumber there is no entry at all, rather than an empty table.
      return lumber.rows.length ? { lumber } : {};
    },
  };
}

export function lumberSchedule({ t, units, writer }: DrawKit): Schedule {
  const { rows, pieces, bf } = lumberList(writer(), { metric: isMetric(units) });
  // The first floor with I-joists that has assumptions speaks for all of them. Line breaks become
  // spaces, as the note is one line.
  const note = readFraming(writer()).find(({ floorMode, assumptions }) => floorMode === 'tji' && assumptions)?.assumptions.replaceAll('\n', ' ');
  const feet = (value: number) => value.toFixed(1);
  // rows, nums and ids run in parallel, one entry for each line of the list, so a change in order
  // must be made to all three. The total leaves the length column blank because stock lengths
  // aren't added up.
  return {
    title: t('res.fr.sch'),
    head: [t('res.fr.sch.size'), t('res.fr.sch.length'), t('res.fr.sch.count'), t('res.fr.sch.bf')],
    rows: rows.map(({ label, stock, count, bf: own }) => [label, lenMark(stock, units), String(count), feet(own)]),
    nums: rows.map(({ stock, count, bf: own }) => ({ stock, count, bf: own })),
    ids: rows.map(({ ids }) => ids),
    ...(note && { note }),
    ...(rows.length && { total: [t('plan.sched.total', { n: rows.length }), '', String(pieces), feet(bf)] }),
  };
}

export function framingSection(kit: DrawKit, framings: readonly Framing[], ids: ReadonlySet<number>): SectionContent[] | null {
  const found = framings.filter(({ id, parts }) => ids.has(id) || parts.some((part) => ids.has(part)));
  // The section is for framings alone: as soon as one selected id belongs to none of those found,
  // there is no section.
  if (!found.length || [...ids].some((id) => !found.some((each) => each.id === id || each.parts.includes(id)))) return null;
  const { t, writer, units } = kit;
  // An edit in these rows becomes one changeFraming for each framing it is applied to.
  const rows = rowsOf<Framing, Partial<FramingOptions>>(kit, found, t('res.fr'), ({ guid }, changes) => changeFraming(guid, changes));
  // Rows that make sense for one kind alone appear only if all found are of that kind. A wall and
  // a floor together show just the spacing and the number of pieces.
  const all = (kind: Framing['kind']) => found.every((each) => each.kind === kind);
  // Only a single selected id can be shown as a piece. With more, only stays undefined and the
  // section of the piece is left out.
  const [only] = ids.size === 1 ? ids : [];
  // The assembly carries the other set, so selecting it gives no section of a piece.
  const set = only === undefined ? null : ownSet(writer(), only, LUMBER_PSET);
  const piece = parseSize(set?.text('Size') ?? '');
  // The opposite of Generated, which keepPiece turns off.
  const kept = !!set && !set.yes('Generated');
  return [
    ...(set
      ? [{
          id: LUMBER_PSET,
          title: t('res.fr.piece'),
          rows: [
            { label: t('res.fr.sch.size'), value: sizeText({ ...piece, size: sizeLabel(piece.size, isMetric(units)) }) },
            { label: t('struct.length'), value: lenMark(set.length('Length', 0), units) },
            ...(set.text('Check') === 'span' ? [{ label: t('res.fr.check'), value: t('res.fr.check.span') }] : []),
            {
              label: t('res.fr.keep'),
              value: t(kept ? 'prop.yes' : 'prop.no'),
              ...(!kept && {
                choices: [true, false].map((on) => ({ value: t(on ? 'prop.yes' : 'prop.no'), label: t(on ? 'prop.yes' : 'prop.no') })),
                // Only yes does anything, and once a piece is kept the row has no choices, so
                // keeping can't be taken back here. only is sure to be there, since set comes from
                // it.
                edit: (value: string) => void (value === t('prop.yes') && kit.commit(keepPiece(writer().guidOf(only!) ?? ''), { label: t('res.fr.piece'), verb: t('model.verb.changed'), select: [kit.kb + only!] })),
              }),
            },
          ],
        }]
      : []),
    {
      id: FRAMING_PSET,
      title: t('res.fr'),
      rows: [
        rows.length('res.fr.spacing', ({ spacing }) => spacing, (spacing) => ({ spacing }), 101),
        ...(all('wall')
          ? [
              rows.choice('res.fr.corners', ({ corners }) => corners, CORNERS.map((each) => [each, t(`res.fr.corners.${each}`)]), (corners) => ({ corners: corners as Framing['corners'] })),
              rows.flag('res.fr.blocking', ({ blocking }) => blocking, (blocking) => ({ blocking })),
            ]
          : []),
        ...(all('floor') ? [rows.choice('res.fr.joists', ({ floorMode }) => floorMode, FLOORS.map((each) => [each, t(`res.fr.joists.${each}`)]), (floorMode) => ({ floorMode: floorMode as Framing['floorMode'] })), rows.choice('res.fr.dir', ({ floorDir }) => floorDir, DIRECTIONS.map((each) => [each, t(`res.fr.dir.${each}`)]), (floorDir) => ({ floorDir: floorDir as Framing['floorDir'] }))] : []),
        ...(all('roof') ? [rows.choice('res.fr.roof', ({ roofMode }) => roofMode, ROOFS.map((each) => [each, t(`res.fr.roof.${each}`)]), (roofMode) => ({ roofMode: roofMode as Framing['roofMode'] }))] : []),
        { label: t('res.fr.pieces'), value: String(found.reduce((sum, { parts }) => sum + parts.length, 0)) },
      ],
    },
  ];
}

/// Puts a span table from a file in use. A file that is none changes nothing and says why.
export function loadTjiFile(app: HalvynContext, text: string): boolean {
  const { t } = app;
  const read = parseTjiTable(text);
  if (!read.ok) {
    // At most three errors are shown, and the table in use so far is left alone.
    app.status(read.errors.slice(0, 3).map(({ key, vars }) => t(key, vars)).join(' '), true);
    return false;
  }
  // The text of the file goes along with the parsed table.
  setActiveTji({ ...read.table, raw: text });
  app.status(t('tji.loaded', { table: read.table.id, n: read.table.rows.length }), false, true);
  return true;
}

/// What is to be known of floors that are framed with I-joists.
export function tjiProblems(framings: readonly Framing[], t: DrawKit['t']) {
  return framings.filter(({ kind, floorMode }) => kind === 'floor' && floorMode === 'tji').flatMap(({ guid, table, example, assumptions }) => {
    // The code joined with the guid keeps ids apart, both between floors and between several
    // problems of one floor.
    const problem = (code: string, severity: 'warning' | 'note', key: string, vars = {}) => ({ id: `${code}:${guid}`, code, severity, text: t(key, vars), about: [{ kind: 'framing', id: guid, label: t('res.fr.of.floor') }] });
    // No table name means that none was used for these joists, so neither its assumptions nor the
    // example can be spoken of.
    if (!table) return [problem('frame.tji.default', 'warning', 'tji.p.default')];
    // A floor framed from the example table gets two entries, the warning and then the note; one
    // from another table gets the note alone.
    return [...(example ? [problem('frame.tji.example', 'warning', 'tji.p.example', { table })] : []), problem('frame.tji.assumptions', 'note', 'tji.p.assume', { table, text: assumptions.replaceAll('\n', ' ') })];
  });
}
