/// A toy application in the shared workspace: a house of a few elements that can be selected, hidden
/// behind a tool, deleted and brought back. It exercises everything that an adapter can answer.

import { createCommands } from '../../../shell/commands/commands';
import type { Command } from '../../../shell/context';
import { installDialogs } from '../../../shell/dialogs/install';
import { say } from '../../../shell/dialogs/message';
import { menu } from '../../../shell/dialogs/menu';
import { icon } from '../../../shell/icons/icon';
import { h } from '../../../shell/look/h';
import { createProblems, publishProblems } from '../../../shell/problems/problems';
import { makeUndoReporter } from '../../../shell/undo/reporter';
import { createLender } from '../../../shell/workspace/lending';
import { startLesson } from '../../../shell/workspace/lessons';
import { createRibbon } from '../../../shell/workspace/ribbon-content';
import { createStage } from '../../../shell/workspace/stage';
import type { ViewRecord, WorkspaceAdapter } from '../../../shell/workspace/types';
import { createWhatCan } from '../../../shell/workspace/what-can';
import { mountWorkspaces, type Workspace } from '../../../shell/workspace/wj-workspace';
import { planDrawing, viewDrawing } from './drawings';
import './toy.css';

/**
 * kind does double duty: it is compared in the checks and counts, and it is also the name of the
 * icon in the tree and the properties. storey is the heading under which the tree puts the thing.
 */
interface Thing {
  id: string;
  name: string;
  kind: string;
  storey: string;
}

/**
 * The order matters. The tree lists storeys as they first appear here, so Roof comes above Ground
 * floor, and one of the checks refers to the second entry by its position. Names are split at " ·
 * " where only the short mark is wanted.
 */
const house: Thing[] = [
  { id: 'r1', name: 'Roof', kind: 'roof', storey: 'Roof' },
  { id: 'w1', name: 'W1 · 300 brick and block', kind: 'wall', storey: 'Ground floor' },
  { id: 'w2', name: 'W2 · 300 brick and block', kind: 'wall', storey: 'Ground floor' },
  { id: 'w3', name: 'W3 · 300 brick and block', kind: 'wall', storey: 'Ground floor' },
  { id: 'd1', name: 'D1 · Front door', kind: 'door', storey: 'Ground floor' },
  { id: 'n1', name: 'N1 · Kitchen window', kind: 'window', storey: 'Ground floor' },
];
/**
 * The key is what ST.view holds, and only "3d" is treated apart from the rest. The kind serves as
 * icon name too, except for 3d and rcp, which are mapped to other icons in drawPanels.
 */
const views: ViewRecord[] = [
  { key: 'plan:eg', name: 'Ground floor', kind: 'plan' },
  { key: 'plan:og', name: 'Upper floor', kind: 'plan' },
  { key: 'rcp:eg', name: 'Ground floor ceiling', kind: 'rcp' },
  { key: 'elevation:north', name: 'North', kind: 'elevation' },
  { key: 'section:a', name: 'Section A', kind: 'section' },
  { key: '3d', name: '3D', kind: '3d' },
];

/**
 * The whole state of the toy, shared by commands, adapter, lesson and checks. Lists of things are
 * replaced and not changed in place, because undo and redo keep the earlier lists themselves and
 * not copies of them.
 */
const ST = {
  open: true,
  things: house,
  selected: ['w3'] as string[],
  tool: 'select',
  view: 'plan:eg',
  undo: [] as { label: string; things: Thing[] }[],
  redo: [] as { label: string; things: Thing[] }[],
  snaps: new Set(['snap.object', 'snap.straight']),
  log: [] as string[], // what the tests look at
};

// ---- commands -------------------------------------------------------------------------------------

const commands = createCommands('toy');
const { settings } = installDialogs('toy', 'Toy', commands);
const problems = createProblems('toy');
publishProblems(problems);

/**
 * Functions like this one answer why a command cannot run: an empty text means that it can,
 * anything else is the reason to show.
 */
const needs = () => (ST.open ? '' : 'Open a model first.');
const picked = () => needs() || (ST.selected.length ? '' : 'Select something first.');
/**
 * Makes the action for a drawing tool. Running the tool that is already active puts it down: wall
 * once sets "wall", wall again goes back to "select".
 */
const draws = (tool: string) => () => {
  ST.tool = ST.tool === tool ? 'select' : tool;
};
/**
 * Registers a command with defaults, which whatever stands in more replaces. Without a run of its
 * own it merely shows a message. A command with sel gets no run at all, because it stands for a
 * control that exists elsewhere in the page.
 */
const add = (id: string, label: string, name: string, more: Partial<Command> = {}) =>
  commands.add({ id, label, icon: name, run: more.sel ? undefined : () => say(`${label} is only a name here.`), why: needs, ...more });

/**
 * Each change of the house that can be undone goes through here. The old list is put on the undo
 * stack before the new one takes its place, redo is emptied since its lists no longer follow from
 * the present one, and the reporter hears of the step last, when the stack is complete.
 */
const change = (label: string, things: Thing[]) => {
  ST.undo.push({ label, things: ST.things });
  ST.redo = [];
  ST.things = things;
  reporter.stepDone();
};
/**
 * The reporter holds no list of its own; it asks for depth and label whenever it needs them. What
 * it posts goes to the log as type, kind and step.
 */
const reporter = makeUndoReporter({
  depth: () => ST.undo.length,
  label: () => ST.undo.at(-1)?.label ?? '',
  post: (type, data) => ST.log.push(`${type} ${data.kind} ${data.step}`),
  // Calls step directly and not the command, so undone() is not reported a second time from here.
  undoOne: () => step(ST.undo, ST.redo),
});
/**
 * Moves one entry between the stacks and swaps the lists. After a Delete that turned A into B,
 * undo holds Delete with A; the step puts Delete with B on redo and makes A current. With the
 * arguments swapped the same code does redo. The stack it takes from must not be empty.
 */
const step = (from: typeof ST.undo, to: typeof ST.undo) => {
  const last = from.pop()!;
  to.push({ label: last.label, things: ST.things });
  ST.things = last.things;
};

add('file.open', 'Open', 'folder-open', { keys: 'Ctrl+O', why: () => '' });
// Emptying the undo stack is what makes the model count as saved, as dirty is nothing but a stack
// with entries. It also means that steps from before a save cannot be undone.
add('file.save', 'Save', 'device-floppy', { keys: 'Ctrl+S', run: () => void (ST.undo.length = 0) });
add('file.export', 'Export', 'file-export');
add('file.print', 'Print', 'printer', { keys: 'Ctrl+P' });
add('edit.undo', 'Undo', 'arrow-back-up', {
  keys: 'Ctrl+Z',
  // The reason also guards the step, which pops without looking whether there is an entry.
  why: () => (ST.undo.length ? '' : 'There is nothing to undo.'),
  // The stacks are read when the command runs and not when it is registered; change puts a new
  // array in ST.redo, so a reference kept from earlier would go stale.
  run: () => (step(ST.undo, ST.redo), reporter.undone()),
});
add('edit.redo', 'Redo', 'arrow-forward-up', {
  keys: ['Ctrl+Y', 'Ctrl+Shift+Z'],
  why: () => (ST.redo.length ? '' : 'There is nothing to redo.'),
  run: () => (step(ST.redo, ST.undo), reporter.redone()),
});
add('edit.delete', 'Delete', 'trash', {
  keys: 'Delete',
  why: picked,
  run: () => {
    // The list is filtered while the selection still names what has to go, and only then is the
    // selection cleared, so that no id of a deleted thing stays in it. Undo brings the things back
    // but not the selection.
    change('Delete', ST.things.filter(({ id }) => !ST.selected.includes(id)));
    ST.selected = [];
  },
});
add('clear', 'Clear the selection', 'deselect', { run: () => void (ST.selected = []) });
for (const [id, label, name] of [
  ['wall', 'Wall', 'wall'],
  ['door', 'Door', 'door'],
  ['window', 'Window', 'window'],
  ['opening', 'Opening', 'opening'],
  ['floor', 'Floor', 'floor'],
  ['roof', 'Roof', 'roof'],
  ['stair', 'Stair', 'stair'],
  ['beam', 'Beam', 'beam'],
  ['column', 'Column', 'column'],
  ['room', 'Room', 'room'],
]) {
  // The id of the command is also the name of the tool in ST.tool, which the adapter uses to look
  // up label and icon. Only the wall gets a key.
  add(id, label, name, { run: draws(id), tip: `Draw a ${label.toLowerCase()}.`, keys: id === 'wall' ? 'W' : undefined });
}
for (const [id, label, name] of [
  ['room.separator', 'Separator', 'separator-vertical'],
  ['room.tag', 'Tag', 'tag'],
  ['level', 'Level', 'level'],
  ['grid', 'Grid', 'grid'],
  ['plane', 'Work plane', 'artboard'],
]) {
  add(id, label, name);
}
for (const [id, label, name] of [
  ['modify.move', 'Move', 'arrows-move'],
  ['modify.copy', 'Copy', 'copy'],
  ['modify.rotate', 'Rotate', 'rotate-clockwise'],
  ['modify.mirror', 'Mirror', 'flip-vertical'],
  ['modify.array', 'Array', 'layout-grid'],
  ['modify.split', 'Split', 'cut'],
]) {
  // These need a selection; they have no run, so the default message stands in for the action.
  add(id, label, name, { why: picked });
}
// The reason is given unconditionally, so the toy has one command that stays unavailable whatever
// is open or selected.
add('underlay.trace', 'Trace', 'photo', { why: () => 'Lay a picture under the plan first.' });
add('app.settings', 'Settings', 'settings', { why: () => '', run: () => settings.open() });
// lesson and stage are declared further down. That works because they are read when the command
// runs, after the whole module has been evaluated.
add('app.help', 'First steps', 'help', { keys: 'F1', why: () => '', run: () => void startLesson(lesson, stage.element) });
for (const [id, label, name] of [
  ['snap.object', 'Snap', 'magnet'],
  ['snap.straight', 'Straight', 'angle'],
  ['snap.grid', 'Grid', 'grid-dots'],
]) {
  // delete answers whether the id was there. If it was, the snap is now off and nothing more
  // happens; if not, add switches it on. So the first press on Grid, which starts outside the set,
  // turns it on.
  const press = () => void (ST.snaps.delete(id) || ST.snaps.add(id));
  add(id, label, name, { run: press, pressed: () => ST.snaps.has(id), why: () => '' });
}
// a command that is a control of the application
const fit = h('button', { type: 'button', class: 'icon-button', 'aria-label': 'Fit', 'data-fit': '', onclick: () => ST.log.push('fit') }, icon('maximize', 'small'));
// The command is tied to the Fit button by its attribute and has no run. The log entry "fit"
// therefore shows that the button itself was pressed.
add('view.fit', 'Fit', 'maximize', { sel: '[data-fit]', keys: 'Shift+F' });

// ---- what stands beside the drawing ---------------------------------------------------------------

const tree = h('div', { class: 'tree', role: 'tree', 'aria-label': 'Model' });
const browser = h('div', { class: 'tree', role: 'tree', 'aria-label': 'Views' });
const properties = h('div', { class: 'properties' });
const library = h('div', { class: 'empty' }, icon('books'), h('p', null, 'Things to place stand here. Open a library to begin.'), h('button', { class: 'button small', type: 'button' }, 'Open a library'));

/**
 * One line of a tree, with depth passed to the stylesheet as a variable. expanded has three
 * states: left out means a line that cannot be folded and shows no chevron, while true and false
 * are both written to aria-expanded. Only a selected or current line can be reached with Tab.
 */
const row = (label: string, depth: number, name: string, more: { count?: number; expanded?: boolean; selected?: boolean; current?: boolean; press?: () => void }) =>
  h(
    'div',
    {
      class: 'item',
      role: 'treeitem',
      tabIndex: more.selected || more.current ? 0 : -1,
      style: `--depth: ${depth}`,
      'aria-expanded': more.expanded,
      'aria-selected': String(!!more.selected),
      'aria-current': more.current ? 'true' : null,
      onclick: more.press,
    },
    h('i', { class: 'fold' }, more.expanded !== undefined && icon('chevron-right')),
    icon(name),
    h('span', null, label),
    more.count && h('em', null, String(more.count)),
  );

const whatCan = createWhatCan(
  () => ['wall', 'door', 'window', 'roof'].map((kind) => ({ kind: commands.get(kind)?.label ?? kind, ifc: `Ifc${kind}`, count: ST.things.filter((thing) => thing.kind === kind && ST.selected.includes(thing.id)).length })),
  (rows) => [
    { label: 'Delete', icon: 'trash', run: () => run('edit.delete', 'links') },
    { label: 'Join', icon: 'link', why: rows[0].count > 1 ? '' : 'Select two of them first.', run: () => say('Joined.', 'done') },
  ],
);
/**
 * Each step names in done the probe that tells whether it is finished. The probes look at the
 * present state and not at events, so it makes no difference whether the roof was deleted by key,
 * by command or from the list of actions.
 */
const lesson = {
  id: 'toy',
  title: 'Your first change',
  intro: 'A minute is enough.',
  level: 'beginner',
  badge: { title: 'House mover' },
  steps: [
    { id: 'pick', text: 'Select the roof.', hints: ['It stands in the tree at the left.'], done: 'picked' },
    { id: 'delete', text: 'Take it away.', hints: ['Press Delete.'], done: 'deleted' },
    { id: 'save', text: 'Save the house.', hints: ['Ctrl+S'], done: 'saved' },
  ],
  probes: {
    picked: () => ST.selected.includes('r1'),
    deleted: () => !ST.things.some(({ id }) => id === 'r1'),
    // workspace is assigned later in the module, so this may be asked only after the page has been
    // mounted.
    saved: () => workspace.saved,
  },
};

/**
 * Rebuilds the tree, the views and the properties from ST, so nothing in them has to be kept up to
 * date by hand. It touches workspace only inside click handlers, which lets it run while the
 * workspace is still being mounted.
 */
function drawPanels(): void {
  whatCan.refresh();
  // The Set keeps the first appearance of each storey. A storey whose last thing is deleted
  // disappears from the tree, as there is no separate list of storeys.
  const storeys = [...new Set(ST.things.map(({ storey }) => storey))];
  tree.replaceChildren(
    row('Lindenhof 4', 0, 'building', { expanded: true }),
    ...storeys.flatMap((storey) => [
      row(storey, 1, 'stack-2', { expanded: true, count: ST.things.filter((thing) => thing.storey === storey).length }),
      ...ST.things
        .filter((thing) => thing.storey === storey)
        .map((thing) => row(thing.name, 2, thing.kind, { selected: ST.selected.includes(thing.id), press: () => select([thing.id]) })),
    ]),
  );
  // A click asks the workspace to open the view and does not set ST.view itself; the adapter's
  // showView does that when the view is shown.
  browser.replaceChildren(...views.map((view) => row(view.name, 0, view.kind === '3d' ? 'cube' : view.kind === 'rcp' ? 'ceiling-plan' : view.kind, { current: view.key === ST.view, press: () => workspace.context.open(view.key) })));
  // With several selected only the first is shown. An empty selection, or an id that is no longer
  // in the house, finds nothing and leads to the hint below.
  const thing = ST.things.find(({ id }) => id === ST.selected[0]);
  const section = (name: string, rows: [string, string, string?][]) =>
    h(
      'details',
      { class: 'section', open: true },
      h('summary', null, name),
      rows.map(([label, value, unit]) => {
        // The id joins the label to its input: "Fire rating" becomes "p-Firerating". Labels must
        // therefore differ across all sections that are shown together.
        const id = `p-${label.replaceAll(' ', '')}`;
        return h('div', { class: 'property' }, h('label', { for: id }, label), h('span', { class: 'unit-input' }, h('input', { id, value }), unit && h('i', null, unit)));
      }),
    );
  properties.replaceChildren(
    ...(thing
      ? [
          h('div', { class: 'what' }, icon(thing.kind), h('div', null, h('b', null, thing.name.split(' · ')[0]), h('span', null, `${thing.storey} · 300 brick and block`))),
          section('Size', [['Length', '6 600', 'mm'], ['Height', '2 800', 'mm'], ['Thickness', '300', 'mm'], ['Base offset', '0', 'mm']]),
          section('Pset_WallCommon', [['Fire rating', 'REI 60'], ['External', 'Yes'], ['Load bearing', 'Yes'], ['U-value', '0.21', 'W/m²K']]),
        ]
      : [h('div', { class: 'empty' }, icon('pointer'), h('p', null, 'Select an element to see and change its properties.'))]),
  );
}

/**
 * Brings the whole page in line with ST. It reads workspace directly, so it must not run before
 * mountWorkspaces has returned.
 */
function sync(): void {
  drawPanels();
  // In the ribbon layout the wall fields appear only while the wall tool is active. In the other
  // layouts they stay visible.
  wallType.hidden = wallFields.hidden = workspace.layout === 'ribbon' && ST.tool !== 'wall';
  workspace.refresh();
}

/**
 * Replaces the selection; it does not add to it. The redraw is part of it, so callers need no sync
 * of their own.
 */
function select(ids: string[]): void {
  ST.selected = ids;
  sync();
}

// ---- the wall tool's fields, which the workspace borrows ------------------------------------------

const field = (label: string, control: HTMLElement) => h('label', { class: 'ws-field' }, h('span', null, label), control);
const choice = (...names: string[]) => h('select', { class: 'select' }, names.map((name) => h('option', null, name)));
const wallType = field('Type', choice('300 brick and block', '175 block', '115 stud'));
/**
 * There is one element for these fields, and it is moved between the toolbar of the toy and the
 * ribbon. What was typed into it survives the move.
 */
const wallFields = h(
  'div',
  { class: 'line' },
  field('Line', choice('Outer face', 'Centre', 'Inner face')),
  field('Height', choice('Upper floor', 'Fixed')),
  field('Offset', h('span', { class: 'unit-input short' }, h('input', { value: '0' }), h('i', null, 'mm'))),
);
const doorFields = h('div', { class: 'line', 'data-mopts': 'door' }, field('Width', h('span', { class: 'unit-input short' }, h('input', { value: '885' }), h('i', null, 'mm'))));
/**
 * The place where the lent fields stand at first, and to which they belong while no ribbon has
 * borrowed them.
 */
const homes = h('div', { class: 'own-tools', role: 'toolbar', 'aria-label': 'Tools' }, fit, wallType, wallFields, doorFields);
const lender = createLender();

// ---- the adapter ----------------------------------------------------------------------------------

const adapter: WorkspaceAdapter = {
  // Put together from ST on each call, so the workspace sees the present state and must ask again
  // after a change. In the split layout two views count as open, the current one and 3D; otherwise
  // only the current one does.
  state: () => ({
    document: ST.open ? ST.things : undefined,
    name: ST.open ? 'Lindenhof 4.ifc' : 'No model',
    dirty: ST.undo.length > 0,
    busy: false,
    selection: ST.selected,
    tool: ST.tool,
    views: ST.open ? (stage.layout === 'split' ? [ST.view, '3d'] : [ST.view]) : [],
  }),
  toolbox: () => [
    { id: 'file', label: 'File', tools: ['file.open', 'file.save'], more: ['file.export', 'file.print'] },
    { id: 'build', label: 'Build', tools: ['wall', 'door', 'window', 'floor', 'roof', 'room'], more: ['opening', 'stair', 'beam', 'column'] },
    { id: 'modify', label: 'Modify', tools: ['modify.move', 'modify.copy', 'modify.rotate', 'modify.mirror'], more: ['modify.array', 'modify.split'] },
  ],
  // Expects an id that is registered, since the command is used without a check. A command without
  // an icon gets a point.
  tool(id) {
    const command = commands.get(id)!;
    return { label: command.label, icon: command.icon ?? 'point', tip: command.tip, built: true, pressed: command.pressed?.() };
  },
  can: (id) => commands.describe(id),
  // The wall is tested first because it has its own text and classes. Every other drawing tool
  // takes its title from its command; "select" is not a command and falls through to the last
  // line.
  options(state) {
    if (state.tool === 'wall') return { title: 'Wall', icon: 'wall', text: 'Click the next corner, or type a length. [Esc] ends the wall.', cls: 'ws-wall-options ws-placing' };
    if (state.tool !== 'select') return { title: commands.get(state.tool ?? '')?.label ?? '', icon: state.tool, text: 'Click where it goes.' };
    return { title: 'Modify', icon: 'pointer', text: state.document ? 'Select elements, or choose a tool.' : 'Open a model to begin.' };
  },
  // Only the door hands its fields over this way; those of the wall are lent in entered.
  toolOptions: () => (ST.tool === 'door' ? doorFields : null),
  // Puts down the active tool and answers true. With "select" there was nothing to put down and
  // the answer is false. The call is logged in both cases.
  escape() {
    ST.log.push('escape');
    if (ST.tool === 'select') return false;
    ST.tool = 'select';
    return true;
  },
  // Logs which parts the layout has, then moves the wall fields. With a ribbon they go into its
  // places; without one they all return, so switching to and fro leaves them where they began.
  entered(context) {
    ST.log.push(`entered ${['palettes', 'ribbon', 'toolbox'].filter((part) => context.has(part as 'ribbon')).join(' ') || 'nothing'}`);
    if (context.has('ribbon')) {
      lender.lend(wallType, context.places.defaults);
      lender.lend(wallFields, context.places.options);
    } else lender.giveAllBack();
  },
  // "3d" fills the stage with the 3D view, and any other key shows the plan and 3D side by side.
  // Only the panels are redrawn, not the whole page, because sync would need a workspace that may
  // not be mounted yet.
  showView(key) {
    ST.view = key;
    stage.show(key === '3d' ? '3d' : 'split');
    drawPanels();
  },
  // push returns the new length, which is at least 1, so the answer is true exactly when the wall
  // tool is active. With another tool nothing is logged and the answer is false.
  workspaceTyped: (character) => ST.tool === 'wall' && ST.log.push(`typed ${character}`) > 0,
};

// ---- the page -------------------------------------------------------------------------------------

const stage = createStage();
// The drawings are fixed pictures; deleting a thing changes the tree and the checks but not what
// is seen here.
stage.plan.append(planDrawing());
stage.view3d.append(viewDrawing());

const left = h('aside', { class: 'own-left' }, tree, browser);
const right = h('aside', { class: 'own-right' }, properties, library, whatCan.element);
/**
 * The toy's own layout, handed to mountWorkspaces below as own. The palettes use the same elements
 * for tree, views and properties, so each of them can stand in only one of the two at a time.
 */
const own = h('div', { class: 'own' }, homes, h('div', { class: 'own-body' }, left, stage.element, right));

const heading = (name: string, label: string, press: (event: Event) => void) =>
  h('button', { type: 'button', class: 'icon-button small', 'aria-label': label, 'data-tip': label, onclick: press }, icon(name, 'small'));

/**
 * The group "modify" stands in Build and again in each of the tabs made by the map at the end. The
 * tool added afterwards names only the group and its neighbour, so "modify.array" has to stay in
 * these lists for it to follow.
 */
const ribbon = createRibbon([
  { id: 'file', label: 'File', groups: [{ id: 'file', label: 'File', tools: ['file.open*', 'file.save*', 'file.export', 'file.print'] }] },
  {
    id: 'build',
    label: 'Build',
    first: true,
    groups: [
      { id: 'walls', label: 'Walls', tools: ['wall*', 'door', 'window', 'opening'] },
      { id: 'building', label: 'Building', tools: ['floor*', 'roof*', 'stair', 'beam', 'column'] },
      { id: 'rooms', label: 'Rooms', tools: ['room*', 'room.separator', 'room.tag'] },
      { id: 'levels', label: 'Levels', tools: ['level', 'grid', 'plane'] },
      { id: 'modify', label: 'Modify', tools: ['modify.move', 'modify.copy', 'modify.rotate', 'modify.mirror', 'modify.array'], more: ['edit.delete', 'view.fit'] },
      { id: 'underlay', label: 'Underlay', tools: ['underlay.trace*'] },
    ],
  },
  { id: 'extras', label: 'Extras', groups: [{ id: 'extras', label: 'Extras', tools: [] }] }, // empty until a feature comes
  ...['Modify', 'Annotate', 'Views', 'Model', 'Check', 'Add-ons'].map((label) => ({
    id: label.toLowerCase(),
    label,
    groups: [{ id: 'modify', label: 'Modify', tools: ['modify.move', 'modify.copy', 'modify.rotate', 'modify.mirror', 'modify.array'] }],
  })),
]);
// a feature adds its tool to a group that others laid out
ribbon.add({ id: 'modify.split', group: 'modify', after: 'modify.array' });

const root = document.getElementById('toy')!;
/**
 * The commands change ST without redrawing; the sync after the await is what makes the result
 * visible. If a command fails, the error goes to the caller and the page is not redrawn.
 */
const run = async (id: string, block: string) => {
  await commands.execute(id, { block });
  sync();
};
// The stage gets its layout before mounting, because the adapter's state reads it to tell which
// views are open.
stage.show('split');
/**
 * The views are given as a function, so that a closed model has none. The order inside this module
 * matters too: adapter, stage, ribbon and run must all exist by now.
 */
const workspace: Workspace = mountWorkspaces(adapter, () => (ST.open ? views : []), run, {
  root,
  app: 'toy',
  icon: 'building',
  stage,
  ribbon,
  palettes: [
    { id: 'model', label: 'Model', icon: 'stack-2', side: 'left', element: tree, actions: [heading('search', 'Find in the model', () => say('Nothing to find.')), heading('dots', 'More', (event) => menu(event.currentTarget as Element, 'Model', [{ label: 'Show everything', icon: 'eye' }, { label: 'Hide what is selected', icon: 'eye-off', why: 'Select something first.' }]))] },
    { id: 'views', label: 'Views', icon: 'plan', side: 'left', element: browser },
    { id: 'panel', label: 'Properties', icon: 'list-details', side: 'right', element: properties },
    { id: 'library', label: 'Library', icon: 'books', side: 'right', element: library, with: 'panel' },
    { id: 'whatcan', label: 'What now', icon: 'bulb', side: 'right', element: whatCan.element, with: 'panel' },
  ],
  commands,
  problems,
  // Selects what the problem is about, so showing a problem marks its elements in the tree. The
  // ids are turned into strings to match those of the things.
  showProblem: (about) => select(about.map(({ id }) => String(id))),
  quick: ['edit.undo', 'edit.redo', 'file.save'],
  corner: ['app.settings', 'app.help'],
  toggles: ['snap.object', 'snap.straight', 'snap.grid'],
  own,
});

const { places } = workspace.context;
// The second scale is chosen at the start, and Fine for the detail below. Nothing in the toy reads
// them back.
places.scale.append(...['1 : 50', '1 : 100', '1 : 200'].map((name) => h('option', { selected: name === '1 : 100' }, name)));
places.detail.append(...['Coarse', 'Medium', 'Fine'].map((name) => h('option', { selected: name === 'Fine' }, name)));
places.status.append(h('output', { 'aria-label': 'Pointer' }, 'x 9 000   y 3 350'), ' mm');

// ---- problems -------------------------------------------------------------------------------------

const about = (thing: Thing) => ({ kind: 'element', id: thing.id, label: thing.name.split(' · ')[0] });
/**
 * The checks are a source of problems that looks at ST.things each time it runs. recheck starts it
 * again; nothing here does that by itself after a delete or an undo.
 */
const checks = problems.source({
  id: 'toy.checks',
  kind: 'check',
  label: 'House checks',
  // flatMap lets each thing give one problem or none: an object is kept, an empty list vanishes.
  // With the house as it starts, this makes three: an error for the door, a warning for w2 and a
  // note for the roof.
  run: () =>
    ST.things.flatMap((thing) => {
      if (thing.kind === 'door') return { code: 'door.narrow', severity: 'error' as const, text: 'The door is narrower than the way to it needs: 885 mm instead of 900 mm.', about: [about(thing)], fixes: [{ id: 'widen', action: 'run' as const, text: 'Widen' }] };
      if (thing.id === 'w2') return { code: 'wall.loose', severity: 'warning' as const, text: 'The wall does not meet the wall beside it.', about: [about(thing), about(ST.things[1])] };
      return thing.kind === 'roof' ? { code: 'roof.layers', severity: 'note' as const, text: 'The roof has no layers yet.', about: [about(thing)] } : [];
    }),
  // Takes the thing named first by the problem out of the house as an undoable step, so the check
  // finds nothing to say about it next time. The page is redrawn before the checks run again, and
  // their promise is returned so that the caller can wait for the new list.
  fix(problem) {
    change('Widen the door', ST.things.filter(({ id }) => id !== problem.about?.[0].id));
    sync();
    return checks.recheck();
  },
});
void checks.recheck();
// The first drawing of the panels. It has to come after mounting, as sync asks the workspace for
// its layout.
sync();

declare global {
  var toy: { ST: typeof ST; workspace: Workspace; commands: typeof commands; problems: typeof problems; ribbon: typeof ribbon; sync: typeof sync; remove: (() => void)[] };
}
// Tests reach the toy through this object. ST is the live state and not a copy, so after changing
// it directly a test has to call sync to see the page follow.
globalThis.toy = { ST, workspace, commands, problems, ribbon, sync, remove: [] };
