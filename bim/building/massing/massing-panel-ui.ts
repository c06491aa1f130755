/// The massing options side by side: what each measures, and which one of its set counts.

import { dispose, type Dispose } from '../../../base/dispose';
import { icon, iconNames } from '../../../shell/icons/icon';
import { h } from '../../../shell/look/h';
import { onUnitsChange } from '../../../shell/units/preferences';
import { soon } from '../../../shell/workspace/soon';
import type { HalvynContext } from '../../core/state';
import type { DrawKit } from '../../plan/draw/kit';
import { fmtArea, fmtVolMm3 } from '../../core/units';
import type { Operation } from '../../write/operation';
import { ModelWriter } from '../../write/writer';
import { addTool } from '../../plan/tools/tool-command-ui';
import { bayTool } from './mass-bay-ui';
import { addMassOptions, DEFAULT_SET, developOption, readOptionSets, removeMassOption, setCurrentOption, specOf, type MassOption, type OptionSet } from './mass-options';
import { massSettings, massTool, placeMassTool } from './mass-tool-ui';
import { openProgram } from './program-ui';
import './massing.css';

const HIDE = 'halvyn.massopt.hide'; // in this browser
const [buildIcon, trashIcon] = iconNames('wall', 'trash');

/**
 * Only a stored '1' means hidden, so a browser with nothing stored shows all options.
 */
export const othersHidden = (): boolean => localStorage.getItem(HIDE) === '1';

/**
 * Wires the panel, its commands and both tools to one model view. Edits go through commit, while
 * the table and the 3D view are brought up to date from sets by the refresh hook.
 */
export function installMassing(app: HalvynContext, kit: () => DrawKit, sets: () => readonly OptionSet[]): Dispose {
  const { t, ST } = app;
  const settings = massSettings();
  // Gives the reason why a command can't run, for use as its why.
  const open = () => (app.cur() ? '' : t('app.why.nomodel'));
  const commit = (operation: Operation, label: string, verb: string) => kit().commit(operation, { label, verb: t(verb) });

  /// Takes the options that don't count out of the 3D view, or puts them back.
  let taken: number[] = [];
  const applyHide = () => {
    const { viewer } = ST;
    // Viewer keys are the model's key base plus the option's id, so bare ids would not match
    // anything reliably.
    const off = othersHidden() ? sets().flatMap(({ options }) => options.filter(({ current }) => !current).map(({ id }) => kit().kb + id)) : [];
    // Puts back only what was taken out here, so elements hidden in other ways stay hidden. With
    // 11 and 12 taken before and 12 and 13 due now, 11 comes back and 13 goes.
    const back = taken.filter((key) => !off.includes(key));
    taken = off;
    // The plus makes both calls run, where a logical or would skip hiding once something was put
    // back. The view is updated only if either changed something.
    if (viewer.vis.unhide(back) + viewer.vis.hide(off)) viewer.applyVisibility();
  };

  const fromFile = async () => {
    const [file] = await app.host.openFile([{ description: 'IFC', extensions: ['.ifc'] }]);
    // Read after the file dialog, as another model may have been opened or the last one closed in
    // the meantime.
    const entry = app.cur();
    if (!file || !entry) return;
    const { api } = entry.ifc;
    let found: OptionSet[] = [];
    try {
      const id = api.OpenModel(await file.bytes());
      try {
        // The writer gets no first argument here, as the file is only read: what is found is
        // copied into the open model further down.
        found = readOptionSets(new ModelWriter(null, api, id));
      } finally {
        // Closes the second model also when reading throws. It was opened in the same api as the
        // current model and would otherwise stay there.
        api.CloseModel(id);
      }
    } catch (error) {
      console.warn('[massing] The file could not be read.', error);
      return app.status(t('massopt.file.bad', { file: file.name }), true);
    }
    if (!found.length) return app.status(t('massopt.file.none', { file: file.name }), true);
    // Options from the default set go into one named after the file, so that they don't mix with
    // the model's own default set: tower.ifc gives the set “tower”. Named sets keep their names.
    const specs = found.flatMap(({ set, options }) => options.map((option) => specOf(option, set === DEFAULT_SET ? file.name.replace(/\.ifc$/i, '') : set)));
    // All options go in with a single commit, and the message of success appears only if that went
    // through.
    if (commit(addMassOptions(specs), file.name, 'model.verb.added')) app.status(t('massopt.file.done', { n: specs.length, file: file.name }), false, true);
  };

  const table = h('table', { class: 'table' });
  const empty = h('div', { class: 'empty' }, icon('cube'), h('p', null, t('mass.empty')));
  const element = h('div', { class: 'massing' }, table, empty);
  // The label serves twice, as the accessible name and as the tip, since the button shows an icon
  // alone.
  const action = (name: string, label: string, run: () => unknown) =>
    h('button', { type: 'button', class: 'icon-button small', 'aria-label': label, 'data-tip': label, onclick: run }, icon(name, 'small'));

  const develop = (option: MassOption) => {
    // Nothing below may run when the commit was refused: the mass stays selected and the view as
    // it is.
    if (!commit(developOption(option.guid), option.option, 'mass.verb.built')) return;
    app.select([]);
    // hide is a switch, so it may be called only while the others are shown. Without the test it
    // would bring them back.
    if (!othersHidden()) hide(); // the mass would cover what was built in it
    app.status(t('mass.built', { name: option.option }), false, true);
  };
  const row = (set: string, option: MassOption) => {
    const { units, kb } = kit();
    const { option: name, current, guid, floors, footprint_m2, gross_m2, volume_m3, envelope_m2 } = option;
    // Radios share a name per set, so choosing one clears the others of its set and leaves the
    // other sets alone.
    const choose = h('input', { type: 'radio', name: `mass-${set}`, checked: current, 'aria-label': t('mass.choose', { name }), onchange: () => commit(setCurrentOption(guid), name, 'mass.verb.chosen') });
    // The formatters take mm² and mm³, hence the factors 1e6 and 1e9. The order must match heads
    // in draw.
    const figures = [String(floors), ...[footprint_m2, gross_m2, envelope_m2].map((m2) => fmtArea(m2 * 1e6, units)), fmtVolMm3(volume_m3 * 1e9, units)];
    return h(
      'tr',
      { 'aria-selected': ST.viewer.selection.has(kb + option.id) },
      h('td', null, choose),
      h('td', null, h('button', { type: 'button', onclick: () => app.select([kb + option.id]) }, name)),
      figures.map((text) => h('td', { class: 'number' }, text)),
      h('td', null, action(buildIcon, t('mass.build', { name }), () => develop(option)), action(trashIcon, t('mass.delete', { name }), () => commit(removeMassOption(guid), name, 'model.verb.deleted'))),
    );
  };
  const draw = () => {
    const all = app.cur() ? sets() : [];
    const heads = ['mass.floors', 'mass.footprint', 'mass.grossarea', 'mass.envelope', 'mass.volume'];
    table.hidden = !all.length;
    empty.hidden = all.length > 0;
    // A set gets a heading unless it is the default one and stands alone. The heading spans 8
    // columns: the choice, the name, five figures and the buttons. A new figure means changing
    // heads, figures and this number together.
    table.replaceChildren(
      h('thead', null, h('tr', null, h('th', { 'data-tip': t('mass.counts.tip') }, t('mass.counts')), h('th', null, t('mass.option')), heads.map((key) => h('th', { class: 'number' }, t(key))), h('th'))),
      ...all.map(({ set, options }) => h('tbody', null, all.length > 1 || set !== DEFAULT_SET ? h('tr', { class: 'group' }, h('th', { colSpan: 8, scope: 'rowgroup' }, set)) : null, options.map((option) => row(set, option)))),
    );
  };
  const redraw = soon(draw);
  const place = placeMassTool(kit, settings);
  ST.modelUi!.extend(place.extension);
  // An extension without tools, there for its refresh: it hides newly added options that don't
  // count and puts back one that has been chosen, then redraws the table.
  ST.modelUi!.extend({ tools: [], refresh: () => (applyHide(), redraw()) });
  // The stored flag is switched first, since applyHide and the button's state both read it. The
  // plan's scene is built anew as well, because applyHide only sees to the 3D view. It uses hider,
  // declared further down, so it can't run before the installation gets there.
  const hide = () => {
    localStorage.setItem(HIDE, othersHidden() ? '' : '1');
    applyHide();
    kit().buildScene();
    hider.setAttribute('aria-pressed', String(othersHidden()));
  };
  const stop = dispose(
    addTool(app, kit, massTool(kit, settings), { tool: 'mass', id: 'mass.draw', label: 'mass.tool', icon: 'cube', group: 'building', more: true }),
    addTool(app, kit, bayTool(kit, () => sets().flatMap(({ options }) => options)), { tool: 'massbay', id: 'mass.bay', label: 'mass.bay', icon: 'cube-plus', group: 'building', more: true }),
    app.commands.add({ id: 'mass.options', label: 'mass.title', icon: 'buildings', why: open, run: () => void ST.workspace?.reveal('massing') }),
    app.commands.add({ id: 'mass.program', label: 'programmass.title', icon: 'list-numbers', why: open, run: () => openProgram(kit(), place.propose) }),
    app.commands.add({ id: 'mass.fromfile', label: 'massopt.file', icon: 'file-import', why: open, run: () => void fromFile() }),
    app.commands.add({ id: 'mass.hide', label: 'massopt.hide', icon: 'eye-off', why: open, run: hide, pressed: othersHidden }),
    ...['mass.options', 'mass.program'].map((id) => app.ribbon.add({ id, group: 'building', more: true })),
    app.on('selection', redraw),
    onUnitsChange(redraw),
  );
  // Takes label and icon from the commands, so they must have been added before this runs.
  // Executing by id keeps the buttons and the commands doing the same.
  const actions = ['mass.program', 'mass.fromfile', 'mass.hide'].map((id) => {
    const { label, icon: name = '' } = app.commands.get(id)!;
    return action(name, t(label), () => void app.commands.execute(id));
  });
  // Goes by position: mass.hide is third in the list above. Reordering the list would put the
  // pressed state on another button.
  const hider = actions[2];
  hider.setAttribute('aria-pressed', String(othersHidden()));
  app.palettes.add({ id: 'massing', label: 'mass.title', icon: 'buildings', side: 'bottom', with: 'problems', element, actions });
  return stop;
}
