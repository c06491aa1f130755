/// What is said of elements beside their shape joins the application: rows in the properties, schedules, and the panels
/// of what the project owes.

import { dispose, type Dispose } from '../../base/dispose';
import { iconNames } from '../../shell/icons/icon';
import { checkPanel } from '../core/check-panel';
import type { HalvynContext } from '../core/state';
import { dayText, today } from '../planning/days';
import { offerSchedules } from '../quantities/plan-schedules';
import { offeredTemplates, registerDocField } from '../sheets/documents/offered';
import { alongWithIssue } from '../sheets/issue';
import { readSheets } from '../views/records/sheets';
import { writerOf } from '../core/writer-of';
import { briefProblems, readBrief } from './brief/brief';
import { drawnRooms } from './brief/drawn-rooms';
import { issueInto, listTable, matrixTable, readDeliverables } from './deliverables';
import { recordProblems } from './records';
import { readResponsibilities } from './responsibilities';
import { deliverySections } from './sections-ui';
import { readDetails } from './specification/details';
import { deliveryTables } from './tables';

/**
 * The names are matched by position, so an icon added or moved on one side must be moved on the
 * other too.
 */
const [levelIcon, tagIcon, owedIcon, briefIcon, specIcon, hoursIcon] = iconNames('stairs-up', 'tags', 'checklist', 'clipboard-list', 'file-description', 'clock-hour-4');

// what goes out is marked so in the step that issues it
alongWithIssue.push((w, issue) => void issueInto(w, issue));

// Runs once when the module loads, not on each install.
for (const id of ['clientpack', 'stagereport']) offeredTemplates.add(id);

/**
 * Registers everything with the application and returns one Dispose for the parts gathered at the
 * end. The panels and dialogs are imported dynamically, so their code isn't loaded merely by
 * installing.
 */
export function install(app: HalvynContext): Dispose {
  const { t } = app;
  // Each word is also the key looked up in FIELDS, so a new one needs an entry there as well. The
  // field functions are imported when a field is resolved, and they expect a model to be open at
  // that moment.
  for (const word of ['areas', 'brief', 'options', 'costs', 'changes', 'stage']) registerDocField(word, async () => (await import('./packs/pack-fields')).FIELDS[word](app, app.cur()!));
  // The source is created ahead of the dispose call because the handlers there need it: each edit
  // and each change of the active model invalidates it.
  const lost = app.problems.source({
    id: 'halvyn.stages',
    label: t('dlv.source'),
    run() {
      const w = app.cur() && writerOf(app.cur()!);
      // With no model open there is nothing to report.
      if (!w) return [];
      const brief = readBrief(w);
      const guidOf = (id: number) => w.guidOf(id) ?? '';
      const details = Object.entries(readDetails(w));
      // Sheets are read only when there are details to compare with them.
      const sheets = new Set(details.length ? readSheets(w).map(({ id }) => id) : []);
      // A detail that names no sheet is left alone; the warning is for one that names a sheet no
      // longer in the model.
      const lostDetails = details.flatMap(([kind, list]) => list.filter(({ sheet }) => sheet && !sheets.has(sheet)).map(({ id, title }) => {
        // Keeps what follows the first colon, so "wall:outer" is shown as "outer". Without a colon
        // indexOf gives -1, the slice starts at 0 and the whole key stays.
        const vars = { title, kind: kind.slice(kind.indexOf(':') + 1) };
        // The kind is part of the id, which keeps details of different kinds apart when they share
        // a number.
        return { id: `${kind}:${id}`, code: 'types.sheet', severity: 'warning' as const, msg: { key: 'spec.detail.lost', vars }, text: t('spec.detail.lost', vars) };
      }));
      // The drawn rooms are gathered only if the brief lists rooms, which spares that work on
      // models without one.
      return [...lostDetails, ...recordProblems(w, dayText(today()), t), ...(brief.rooms.length ? briefProblems(brief, drawnRooms(app), t, guidOf) : [])];
    },
  });
  return dispose(
    () => lost.dispose(),
    app.on('edit', () => lost.invalidate()),
    app.on('active', () => lost.invalidate()),
    app.properties.section({ id: 'delivery', order: 47, content: (picked) => deliverySections(app, picked) }),
    offerSchedules(app, (entry) => {
      // Works on the entry handed in, not on the current model, so the tables belong to the model
      // that was asked about.
      const w = writerOf(entry);
      // When no deliverables are recorded, the length 0 is spread below and adds nothing, so the
      // list and the matrix aren't offered.
      const owed = readDeliverables(w);
      const [parties, options] = [readResponsibilities(w).parties, { t, sheets: readSheets(w) }];
      return {
        ...deliveryTables(entry, t, (id) => app.nameOf(entry.model.keyBase + id)),
        ...(owed.deliverables.length && { deliverables: listTable(owed, parties, options), deliverablesmatrix: matrixTable(owed, parties, options) }),
      };
    }),
    app.commands.add({ id: 'model.tags', label: 'tags.define', tip: 'tags.tip', icon: tagIcon, why: () => (app.cur() ? '' : t('app.why.nomodel')), run: async () => (await import('./tags-ui')).openTags(app) }),
    app.ribbon.add({ id: 'model.tags', group: 'data' }),
    app.commands.add({ id: 'model.specification', label: 'spec.title', tip: 'spec.tip', icon: specIcon, why: () => (app.cur() ? '' : t('app.why.nomodel')), run: async () => (await import('./specification/specification-ui')).openSpecification(app) }),
    app.ribbon.add({ id: 'model.specification', group: 'quantities' }),
    checkPanel(app, {
      id: 'development', label: 'lod.title', tip: 'lod.tip', icon: levelIcon, side: 'bottom', with: 'problems', tall: true, guest: true, group: 'check',
      // As with the panels below, the module is imported inside load, so its code is fetched when
      // the panel is asked for.
      load: async () => (await import('./development-ui')).createDevelopmentPanel(app),
    }),
    checkPanel(app, {
      id: 'brief', label: 'brief.title', tip: 'brief.tip', icon: briefIcon, side: 'bottom', with: 'problems', tall: true, guest: true, group: 'quantities',
      load: async () => (await import('./brief/brief-ui')).createBriefPanel(app),
    }),
    // who began to count goes on counting without opening the panel
    app.on('active', async () => {
      // Leaves before the import, so closing the last model doesn't load the hours code.
      if (!app.cur()) return;
      const { hoursSession, isCounted } = await import('./hours/session');
      const entry = app.cur(); // the one before may be closed by now
      // hoursSession starts the clock on its first call and gives back the same session
      // afterwards, so coming here on each activation doesn't start a second one. A project
      // without stored hours starts nothing.
      if (entry && isCounted(entry)) hoursSession(app);
    }),
    checkPanel(app, {
      id: 'hours', label: 'hours.title', tip: 'hours.tip', icon: hoursIcon, side: 'bottom', with: 'problems', tall: true, guest: true, group: 'quantities',
      load: async () => (await import('./hours/hours-ui')).createHoursPanel(app),
    }),
    checkPanel(app, {
      id: 'owed', label: 'dlv.title', tip: 'dlv.tip', icon: owedIcon, side: 'bottom', with: 'problems', tall: true, guest: true, group: 'quantities',
      load: async () => (await import('./owed-ui')).createOwedPanel(app),
    }),
  );
}
