/// What a project keeps in its file beside the building, and the ways of its properties into tables: project
/// information, materials, queries, sheets. Dialogs are loaded when they are first opened.

import { dispose, type Dispose } from '../../../base/dispose';
import type { HalvynContext } from '../../core/state';
import { installQuery } from '../../inspect/query/query-ui';

/**
 * Adds the commands for project data and property tables, gives them their places in the ribbon,
 * and returns one `Dispose` for all of it. A ribbon entry and its command are tied by sharing the
 * same id, so a renamed command must be renamed in both lists. Each `run` imports its module at
 * the call; the module system keeps it, so later calls reuse it.
 */
export function installProjectData(app: HalvynContext): Dispose {
  const { commands, ribbon } = app;
  // Empty means the command can run; otherwise it is the reason why not. Being a function, it
  // looks at the current model whenever it is asked.
  const why = () => (app.cur() ? '' : app.t('app.why.nomodel'));
  // Whatever is added has to stand inside this call, or it would outlive the others when the
  // project part is taken down.
  return dispose(
    installQuery(app),
    commands.add({ id: 'project.info', label: 'pi.title', tip: 'pi.tip', icon: 'clipboard-text', why, run: async () => void (await import('../info-ui')).openProjectInfo(app) }),
    commands.add({ id: 'project.new-from', label: 'tmpl.new', tip: 'tmpl.new.tip', icon: 'file-plus', why, run: async () => (await import('../template-ui')).saveNewProject(app) }),
    commands.add({ id: 'project.materials', label: 'mat.title', tip: 'mat.tip', icon: 'texture', why, run: async () => void (await (await import('../materials-ui')).openMaterialLibrary(app)) }),
    commands.add({ id: 'sheet.save', label: 'propsheet.save', tip: 'propsheet.save.tip', icon: 'table-export', why, run: async () => (await import('../../tables/spreadsheets/sheets-ui')).saveSheet(app) }),
    commands.add({ id: 'sheet.open', label: 'propsheet.open', tip: 'propsheet.open.tip', icon: 'table-import', why, run: async () => (await import('../../tables/spreadsheets/sheets-ui')).openSheet(app) }),
    commands.add({ id: 'file.save-version', label: 'version.command', tip: 'version.tip', icon: 'files', why, run: async () => (await import('../schema-pick-ui')).saveInVersion(app) }),
    ribbon.add({ id: 'project.info', group: 'project', big: true }),
    ribbon.add({ id: 'project.new-from', group: 'project' }),
    ribbon.add({ id: 'file.save-version', group: 'file', after: 'file.saveas' }),
    ribbon.add({ id: 'project.materials', group: 'data' }),
    ribbon.add({ id: 'sheet.save', group: 'data' }),
    ribbon.add({ id: 'sheet.open', group: 'data' }),
  );
}
