/// Arrangements of the list of views, and the properties by which they group: discipline, tag and stage.

import { openDialog } from '../../../shell/dialogs/dialog';
import type { MenuItem } from '../../../shell/dialogs/menu';
import { h } from '../../../shell/look/h';
import type { HalvynContext } from '../../core/state';
import type { ProjectViews } from '../project-views';
import { ALL_PROPS, deleteScheme, MAX_TEXT, saveScheme, setViewProps, SORT_BYS, VIEW_PROPS, type Scheme, type SchemeProp, type SortBy, type ViewProp } from '../records/schemes';
import type { Run } from './folders-ui';

/**
 * Builds the menu commands and the two dialogs by which a person sets a property on a view or on
 * sheets, and makes, changes or deletes a scheme. Each dialog is filled when it opens, from
 * views.now or from the scheme passed in, and nothing is written before its accept runs. Accept
 * hands the change to run, which answers with a refusal in words or with nothing. After a scheme
 * is saved or deleted, chosen gets the id to show next, or null.
 */
export interface SchemeUi {
  /// Commands for a view.
  menuExtra(key: string): MenuItem[];
  /// Commands for a sheet.
  sheetMenuExtra(id: string): MenuItem[];
  edit(scheme: Scheme | null): void;
}

export function createSchemeUi(app: HalvynContext, views: ProjectViews, run: Run, chosen: (id: string | null) => void): SchemeUi {
  const { t } = app;

  const setWindow = (prop: ViewProp, key: string) => {
    const { props, sheets } = views.now;
    // Values already used for this property on other keys, once each and sorted, become the
    // suggestions of the input.
    const known = [...new Set(Object.values(props).flatMap((each) => each[prop] ?? []))].sort();
    const listId = `vs-${prop}`;
    const input = h('input', { class: 'input', value: props[key]?.[prop] ?? '', maxLength: MAX_TEXT, autofocus: true, autocomplete: 'off' });
    // The list property of an input is read-only in the DOM, so the datalist is tied on by
    // attribute.
    input.setAttribute('list', listId);
    // several sheets can be set at once
    const boxes = key.startsWith('sheet:') ? sheets.map((sheet) => ({ key: `sheet:${sheet.id}`, box: h('input', { type: 'checkbox', checked: `sheet:${sheet.id}` === key }), label: `${sheet.number} ${sheet.title}`.trim() })) : [];
    const error = h('p', { class: 'bad', role: 'alert' });
    openDialog({
      title: t(`model.vs.set.${prop}`),
      size: 'small',
      content: h(
        'div',
        { class: 'stack' },
        h('label', { class: 'field' }, h('span', null, boxes.length ? t(`model.vs.prop.${prop}`) : views.anyName(key)), input),
        h('datalist', { id: listId }, known.map((value) => h('option', { value }))),
        boxes.map(({ box, label }) => h('label', { class: 'field check' }, box, h('span', null, label))),
        error,
      ),
      buttons: [{ id: '', label: t('model.gp.cancel') }, { id: 'yes', label: t('model.vs.set') }],
      accept(button) {
        // For a sheet the ticked boxes alone decide, so the sheet that the menu was opened on can
        // be unticked. With none ticked the list is empty, nothing is run and accept returns true.
        const keys = boxes.length ? boxes.filter(({ box }) => box.checked).map((each) => each.key) : [key];
        // Cancel has an empty id, which is falsy, so it skips run and counts as no refusal.
        const refusal = button && keys.length ? run(setViewProps(keys, { [prop]: input.value.trim() }), t(`model.vs.prop.${prop}`), 'model.verb.changed') : null;
        error.textContent = refusal ?? '';
        return !refusal;
      },
    });
  };

  const menuExtra = (key: string): MenuItem[] => VIEW_PROPS.map((prop, i) => ({ label: t(`model.vs.set.${prop}`), line: i === 0, action: () => setWindow(prop, key) }));

  return {
    menuExtra,
    sheetMenuExtra: (id) => menuExtra(`sheet:${id}`),
    edit(scheme) {
      // When none is given, even as an empty text, an option with the value '' comes first. It is
      // also what the browser shows when no option matches the value.
      const options = <T extends string>(all: readonly T[], value: string, label: (each: T) => string, none?: string) =>
        h('select', { class: 'select' }, none !== undefined && new Option(none, ''), all.map((each) => new Option(label(each), each, false, each === value)));
      const name = h('input', { class: 'input', value: scheme?.name ?? '', maxLength: MAX_TEXT, autofocus: true });
      const groups = [0, 1, 2].map((i) => options(ALL_PROPS, scheme?.groupBy[i] ?? '', (prop) => t(`model.vs.prop.${prop}`), t('model.vs.group.none')));
      const sort = options(SORT_BYS, scheme?.sort.by ?? 'name', (by) => t(`model.vs.sort.${by}`));
      const down = h('input', { type: 'checkbox', checked: scheme?.sort.dir === 'desc' });
      const filters = ['all', 'on-sheet', 'not-on-sheet'] as const;
      // A stored filter is either one of the fixed words or an object with prop and equals; kept
      // is that object, or null for a word or a new scheme.
      const kept = typeof scheme?.filter === 'object' ? scheme.filter : null;
      const filter = options([...filters, ...ALL_PROPS], kept?.prop ?? String(scheme?.filter ?? 'all'), (each) => (filters.includes(each as never) ? t(`model.vs.filter.${each}`) : t('model.vs.filter.prop', { prop: t(`model.vs.prop.${each}`) })));
      const equals = h('input', { class: 'input', value: kept?.equals ?? '', maxLength: MAX_TEXT, 'aria-label': t('model.vs.filter.value') });
      // The value to compare with matters only when a property is chosen, so it is hidden for the
      // fixed filters.
      const sync = () => (equals.hidden = filters.includes(filter.value as never));
      filter.onchange = sync;
      // A change event comes only from the person's choice, so the first state has to be set by
      // hand.
      sync();
      const error = h('p', { class: 'bad', role: 'alert' });
      const field = (label: string, ...controls: HTMLElement[]) => h('label', { class: 'field' }, h('span', null, t(label)), controls);
      openDialog({
        title: t(scheme ? 'model.vs.edit' : 'model.vs.new'),
        size: 'small',
        content: h(
          'div',
          { class: 'stack' },
          field('model.vs.name', name),
          groups.map((select, i) => field(['model.vs.group1', 'model.vs.group2', 'model.vs.group3'][i], select)),
          field('model.vs.sort', sort),
          h('label', { class: 'field check' }, down, h('span', null, t('model.vs.sort.down'))),
          field('model.vs.filter', filter, equals),
          error,
        ),
        buttons: [...(scheme ? [{ id: 'delete', label: t('model.vs.delete'), kind: 'danger' as const }] : []), { id: '', label: t('model.gp.cancel') }, { id: 'yes', label: t('model.vs.save') }],
        accept(button) {
          // This button exists only when a scheme was passed in, which is why the assertions on
          // scheme hold.
          if (button === 'delete') {
            const refusal = run(deleteScheme(scheme!.id), scheme!.name, 'model.verb.deleted');
            if (!refusal) chosen(null);
            return !refusal;
          }
          if (!button) return true;
          const value = filter.value;
          const refusal = run(
            saveScheme({
              id: scheme?.id,
              name: name.value,
              groupBy: groups.flatMap((select) => (select.value ? [select.value as SchemeProp] : [])),
              sort: { by: sort.value as SortBy, dir: down.checked ? 'desc' : 'asc' },
              filter: filters.includes(value as never) ? (value as 'all') : { prop: value as SchemeProp, equals: equals.value.trim() },
            }),
            name.value,
            scheme ? 'model.verb.changed' : 'model.verb.made',
          );
          error.textContent = refusal ?? '';
          // A new scheme has no id here, so it is taken from the last one in the list. This relies
          // on run having updated views.now by then and on new schemes being added at the end.
          if (!refusal) chosen(scheme?.id ?? views.now.schemes.at(-1)?.id ?? null);
          return !refusal;
        },
      });
    },
  };
}
