/// The profile of a selected element in the properties panel, where its size can be changed, and the report of
/// what the model's bodies are made of.

import { dispose, type Dispose } from '../../../base/dispose';
import { refuse } from '../../../base/refusal';
import { busy } from '../../../shell/busy/busy';
import { openDialog } from '../../../shell/dialogs/dialog';
import { h } from '../../../shell/look/h';
import { formatLocale } from '../../../shell/texts/i18n';
import { lengths } from '../../core/lengths';
import { writerOf } from '../../core/writer-of';
import { lengthUnitOf } from '../../model/length-unit';
import type { HalvynContext, Picked, PropertyRow, SectionContent } from '../../core/state';
import { nextTurn } from '../../ifc/api';
import type { IfcFile } from '../../ifc/model';
import { lineIndex } from '../../write/line-index';
import { op } from '../../write/operation';
import { orvaneIds } from '../../model/imported/own-elements';
import { bodyItems, reportInSlices, type SolidTree, solidTree, VERDICTS } from '../../model/solids/body';
import { profileInfo, profileOf, type ProfileSize, setProfileSize } from '../../model/solids/profile';
import './solids.css';

/// The one extrusion or sweep that an element is made of, cut or not.
function sweptSolid(file: IfcFile, id: number): number | undefined {
  // The items of all bodies are taken together, so an element made of two solids has no single one
  // to resize and gives undefined.
  const items = bodyItems(file, id).flatMap((entry) => entry.items);
  let tree: SolidTree | null | undefined = items.length === 1 ? solidTree(file, items[0]) : null;
  // Goes inwards to the solid that was cut: of a boolean the first operand, of a mapped shape its
  // only item. An extrusion cut twice is reached through two booleans; a mapping of several items
  // ends the search.
  while (tree?.kind === 'boolean' || tree?.kind === 'mapped') tree = tree.kind === 'boolean' ? tree.a : tree.items.length === 1 ? tree.items[0] : null;
  return tree && ['extrusion', 'revolve', 'sweep'].includes(tree.kind) ? tree.id : undefined;
}

const MOST_USERS = 1000; // lines looked at for others with the same profile

/// The other elements whose shapes rest on a line.
function sharing(file: IfcFile, line: number, element: number): number {
  // Walks from the line to its users, their users and so on, until elements are reached.
  const index = lineIndex(file);
  const open = [line];
  const seen = new Set(open);
  const found = new Set<number>();
  // The list grows while it is walked, which makes it the queue of lines still to look at.
  for (const id of open) {
    // The walk does not go beyond an element; otherwise relations that name it would be followed
    // too.
    if (file.schema.isA(file.type(id) ?? '', 'IFCPRODUCT')) found.add(id);
    else {
      for (const user of index.users(id)) {
        // A line reached by two ways is queued once. At the limit no more are added, but those in
        // the queue are still looked at, so the count can then be too low.
        if (seen.has(user) || seen.size >= MOST_USERS) continue;
        seen.add(user);
        open.push(user);
      }
    }
  }
  // The walk also finds the selected element, which is not one of the others.
  found.delete(element);
  return found.size;
}

function profileSection(app: HalvynContext, { entry, ids, cls }: Picked): SectionContent | null {
  // a wall's body follows its centre line, which a change of the profile alone would leave behind
  if (ids.length !== 1 || cls.startsWith('IfcWall')) return null;
  const { t } = app;
  const { api, mid } = entry.ifc;
  // the drawing tools make these bodies anew from sizes of their own, also those of a pipe's or a stair's parts
  const own = orvaneIds(api, mid);
  const w = writerOf(entry);
  // The element that this one is a part of, taken from the first such relation, or undefined if it
  // stands alone.
  const whole = w.read.r(w.relationsOf(ids[0], 'IFCRELAGGREGATES', 'RelatedObjects')[0], 'RelatingObject');
  if (own.has(ids[0]) || (whole !== undefined && own.has(whole))) return null;
  const file = api.file(mid);
  const solid = sweptSolid(file, ids[0]);
  const profile = solid === undefined ? undefined : profileOf(file, solid);
  const info = profile === undefined ? null : profileInfo(file, profile);
  // Only rectangles and circles have rows here; other profiles give no section.
  if (solid === undefined || !info || (info.shape !== 'rectangle' && info.shape !== 'circle')) return null;
  // Millimetres in one unit of the file. In a file in metres, a width of 0.3 is shown from 300,
  // and a typed length is divided by 1000 on its way back.
  const { mm } = lengthUnitOf(api, mid);
  // Takes how one number becomes a full size, and gives the row's edit function.
  const resize = (size: (value: number) => ProfileSize) => (text: string) => {
    const value = lengths.parse(text) / mm;
    return app.edit((editor) => {
      const change = op((w) => {
        // done again, the element may have other lines
        const solidNow = sweptSolid(w.file, editor.now(ids[0]));
        const profileNow = solidNow === undefined ? undefined : profileOf(w.file, solidNow);
        // Written so that text which is not a number is refused too, as NaN is not above 0. This
        // comes before any line is touched.
        if (!(value > 0) || solidNow === undefined || profileNow === undefined) return refuse('solid.bad');
        // Must come before the new size is set, while the line still holds the old one.
        w.remember(profileNow);
        setProfileSize(w.file, solidNow, size(value));
      });
      return editor.modelChange(change, { label: t('solid.resize') });
    });
  };
  // A linked model shows its sizes without a way to edit them.
  const row = (label: string, value: number, size: (value: number) => ProfileSize): PropertyRow => ({
    label: t(label),
    value: lengths.num(value * mm),
    unit: lengths.mark(),
    edit: entry.link ? undefined : resize(size),
  });
  // A rectangle is set with both sides at once, so each row passes the other side on unchanged.
  const rows =
    info.shape === 'circle'
      ? [row('solid.radius', info.radius, (radius) => ({ radius }))]
      : [row('solid.width', info.xDim, (xDim) => ({ xDim, yDim: info.yDim })), row('solid.depth', info.yDim, (yDim) => ({ xDim: info.xDim, yDim }))];
  // Counted from the profile's own line, because a new size reaches every shape that rests on it.
  const others = sharing(file, info.id, ids[0]);
  return { id: 'profile', title: t('solid.profile'), rows, element: others ? h('p', { class: 'muted profile-note' }, t('solid.shared', { n: others })) : undefined };
}

async function openReport(app: HalvynContext): Promise<void> {
  const { t } = app;
  const entry = app.cur();
  if (!entry) return;
  // Counted in slices with turns between them, so that a large model does not hold up the page.
  const found = await busy({ title: t('solid.counting') }, () => reportInSlices(entry.ifc.api.file(entry.ifc.mid), nextTurn));
  // Selects the elements of one kind and closes the report. It uses the dialog declared further
  // down, which is set by the time a row can be clicked.
  const pick = (kind: string) => {
    app.select(found.items.flatMap((item) => (item.kind === kind ? [entry.model.keyBase + item.id] : [])));
    dialog.close();
  };
  // Kinds without elements are left out. Each bar is measured against all the products counted, so
  // 5 of 20 fills a quarter.
  const rows = VERDICTS.filter((kind) => found[kind]).map((kind) =>
    h(
      'button',
      { type: 'button', class: 'item', onclick: () => pick(kind) },
      h('span', null, t(`solid.${kind}`)),
      h('progress', { class: 'progress', max: found.products, value: found[kind], 'aria-hidden': 'true' }),
      h('em', null, String(found[kind])),
    ),
  );
  // A missing share is written as 0; the text with it is used only if products were found.
  const share = new Intl.NumberFormat(formatLocale()).format(found.share ?? 0);
  const dialog = openDialog({
    title: t('solid.open'),
    content: h('div', { class: 'solids-report' }, h('p', null, found.products ? t('solid.share', { share, n: found.products }) : t('solid.none')), rows),
    buttons: [{ id: 'close', label: t('shell.close'), kind: 'plain' }],
    size: 'small',
  });
  await dialog.closed;
}

export function installSolids(app: HalvynContext): Dispose {
  return dispose(
    app.properties.section({ id: 'profile', order: 12, content: (picked) => profileSection(app, picked) }),
    app.commands.add({
      id: 'model.solids',
      label: 'solid.open',
      tip: 'solid.open.tip',
      icon: 'cube',
      // As long as a model is open there is no reason to give, and the text is empty.
      why: () => (app.cur() ? '' : app.t('app.why.nomodel')),
      run: () => openReport(app),
    }),
    app.ribbon.add({ id: 'model.solids', group: 'check' }),
  );
}
