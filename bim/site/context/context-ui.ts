/// What stands round the site, from a file or from a service that a person lets ask for it: a list of the buildings with
/// their heights, of which a person takes those that matter, and the parcels, one of which may be the plot. Roads are
/// drawn in the plan of the ground and never become elements.

import { dispose, type Dispose } from '../../../base/dispose';
import { polygonArea, type Point } from '../../../base/plane';
import { openDialog } from '../../../shell/dialogs/dialog';
import type { HostFile } from '../../../shell/files/host-file';
import { h } from '../../../shell/look/h';
import { commit } from '../../core/commit';
import type { HalvynContext, ModelEntry } from '../../core/state';
import { fmtArea, lenMark } from '../../core/units';
import { wordsOf } from '../../core/words-of';
import { writerOf } from '../../core/writer-of';
import { apply, invert } from '../../ifc/geometry/math';
import type { DrawExtension, DrawKit } from '../../plan/draw/kit';
import { reading } from '../../plan/tools/reading-ui';
import { readLevels } from '../../model/levels';
import { together } from '../../write/together';
import { readGeoref } from '../georef/ifc-geo';
import { placePlot } from '../limits/plot';
import { SITE_CONTEXT, siteFiles } from '../site-files';
import { groundHere } from '../terrain/ground-here-ui';
import { toWorld } from '../terrain/ground-tools-ui';
import { buildSite, readContext, roadStrip, siteContext, type Area, type Road, type SiteRecord } from './context';
import { gather, keepSetting, RADIUS, readSetting, SERVICE, type Here } from './gather';
import { addNeighbours, standingNeighbours, USUAL_HEIGHT } from './neighbours';
import { readSite, writeSite } from './site-record';
import './context.css';

/**
 * One limit for the whole gathering, handed over as an abort signal, not a limit per request.
 */
const PATIENCE = 40_000; // ms

/**
 * File and service lead to the same place: `takeFile` and `ask` both end in `take`, which lets the
 * person choose and then commits. The returned dispose takes back the file handler, the command
 * and the ribbon entry.
 */
export function installContext(app: HalvynContext): Dispose {
  const { t } = app;

  // Shows what was found and waits for the person. Any answer but "add" gives null, which differs
  // from adding with nothing ticked: that still gives an empty list of buildings.
  const choose = async (site: SiteRecord): Promise<{ buildings: Area[]; plot: Area | undefined } | null> => {
    const { units } = app.ST.modelUi!.kit;
    const { items, attribution, sources } = site;
    const credits = [...new Set([...attribution, ...sources.map(({ licence }) => licence)].filter(Boolean))];
    const of = (kind: Area['kind']) => items.filter((each): each is Area => each.kind === kind);
    const roads = items.filter(({ kind }) => kind === 'road').length;
    let unnamed = 0;
    // The ring is in metres and the sign of its area depends on which way it runs, so the absolute
    // value is taken and turned into mm²: a ring of 10 by 20 m gives 200 × 1e6.
    const area = ({ ring }: Area) => fmtArea(Math.abs(polygonArea(ring)) * 1e6, units);
    const standing = standingNeighbours(writerOf(app.cur()!));
    // Buildings that already stand in the model start unticked, so that simply pressing add does
    // not ask for them again.
    const boxes = of('building').map((building) => ({ building, box: h('input', { type: 'checkbox', checked: !standing.has(building.id) }) }));
    const all = h('input', { type: 'checkbox', checked: true });
    // Sets every box, those of standing buildings included.
    all.onchange = () => boxes.forEach(({ box }) => (box.checked = all.checked));
    const plot = h('select', { class: 'select', 'aria-label': t('ctx.plot') }, h('option', { value: '' }, t('ctx.plot.none')), of('parcel').map((parcel) => h('option', { value: parcel.id }, `${parcel.name || parcel.id}, ${area(parcel)}`)));
    const dialog = openDialog({
      title: t('ctx.title'),
      content: h(
        'div', { class: 'site-context' },
        boxes.length > 7 && h('label', { class: 'all' }, all, t('ctx.all', { n: boxes.length })),
        boxes.length > 0 && h(
          'ul', { 'aria-label': t('ctx.buildings') },
          boxes.map(({ building, box }) => {
            const { name, label, id, height, heightFrom } = building;
            // Heights are in metres and become mm for display. An unknown one shows the usual
            // height, and the words beside it say whether the figure is assumed, guessed from
            // levels or known.
            const high = lenMark((height ?? USUAL_HEIGHT) * 1000, units);
            const known = standing.has(id) ? `${t('ctx.stands')}, ` : '';
            // `unnamed` counts up only where both name and label are empty, so nameless buildings
            // are numbered 1, 2, 3 without gaps.
            return h('li', null, h('label', null, box, h('span', null, name || label || t('ctx.unnamed', { n: ++unnamed })), h('small', { class: 'muted' }, `${known}${area(building)}, ${height === null ? t('ctx.assumed', { height: high }) : heightFrom === 'levels' ? t('ctx.guessed', { height: high }) : high}`)));
          }),
        ),
        roads > 0 && h('p', { class: 'muted' }, t('ctx.roads', { n: roads })),
        of('parcel').length > 0 && h('label', { class: 'field' }, t('ctx.plot'), plot),
        credits.length > 0 && h('small', { class: 'muted' }, credits.join(' · ')),
      ),
      buttons: [{ id: 'add', label: t('ctx.add') }],
    });
    if ((await dialog.closed) !== 'add') return null;
    return { buildings: boxes.filter(({ box }) => box.checked).map(({ building }) => building), plot: of('parcel').find(({ id }) => id === plot.value) };
  };

  const why = () => (app.cur()?.model.storeys.length ? '' : t('app.why.nomodel'));
  // Everything chosen goes into the model as one commit, from a file and from a service alike.
  const take = async (site: SiteRecord) => {
    const chosen = await choose(site);
    // Read after the dialog has closed, so the buildings go to the level shown then, not the one
    // shown when it opened.
    const { kit } = app.ST.modelUi!;
    const { level } = kit;
    if (!chosen || !level) return;
    const mm = ({ ring }: Area) => ring.map(([x, y]): Point => [x * 1000, y * 1000]);
    // The site record is written even if nothing was ticked, since the roads in the plan are read
    // from it. The plot's ring goes from metres to mm and then to world coordinates, while the
    // buildings are handed over as they are, along with the level's guid.
    const operations = [
      ...(chosen.buildings.length ? [addNeighbours(chosen.buildings, level.guid)] : []),
      ...(chosen.plot ? [placePlot({ points: toWorld(kit, mm(chosen.plot)) })] : []),
      writeSite(site),
    ];
    const { problem } = await commit(app, together(operations), { label: t('ctx.title'), verb: 'model.verb.placed' });
    app.status(problem || t('ctx.done', { n: chosen.buildings.length }), !!problem, !problem);
  };

  const takeFile = async (file: HostFile) => {
    // The command has its own `why`, but a file can also arrive through `siteFiles` without the
    // command, so the check is made here again.
    if (why()) return app.status(why(), true);
    const read = readContext(await file.text());
    if (!read.ok) return app.status(t(`ctx.err.${read.why}`, { name: file.name }), true);
    return take(read.site);
  };

  const save = (site: SiteRecord) => app.guard(async () => void (await app.host.download(siteContext(site), `${(app.cur()?.name ?? 'site').replace(/\.\w+$/, '')}${SITE_CONTEXT}`, 'application/json')));

  /// From a service: it is asked when the person says so, and only the one that she allowed.
  const ask = async (address: string, radius: number, place: Here) => {
    app.status(t('ctx.asking', { host: new URL(address).host }));
    try {
      const found = await gather(address, place, radius, AbortSignal.timeout(PATIENCE));
      // An answer without items is told with the radius, so the person can try a wider one.
      if (!found.items?.length) return app.status(t('ctx.err.nothing', { radius }), true);
      app.status('');
      // The await matters: a bare return would let a failure in `take` pass by the catch below.
      return await take(buildSite(found));
    } catch (error) {
      // `AbortSignal.timeout` rejects with a TimeoutError, which gets words of its own; other
      // failures are put into words by `wordsOf`.
      return app.status((error as Error).name === 'TimeoutError' ? t('ctx.err.late') : wordsOf(error), true);
    }
  };

  // The first dialog, with up to three ways on: save the known site, open a file, or ask a
  // service. Without a place on earth the service's fields give way to a note, and the button for
  // asking to one that sets the position.
  const open = async () => {
    const entry = app.cur();
    if (!entry) return;
    const setting = readSetting();
    const place = await placeOf(entry, app.ST.modelUi!.kit);
    const known = readSite(writerOf(entry));
    const address = h('input', { class: 'input', type: 'url', value: setting.address, spellcheck: false });
    const radius = h('input', { class: 'input', type: 'number', value: String(RADIUS.usual), min: String(RADIUS.least), max: String(RADIUS.most), step: '10' });
    // Consent belongs to one address: the switch starts on only if the address allowed before is
    // the one now filled in.
    const allowed = h('input', { class: 'switch', type: 'checkbox', role: 'switch', checked: setting.allowed === setting.address });
    const problem = h('small', { role: 'alert' });
    // Gives '' for text that is no URL, which the check on "ask" below takes as a missing address.
    const service = () => (URL.canParse(address.value.trim()) ? address.value.trim() : '');
    address.oninput = () => (allowed.checked = false); // another service learns it from now on
    const from = h(
      'fieldset', { class: 'bare stack' },
      h('legend', null, t('ctx.service')),
      place
        ? [
            h('label', { class: 'field' }, h('span', null, t('ctx.address')), address),
            h('label', { class: 'field' }, h('span', null, t('ctx.radius')), radius),
            h('label', { class: 'all' }, allowed, t('ctx.allow')),
            h('small', { class: 'muted' }, t('ctx.allow.tip')),
            problem,
          ]
        : h('p', { class: 'muted' }, t('ctx.noplace')),
    );
    const dialog = openDialog({
      title: t('ctx.title'),
      content: h('div', { class: 'site-context' }, h('p', null, t('ctx.about')), from),
      buttons: [
        ...(known ? [{ id: 'save', label: t('ctx.save'), kind: 'plain' as const }] : []),
        { id: 'file', label: t('ctx.open'), kind: 'plain' },
        place ? { id: 'ask', label: t('ctx.gather') } : { id: 'place', label: t('ctx.place') },
      ],
      // Only "ask" is checked, so a file can be opened with the service's fields in any state.
      // Consent is looked at before the address, and one problem is shown at a time.
      accept(button) {
        if (button !== 'ask') return true;
        problem.textContent = !allowed.checked ? t('ctx.err.allow') : service() ? '' : t('ctx.err.address');
        return !problem.textContent;
      },
    });
    const answer = await dialog.closed;
    if (answer === 'place') return app.commands.execute('site.position');
    if (answer === 'save' && known) return save(known);
    if (answer === 'file') {
      const [file] = await app.host.openFile([{ description: t('ctx.file'), extensions: ['.json'] }]);
      return file ? takeFile(file) : undefined;
    }
    if (answer !== 'ask' || !place) return undefined;
    const asked = service();
    // The built-in service is kept as an empty address, but `allowed` holds the address really
    // asked, so the consent names a definite service.
    keepSetting({ address: asked === SERVICE ? '' : asked, allowed: asked });
    // An empty or unreadable radius becomes the usual one; any other number is brought between the
    // least and the most.
    return ask(asked, Math.min(RADIUS.most, Math.max(RADIUS.least, Number(radius.value) || RADIUS.usual)), place);
  };

  const files = { ending: SITE_CONTEXT, take: takeFile };
  // Removal looks this object up by identity, so the very one pushed here must be kept.
  siteFiles.push(files);
  const ui = app.ST.modelUi;
  // The kit is handed over as a function, so each drawing reads the one in use then.
  ui?.extend(roadsAround(() => ui.kit));
  return dispose(
    () => void siteFiles.splice(siteFiles.indexOf(files), 1),
    app.commands.add({ id: 'site.context', label: 'ctx.title', tip: 'ctx.tip', icon: 'building-community', why, run: open }),
    app.ribbon.add({ id: 'site.context', group: 'plot' }),
  );
}

/// Where the model's zero lies on the earth, with the way from there into the plan shown. Null where nobody said it.
async function placeOf({ ifc }: ModelEntry, kit: DrawKit): Promise<Here | null> {
  const georef = readGeoref(ifc.api, ifc.mid);
  const { level } = kit;
  if (!georef || !level) return null;
  // Loaded only here, so a model without a position never fetches the coordinate systems. The
  // catalogue is awaited before `frameOf` is called.
  const [{ loadCatalog }, { frameOf }] = await Promise.all([import('../systems/crs'), import('../maps/project-frame')]);
  await loadCatalog();
  const frame = frameOf(georef);
  const w = kit.writer();
  // The inverse of the level's placement, which takes world mm into the plan of that level.
  const toLevel = invert(w.storeyWorld(level.id));
  if (!frame || !toLevel) return null;
  const [lon, lat] = frame.to(null)(0, 0);
  const from = frame.from(null);
  // A projection can give NaN or infinity for a point outside its reach; that counts as no place.
  if (!Number.isFinite(lon) || !Number.isFinite(lat)) return null;
  return {
    lat, lon,
    toPlan(east, north) {
      const [x, y] = from(east, north);
      // The model's own unit to mm, then into the level, then to metres. In a model in metres
      // `unitMm` is 1000, so x = 12.5 becomes 12500 mm and, on a level placed at zero without
      // turning, comes back as 12.5.
      return apply(toLevel, x * w.unitMm, y * w.unitMm, 0).slice(0, 2).map((mm) => mm / 1000) as Point;
    },
  };
}

/// The roads round the site, as wide as they are.
function roadsAround(kit: () => DrawKit): DrawExtension {
  // Terrain and roads are both read through the kit when the scene is drawn, not once at the
  // start.
  const ground = groundHere(kit);
  const here = reading(
    kit,
    (w, level) => ({
      lowest: readLevels(w)[0]?.id === level,
      roads: (readSite(w)?.items ?? []).filter((item): item is Road => item.kind === 'road').map(({ line, width }): number[] => {
        // Half the width goes to each side of the line. Where `roadStrip` gives nothing back, the
        // line itself is drawn.
        const edge = (roadStrip(line, (width ?? 0) / 2) ?? line).map(([x, y]): Point => [x * 1000, y * 1000]);
        // `slice(1)` shifts the index by one, so `edge[i]` is the point before `p`. Points a, b, c
        // become the segments ab and bc in one flat list of eight numbers.
        return edge.slice(1).flatMap((p, i) => [...edge[i], ...p]);
      }),
    }),
    { lowest: false, roads: [] },
  );
  return {
    tools: [],
    scene(scene) {
      const { lowest, roads } = here();
      // Roads show in plans only. Where there is terrain they follow its visibility; without it
      // they belong to the lowest level, so they do not repeat on every storey.
      if (kit().S.kind !== 'plan' || !(ground().terrain ? ground().shown : lowest)) return;
      roads.forEach((lines, i) => scene.symbols.push({ key: `around-${i}`, ground: true, lines: [], thin: [lines] }));
    },
  };
}
