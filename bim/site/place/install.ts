/// Where the building stands on its site and how its height is divided into levels, typed in one dialog.

import { dispose, type Dispose } from '../../../base/dispose';
import { typedNumber } from '../../../base/typed-number';
import { openDialog } from '../../../shell/dialogs/dialog';
import { h } from '../../../shell/look/h';
import { commit } from '../../core/commit';
import type { HalvynContext } from '../../core/state';
import { fmtLen, parseLen, unitMark } from '../../core/units';
import { writerOf } from '../../core/writer-of';
import { readLevels } from '../../model/levels';
import { together } from '../../write/together';
import { placeBuilding, readBuildingPlace, splitLevels } from './building-place';
import './place.css';

/**
 * Adds the command and its ribbon button. The command needs a model with at least one storey; a
 * model that has storeys but no building is turned away in open.
 */
export function installPlace(app: HalvynContext): Dispose {
  const { t } = app;

  const open = async () => {
    const entry = app.cur();
    if (!entry) return;
    const { units } = app.ST.modelUi!.kit;
    const w = writerOf(entry);
    const buildings = w.index.ofType('IFCBUILDING');
    if (!buildings.length) return app.status(t('site.err.nobuilding'), true);
    const levels = readLevels(w);
    // From the foot of the first level to the highest top of any. Levels at 100 and 3100, each
    // 3000 high, give 6100 - 100 = 6000. Without levels the maximum of an empty list would be
    // -Infinity, hence the 0.
    const total = levels.length ? Math.max(...levels.map(({ elevation, height }) => elevation + height)) - levels[0].elevation : 0;
    const mark = units === 'ftin' ? '' : unitMark(units);
    const field = (key: string, control: HTMLElement, unit = '') => h('label', { class: 'field' }, h('span', null, [t(key), unit].filter(Boolean).join(', ')), control);
    const text = (value = '') => h('input', { class: 'input', value });
    const [x, y, angle, count, height] = [text(), text(), text(), text(String(levels.length)), text(fmtLen(total, units))];
    const which = h('select', { class: 'select' }, buildings.map((id) => h('option', { value: String(id) }, w.read.str(w.read.a(id, 'Name')) || t('site.building'))));
    const problem = h('small', { role: 'alert' });
    let shown = '';
    // Compares the place as text, not as numbers. The fields show rounded values, so parsing them
    // again could look like a small move where nobody typed anything.
    const said = () => [x, y, angle].map(({ value }) => value).join();
    const fill = () => {
      const place = readBuildingPlace(w, Number(which.value));
      [x.value, y.value] = place.at.map((mm) => fmtLen(mm, units));
      angle.value = String(Math.round(place.angle * 1000) / 1000);
      shown = said();
    };
    // Another building brings its own place into the fields. What was typed for the one before is
    // lost, and shown starts afresh.
    which.onchange = fill;
    fill();
    // Taken once, as the levels don't depend on the chosen building. With several buildings these
    // two fields aren't shown, so they keep this text and no split is asked for.
    const split = [count.value, height.value].join();

    // Gives the text of a problem, or the operations for what was changed, which may be none.
    // accept tells the two apart by their type.
    const typed = () => {
      // A length that can't be read becomes NaN, which fails both the isFinite check and the
      // comparison with 0 below.
      const [east, north, high] = [x, y, height].map(({ value }) => parseLen(value, units) ?? NaN);
      const turn = typedNumber(angle.value.replace('°', ''));
      const levelled = [count.value, height.value].join() !== split;
      const number = Number(count.value);
      if (![east, north].every(Number.isFinite)) return t('model.err.length');
      if (!Number.isFinite(turn)) return t('site.err.angle');
      // splitLevels leaves levels beyond the count where they are, so a smaller number would not
      // take any away. It is refused here, but only when one of the two level fields was changed.
      if (levelled && !(Number.isInteger(number) && number >= levels.length)) return t('site.err.fewer');
      if (levelled && !(high > 0)) return t('model.err.length');
      return [
        ...(said() !== shown ? [placeBuilding({ building: w.guidOf(Number(which.value)) ?? '', at: [east, north], angle: turn })] : []),
        ...(levelled ? [splitLevels({ total: high, count: number })] : []),
      ];
    };
    const dialog = openDialog({
      title: t('site.place'),
      size: 'small',
      content: h(
        'div', { class: 'site-place' },
        h('p', { class: 'muted' }, t('site.place.tip')),
        buildings.length > 1 && field('site.building', which),
        h('div', { class: 'fields' }, field('site.place.x', x, mark), field('site.place.y', y, mark), field('site.place.angle', angle, '°')),
        buildings.length === 1 && levels.length > 0 && [h('p', { class: 'muted' }, t('site.levels.tip')), h('div', { class: 'fields' }, field('site.levels', count), field('site.levels.total', height, mark))],
        problem,
      ),
      buttons: [{ id: 'go', label: t('site.place.go') }],
      async accept() {
        const wanted = typed();
        if (typeof wanted === 'string') {
          problem.textContent = wanted;
          return false;
        }
        // Move and split go into one commit under one label. A refusal comes back as its problem
        // and is shown in the dialog.
        if (wanted.length) problem.textContent = (await commit(app, together(wanted), { label: t('site.place'), verb: 'model.verb.changed' })).problem;
        return !problem.textContent;
      },
    });
    await dialog.closed;
    return undefined;
  };

  return dispose(
    app.commands.add({ id: 'site.place', label: 'site.place', tip: 'site.place.about', icon: 'arrows-move', why: () => (app.cur()?.model.storeys.length ? '' : t('app.why.nomodel')), run: open }),
    app.ribbon.add({ id: 'site.place', group: 'plot' }),
  );
}
