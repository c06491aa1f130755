/// Neighbours from a site context file: a list of the buildings with their heights, of which a person takes those that
/// matter, and the parcels, one of which may be the plot.

import { dispose, type Dispose } from '../../../base/dispose';
import { polygonArea, type Point } from '../../../base/plane';
import { openDialog } from '../../../shell/dialogs/dialog';
import type { HostFile } from '../../../shell/files/host-file';
import { h } from '../../../shell/look/h';
import { commit } from '../../core/commit';
import type { HalvynContext } from '../../core/state';
import { fmtArea, lenMark } from '../../core/units';
import { together } from '../../write/together';
import { placePlot } from '../limits/plot';
import { SITE_CONTEXT, siteFiles } from '../site-files';
import { toWorld } from '../terrain/ground-tools-ui';
import { readContext, type Neighbour } from './context-file';
import { addNeighbours, USUAL_HEIGHT } from './neighbours';
import './context.css';

export function installContext(app: HalvynContext): Dispose {
  const { t } = app;
  const choose = async (items: readonly Neighbour[], credits: readonly string[]): Promise<{ buildings: Neighbour[]; plot: Neighbour | undefined } | null> => {
    const { units } = app.ST.modelUi!.kit;
    const of = (kind: Neighbour['kind']) => items.filter((each) => each.kind === kind);
    const area = ({ ring }: Neighbour) => fmtArea(Math.abs(polygonArea(ring)) * 1e6, units);
    const boxes = of('building').map((building) => ({ building, box: h('input', { type: 'checkbox', checked: true }) }));
    const plot = h('select', { class: 'select', 'aria-label': t('ctx.plot') }, h('option', { value: '' }, t('ctx.plot.none')), of('parcel').map((parcel) => h('option', { value: parcel.id }, `${parcel.name || parcel.id}, ${area(parcel)}`)));
    const dialog = openDialog({
      title: t('ctx.title'),
      content: h(
        'div', { class: 'site-context' },
        boxes.length > 0 && h(
          'ul', { 'aria-label': t('ctx.buildings') },
          boxes.map(({ building, box }) => {
            const { name, id, height, guessed } = building;
            const high = lenMark((height ?? USUAL_HEIGHT) * 1000, units);
            return h('li', null, h('label', null, box, h('span', null, name || id), h('small', { class: 'muted' }, `${area(building)}, ${height === null ? t('ctx.assumed', { height: high }) : guessed ? t('ctx.guessed', { height: high }) : high}`)));
          }),
        ),
        of('parcel').length > 0 && h('label', { class: 'field' }, t('ctx.plot'), plot),
        credits.length > 0 && h('small', { class: 'muted' }, credits.join(' · ')),
      ),
      buttons: [{ id: 'add', label: t('ctx.add') }],
    });
    if ((await dialog.closed) !== 'add') return null;
    return { buildings: boxes.filter(({ box }) => box.checked).map(({ building }) => building), plot: of('parcel').find(({ id }) => id === plot.value) };
  };

  const why = () => (app.cur()?.model.storeys.length ? '' : t('app.why.nomodel'));
  const take = async (file: HostFile) => {
    if (why()) return app.status(why(), true);
    const read = readContext(await file.text());
    if (!read.ok) return app.status(t(`ctx.err.${read.why}`, { name: file.name }), true);
    const { kit } = app.ST.modelUi!;
    const chosen = await choose(read.items, read.credits);
    const { level } = kit;
    if (!chosen || !level || !(chosen.buildings.length || chosen.plot)) return;
    const mm = ({ ring }: Neighbour) => ring.map(([x, y]): Point => [x * 1000, y * 1000]);
    const operations = [
      ...(chosen.buildings.length ? [addNeighbours(chosen.buildings, level.guid)] : []),
      ...(chosen.plot ? [placePlot({ points: toWorld(kit, mm(chosen.plot)) })] : []),
    ];
    const { problem } = await commit(app, together(operations), { label: t('ctx.title'), verb: 'model.verb.placed' });
    app.status(problem || t('ctx.done', { n: chosen.buildings.length }), !!problem, !problem);
  };

  const files = { ending: SITE_CONTEXT, take };
  siteFiles.push(files);
  return dispose(
    () => void siteFiles.splice(siteFiles.indexOf(files), 1),
    app.commands.add({
      id: 'site.context', label: 'ctx.title', tip: 'ctx.tip', icon: 'building-community',
      why,
      async run() {
        const [file] = await app.host.openFile([{ description: t('ctx.file'), extensions: ['.json'] }]);
        if (file) await take(file);
      },
    }),
    app.ribbon.add({ id: 'site.context', group: 'plot' }),
  );
}
