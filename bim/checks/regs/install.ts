/// The Regulations panel, and what regulations say elsewhere: problems, a schedule, and lines in the properties. Nothing
/// of it is loaded before the person or the open project uses a pack.

import { dispose, type Dispose } from '../../../base/dispose';
import { iconNames } from '../../../shell/icons/icon';
import type { HalvynContext } from '../../core/state';
import { writerOf } from '../../core/writer-of';
import { checkPanel } from '../../core/check-panel';
import type { RegulationRow } from '../../../shell/addons/api';
import { onRegulationsUse, regulationsInUse } from './in-use';
import type { RegsSession } from './regulations-session';

/**
 * Optional, because the context has it only once the regulations are installed.
 */
declare module '../../core/state' {
  interface HalvynContext {
    /// What came of holding the model against the active packs.
    regulationRows?(): Promise<RegulationRow[]>;
  }
}

const [regsIcon, permitIcon] = iconNames('scale', 'clipboard-list');
const MOST = 20; // elements whose lines are shown together

export function installRegulations(app: HalvynContext): Dispose {
  // `session` is for callers that can't wait and have to do with null until it is there. `loading`
  // is for those that can: it is kept from the first call on, so that everyone shares one session.
  let session: RegsSession | null = null;
  let loading: Promise<RegsSession> | null = null;
  const begin = () =>
    (loading ??= (async () => {
      const [{ regulationsSession }, { loadChoice, packs }] = await Promise.all([import('./regulations-session'), import('./regulations-store')]);
      // The store gets the person's choice and the switch before the session starts.
      loadChoice();
      packs.setOn(regulationsInUse());
      session = regulationsSession(app);
      // The provider below gave nothing until now, so the modelling tools have to ask again.
      void app.ST.modelUi?.kit.refresh();
      return session;
    })());
  // Answers without loading the store: either the browser holds a list of packs that isn't empty,
  // or the project of the open file has a property set for regulations.
  const used = () => {
    const entry = app.cur();
    const w = entry && writerOf(entry);
    const [project] = w?.index.ofType('IFCPROJECT') ?? [];
    return (localStorage.getItem('halvyn.regs.on') ?? '[]') !== '[]' || (project !== undefined && !!w?.readPset(project, 'Orvane_Regulations'));
  };
  // May be called as often as anything changes, since it does nothing once loading has begun.
  const look = () => {
    if (!loading && regulationsInUse() && app.cur() && used()) void begin();
  };
  const stairs = async () => {
    const [{ openStairList }, own] = await Promise.all([import('./stairs-ui'), begin()]);
    await openStairList(app, own);
  };
  // Someone who asks for the rows loads the packs, even if neither the person nor the project uses
  // one yet.
  app.regulationRows = async () => (await begin()).plainRows();
  // An empty string while regulations are in use, otherwise the reason why the panels are not to
  // be had.
  const why = () => (regulationsInUse() ? '' : app.t('regs.off'));
  // Null before loading and also when no pack is active, so the callers below need one test for
  // both.
  const active = () => (session?.active.length ? session : null);
  app.ST.modelUi?.extend({
    tools: [],
    rulesProvider: () => active()?.provider,
    stairCheck: () => (regulationsInUse() ? { label: app.t('regs.stairs'), open: stairs } : undefined),
    schedules() {
      const found = active()?.provider.schedule?.(undefined as never);
      return found ? { regs: found } : {};
    },
  });
  // For a project that is already open; later ones come through the event.
  look();
  return dispose(
    app.on('active', look),
    onRegulationsUse(async () => {
      // Starts loading if that was only waiting for the switch. A store that is there, or on its
      // way, is then told the new state, and the workspace is drawn after that.
      look();
      if (loading) (await import('./regulations-store')).packs.setOn(regulationsInUse());
      app.ST.workspace?.refresh();
    }),
    app.properties.section({
      id: 'regulations',
      order: 75,
      content({ entry, ids }) {
        // The session holds rows of the current file only, so elements of another one get no
        // section.
        const own = entry === app.cur() ? active() : null;
        if (!own || ids.length > MOST) return null;
        const w = writerOf(entry);
        // Rows name elements by their GUID while the selection has ids of the file, so these are
        // translated first.
        const guids = new Set(ids.map((id) => w.guidOf(id)));
        // Takes the rows that are ready and doesn't wait for a calculation; until there are some,
        // the section is absent.
        const rows = own.rowsNow()?.filter(({ guid }) => guids.has(guid)) ?? [];
        // `ok` has three states: false gets a cross, true a tick, and a row that is neither shows
        // its value without a mark.
        return rows.length ? { title: app.t('regs.title'), rows: rows.map((row) => ({ label: row.rule.label, value: `${row.ok === false ? '✗ ' : row.ok ? '✓ ' : ''}${app.t('regs.found', { found: own.found(row), need: own.limit(row.rule) })}`, tip: [row.packName, row.rule.clause].filter(Boolean).join(' ') })) } : null;
      },
    }),
    checkPanel(app, {
      id: 'regs', label: 'regs.title', tip: 'regs.tip', icon: regsIcon, side: 'right', with: 'panel', guest: true, group: 'check', why,
      load: async () => {
        const [{ createRegsPanel }, own] = await Promise.all([import('./regs-ui'), begin()]);
        return createRegsPanel(app, own);
      },
    }),
    checkPanel(app, {
      id: 'permit', label: 'permit.title', tip: 'permit.tip', icon: permitIcon, side: 'right', with: 'panel', guest: true, group: 'check', why,
      // Uses the same session as the regulations panel, so opening both doesn't load the packs
      // twice.
      load: async () => {
        const [{ createPermitPanel }, own] = await Promise.all([import('../permit/permit-ui'), begin()]);
        return createPermitPanel(app, own);
      },
    }),
  );
}
