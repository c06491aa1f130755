/// Brings the work plane and what is drawn on planes.

import { dispose, type Dispose } from '../../../base/dispose';
import type { HalvynContext, Picked, SectionContent } from '../../core/state';
import { ownedElements } from '../../plan/tools/owned-ui';
import { rowsOf } from '../../plan/tools/rows-ui';
import { addTool } from '../../plan/tools/tool-command-ui';
import type { DrawKit } from '../../plan/draw/kit';
import { fmtLen, parseLen } from '../../core/units';
import { changeRefPlane, LINE_PSET, REF_PSET, removeModelLines, removeModelTexts, removeRefPlanes, TEXT_PSET, type ModelText, type ModelTextChange, type RefPlane, type RefPlaneChange } from './plane-records';
import { openPlaneViewer } from './plane-viewer-ui';
import { workPlanes, WP_ICONS, WP_TOOLS } from './workplane-tools-ui';

export function installWorkPlanes(app: HalvynContext, kit: () => DrawKit): Dispose {
  const { t } = app;
  // The callback names `planes` before it is assigned. That works as long as `workPlanes` doesn't
  // call it while it is still being built.
  const planes = workPlanes(app, kit, (tool) => void openPlaneViewer(app, kit, planes, tool));
  // The model UI must exist before this runs, as the assertion skips the check.
  const { extend } = app.ST.modelUi!;
  extend(planes.extension);
  extend(
    ownedElements(kit, [
      { kind: 'refplane', className: 'IFCANNOTATION', pset: REF_PSET, label: 'wp.ref', remove: removeRefPlanes },
      { kind: 'modelline', className: 'IFCANNOTATION', pset: LINE_PSET, label: 'wp.line', remove: removeModelLines },
      { kind: 'modeltext', className: 'IFCBUILDINGELEMENTPROXY', pset: TEXT_PSET, label: 'wp.text', remove: removeModelTexts },
    ]),
  );

  // Each edit goes through `planes.retext` and not straight to the record, because
  // `changeModelText` refuses a change that comes without new letter polygons.
  const textSection = (text: ModelText): SectionContent => {
    const change = (changes: ModelTextChange) => void planes.retext(text, changes);
    // Only the length row is borrowed, for its label and value. Its own way of writing must not be
    // reached, so `sized` puts another `edit` over it and this callback throws.
    const { length } = rowsOf<ModelText, ModelTextChange>(kit(), [text], t('wp.text'), () => {
      throw new Error('Texts are written with their letters.');
    });
    const sized = (label: string, value: number, name: 'height' | 'depth') => ({
      ...length(label, () => value),
      edit: (typed: string) => {
        const mm = kitLength(typed);
        // NaN fails this comparison too, so unreadable input ends in the status message and
        // changes nothing.
        if (mm > 0) change({ [name]: mm });
        else app.status(t('model.err.length'), true);
      },
    });
    return {
      id: TEXT_PSET,
      title: t('wp.text'),
      rows: [{ label: t('wp.text'), value: text.text, edit: (typed) => change({ text: typed }) }, sized('struct.height', text.height, 'height'), sized('wp.depth', text.depth, 'depth')],
    };
  };
  // Units are asked for at each edit, so a change of units counts from the next input on.
  const kitLength = (typed: string) => parseLen(typed, kit().units);

  // Gives rows for exactly one picked element of the current model. The id is looked up among
  // texts, then lines, then reference planes, and null means that it is none of these.
  const section = ({ entry, ids }: Picked): SectionContent | null => {
    if (entry !== app.cur() || ids.length !== 1) return null;
    const [id] = ids;
    const { refs, lines, texts } = planes.here();
    const text = texts.find((each) => each.id === id);
    if (text) return textSection(text);
    const line = lines.find((each) => each.id === id);
    // Neither row of a line has an `edit`, so its kind and length are shown but can't be typed
    // over.
    if (line) return { id: LINE_PSET, title: t('wp.line'), rows: [{ label: t('wp.curve'), value: t(`wp.curve.${line.kind}`) }, { label: t('struct.length'), value: fmtLen(line.length, kit().units) }] };
    const plane = refs.find((each) => each.id === id);
    if (!plane) return null;
    // Every row of a plane hands a partial change to `changeRefPlane`, which checks it, redraws
    // the outline and carries the work plane along if it lies on this one.
    const rows = rowsOf<RefPlane, RefPlaneChange>(kit(), [plane], t('wp.ref'), ({ guid }, changes) => changeRefPlane(guid, changes));
    return {
      id: REF_PSET,
      title: t('wp.ref'),
      rows: [
        rows.text('prop.name', ({ name }) => name, (name) => ({ name })),
        rows.length('struct.length', (one) => one.length, (length) => ({ length })),
        rows.length('struct.height', ({ height }) => height, (height) => ({ height })),
        rows.length('wp.ref.from', ({ base }) => base, (base) => ({ base }), -Infinity),
      ],
    };
  };

  // What is returned undoes the whole installation. Tools and icons are paired by position, so
  // WP_ICONS must keep the order of WP_TOOLS. The extension is refreshed after an edit and when
  // another model becomes active, since its drawing comes from the current model.
  return dispose(
    planes.dispose,
    app.properties.section({ id: 'workplane', order: 13, content: section }),
    ...WP_TOOLS.map((tool, i) => addTool(app, kit, null, { tool, id: `plane.${tool}`, label: `wp.tool.${tool}`, icon: WP_ICONS[i], group: 'drafting' })),
    app.on('edit', () => planes.extension.refresh?.()),
    app.on('active', () => planes.extension.refresh?.()),
  );
}
