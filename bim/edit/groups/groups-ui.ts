/// Groups of elements for the person: making them from the selection, placing them again, and a section in the
/// properties that names them.

import { dispose, type Dispose } from '../../../base/dispose';
import { h } from '../../../shell/look/h';
import { iconNames } from '../../../shell/icons/icon';
import type { HalvynContext, Picked, SectionContent } from '../../core/state';
import type { DrawKit } from '../../plan/draw/kit';
import { ModelWriter } from '../../write/writer';
import { looksOf } from '../modify/looks-ui';
import type { Placing } from '../modify/placing-tool-ui';
import { outermost } from '../transform/transform-ops';
import { addToGroupOp, groupOp, placeInstanceOp, removeGroupsOp, renameGroupOp, ungroupOp } from './group-ops';
import { readGroups, type ElementGroup } from './groups';

/**
 * The names come out in the order in which they go in, so both lists must be changed together.
 */
const [makeIcon, placeIcon, addIcon, selectIcon, apartIcon, deleteIcon] = iconNames('box-multiple', 'square-plus', 'plus', 'select-all', 'package-off', 'trash');

/**
 * Adds the commands, their ribbon buttons and the section, and returns one disposer for them. The
 * kit is asked anew in each handler, so none holds on to an old selection or writer.
 */
export function installGroups(app: HalvynContext, kit: () => DrawKit, place: (placing: Placing) => void): Dispose {
  const { t, commands, ribbon } = app;
  // This and the checks below return the reason why a command can't run, or an empty text if it
  // can. Each one asks the one before it first, so the person reads the most basic reason: no
  // model, then no selection, then no group, then several groups.
  const open = () => (app.cur() ? '' : t('app.why.nomodel'));
  const picked = () => open() || (kit().selectedKeys().length ? '' : t('app.why.noselection'));
  /// The groups that the selection touches, and what of it is in none.
  const here = (): { groups: ElementGroup[]; loose: number[] } => {
    const { selectedKeys, kb, writer } = kit();
    const w = writer();
    // Keys are ids raised by the model's `kb`; the file knows only the ids, so it is taken off
    // here and added again wherever something is selected.
    const ids = outermost(w, selectedKeys().map((key) => key - kb));
    const groups = readGroups(w).filter(({ members }) => members.some((id) => ids.includes(id)));
    // Looking only at the groups that the selection touches is enough, since a group that holds a
    // selected id is one of them.
    const taken = new Set(groups.flatMap(({ members }) => members));
    return { groups, loose: ids.filter((id) => !taken.has(id)) };
  };
  const grouped = () => picked() || (here().groups.length ? '' : t('group.why.none'));
  const one = () => grouped() || (here().groups.length === 1 ? '' : t('group.why.several'));
  const guidsOf = (ids: readonly number[]) => {
    const w = kit().writer();
    return ids.flatMap((id) => w.guidOf(id) ?? []);
  };
  // A commit without a result returns false and leaves selection and status alone. Otherwise the
  // ids of the result are set to be selected, as a function that turns them into keys when it is
  // called.
  const done = (result: { ids?: number[] } | null, text?: string) => {
    const { S, kb } = kit();
    if (!result) return false;
    S.reselect = () => (result.ids ?? []).map((id) => kb + id);
    if (text) app.status(text, false, true);
    return true;
  };

  const make = () => {
    // Read before the commit: afterwards the elements are in the new group, and the count in the
    // message would be 0.
    const { loose } = here();
    done(kit().commit(groupOp({ members: guidsOf(loose) }), { label: t('group.make'), verb: '' }), t('group.made', { n: loose.length }));
  };
  const placeAgain = () => {
    // Taking the first is enough, as `one` lets the command run only with exactly one group.
    const { guid, name, members, origin } = here().groups[0];
    const w = kit().writer();
    // This storey serves for the looks while placing. Where the instance really goes is decided by
    // the level that is current at the click.
    const storey = members.map((id) => w.storeyOfId(id)).find((id) => id !== null);
    if (!storey) return;
    place({
      label: name,
      icon: placeIcon,
      hint: t('group.place.hint'),
      ...looksOf(app, kit(), members, storey),
      from: origin,
      turns: false,
      // The operation wants a shift, not a place: with the origin at (1000, 500), a click at
      // (11000, 500) gives dx 10000 and dy 0. Without a level, the storey is left out and the
      // operation takes that of the members.
      put: ([x, y]) => done(kit().commit(placeInstanceOp({ group: guid, dx: x - origin[0], dy: y - origin[1], storey: kit().level?.guid }), { label: name, verb: t('model.verb.placed') })),
    });
  };
  // Returns a handler, so the groups are read when the command runs and not when it is installed.
  const change = (work: (groups: ElementGroup[]) => Parameters<DrawKit['commit']>[0], verb: string) => () => {
    const { groups } = here();
    done(kit().commit(work(groups), { label: groups.map(({ name }) => name).join(', '), verb: t(verb) }));
  };
  const all = (groups: readonly ElementGroup[]) => groups.map(({ guid }) => guid);

  const section = ({ entry, ids }: Picked): SectionContent | null => {
    // The section edits through the kit, which works on the current model, so elements of another
    // model get none.
    if (entry !== app.cur()) return null;
    const groups = readGroups(new ModelWriter(entry.editor.W, entry.ifc.api, entry.ifc.mid));
    const own = groups.filter(({ members }) => ids.some((id) => members.includes(id)));
    // With elements of two groups there would be no single name to show or to edit.
    if (own.length !== 1) return null;
    const [{ guid, name, definition, members }] = own;
    // Counts the group itself as well: one that was placed again twice shows 3.
    const instances = groups.filter((each) => each.definition === definition).length;
    const button = (id: string) => h('button', { type: 'button', class: 'button small', onclick: () => void commands.execute(id) }, t(id));
    return {
      id: 'group',
      title: t('group'),
      element: h('div', { class: 'group-buttons' }, button('group.select'), button('group.place')),
      rows: [
        { label: t('prop.name'), value: name, edit: (text) => kit().commit(renameGroupOp(guid, text), { label: text.trim() || name, verb: t('model.verb.changed'), select: kit().selectedKeys() }) },
        { label: t('group.elements'), value: String(members.length) },
        { label: t('group.instances'), value: String(instances), tip: t('group.instances.tip') },
      ],
    };
  };

  // One id serves as command, as text key of the label and as ribbon item. Gives both disposers,
  // for the caller to spread.
  const add = (id: string, icon: string, run: () => unknown, why: () => string, more = false) => [
    commands.add({ id, label: id, icon, run: () => void run(), why }),
    ribbon.add({ id, group: 'groups', more }),
  ];
  return dispose(
    app.properties.section({ id: 'group', order: 45, content: section }),
    ...add('group.make', makeIcon, make, () => picked() || (here().loose.length ? '' : t('spaces.err.group.taken'))),
    ...add('group.place', placeIcon, placeAgain, one),
    ...add('group.select', selectIcon, () => app.select(here().groups.flatMap(({ members }) => members.map((id) => kit().kb + id))), grouped),
    ...add('group.add', addIcon, () => {
      // `one` has made sure of exactly one group, and the check after it of at least one loose
      // element.
      const { groups: [group], loose } = here();
      done(kit().commit(addToGroupOp(group.guid, guidsOf(loose)), { label: group.name, verb: t('model.verb.changed') }));
    }, () => one() || (here().loose.length ? '' : t('group.why.add')), true),
    ...add('group.apart', apartIcon, change((groups) => ungroupOp(all(groups)), 'group.verb.apart'), grouped, true),
    ...add('group.delete', deleteIcon, change((groups) => removeGroupsOp(all(groups)), 'model.verb.deleted'), grouped, true),
  );
}
