/// The form for one specification of an IDS: which elements it is about, and what they need.

import type { Cardinality, Facet, Specification } from '../../../formats/ids/ids';
import { readTyped, typedText } from '../../../formats/ids/write';
import type { IdsValue } from '../../../formats/ids/values';
import { openDialog } from '../../../shell/dialogs/dialog';
import { icon, iconNames } from '../../../shell/icons/icon';
import { h } from '../../../shell/look/h';
import type { HalvynContext } from '../../core/state';
import { wordsOf } from '../../core/words-of';

const [addIcon, dropIcon] = iconNames('plus', 'x');
const KINDS = ['entity', 'property', 'attribute', 'classification', 'material', 'partOf'] as const;
const OFTEN: readonly Cardinality[] = ['required', 'optional', 'prohibited'];
/**
 * Suggestions for a text field; another type can be typed as well.
 */
const TYPES = 'IFCLABEL IFCTEXT IFCIDENTIFIER IFCBOOLEAN IFCLOGICAL IFCINTEGER IFCREAL IFCLENGTHMEASURE IFCPOSITIVELENGTHMEASURE IFCAREAMEASURE IFCVOLUMEMEASURE IFCCOUNTMEASURE IFCPOSITIVERATIOMEASURE IFCTHERMALTRANSMITTANCEMEASURE IFCPLANEANGLEMEASURE'.split(' ');
/**
 * The last entry is one value made of two names with a space between, so it mustn't be split.
 */
const RELATIONS = ['IFCRELCONTAINEDINSPATIALSTRUCTURE', 'IFCRELAGGREGATES', 'IFCRELASSIGNSTOGROUP', 'IFCRELNESTS', 'IFCRELVOIDSELEMENT IFCRELFILLSELEMENT'];
const ATTRIBUTES = ['Name', 'Description', 'ObjectType', 'Tag', 'LongName', 'PredefinedType'];

/// The fields of each kind, the needed ones first; those with a star may stay empty.
const FIELDS: Record<Facet['kind'], readonly string[]> = {
  entity: ['name', 'predefinedType*'],
  property: ['propertySet', 'baseName', 'dataType*', 'value*'],
  attribute: ['attribute', 'value*'],
  classification: ['system', 'value*'],
  material: ['value*'],
  partOf: ['relation*', 'entity*'],
};

/// A facet as it stands in the form.
interface Draft {
  kind: Facet['kind'];
  cardinality: Cardinality;
  /**
   * What was typed, by field name as in FIELDS without the star.
   */
  texts: Record<string, string>;
  /**
   * The facet this came from; it carries what the form has no field for. A new draft has none.
   */
  was?: Facet;
}

/**
 * Fields that hold a class and are read in capitals. The name of an attribute facet is kept under
 * 'attribute' for this reason: as 'name' it would turn "Description" into "DESCRIPTION".
 */
const isClass = (field: string) => field === 'name' || field === 'entity';

/**
 * Turns a facet into plain texts, the reverse of facetOf. Both must use the same field names, or a
 * value is lost on the way through the form.
 */
function draftOf(facet: Facet): Draft {
  const texts: Record<string, string> = {};
  const put = (field: string, value: IdsValue | undefined) => (texts[field] = typedText(value));
  if (facet.kind === 'entity') {
    put('name', facet.name);
    put('predefinedType', facet.predefinedType);
  } else if (facet.kind === 'partOf') {
    texts.relation = facet.relation ?? '';
    // Only the class of the parent is shown. Its predefined type stays in `was` and is put back by
    // facetOf.
    put('entity', facet.entity?.name);
  } else {
    // The kinds left here all have a value, so it is read once for them.
    put('value', facet.value);
    if (facet.kind === 'attribute') put('attribute', facet.name);
    if (facet.kind === 'classification') put('system', facet.system);
    if (facet.kind === 'property') {
      put('propertySet', facet.propertySet);
      put('baseName', facet.baseName);
      texts.dataType = facet.dataType ?? '';
    }
  }
  return { kind: facet.kind, cardinality: facet.cardinality, texts, was: facet };
}

function facetOf({ kind, cardinality, texts, was }: Draft): Facet {
  const text = (field: string) => (texts[field] ?? '').trim();
  // Can throw on a pattern that can't be read; read() catches that and shows it.
  const value = (field: string): IdsValue | undefined => readTyped(isClass(field) ? text(field).toUpperCase() : text(field));
  // Leaves the key out when there is nothing, instead of setting it to undefined.
  const given = (name: string, found: unknown) => (found ? { [name]: found } : {});
  // what the form doesn't show stays
  const asked = { cardinality, ...given('instructions', was?.instructions), ...given('uri', was?.uri) };
  switch (kind) {
    case 'entity':
      // The empty object only satisfies the type: read() has already turned away a needed field
      // left blank.
      return { kind, name: value('name') ?? {}, ...given('predefinedType', value('predefinedType')), ...asked };
    case 'property':
      return { kind, propertySet: value('propertySet') ?? {}, baseName: value('baseName') ?? {}, ...given('dataType', text('dataType').toUpperCase()), ...given('value', value('value')), ...asked };
    case 'attribute':
      return { kind, name: value('attribute') ?? {}, ...given('value', value('value')), ...asked };
    case 'classification':
      return { kind, ...given('system', value('system')), ...given('value', value('value')), ...asked };
    case 'material':
      return { kind, ...given('value', value('value')), ...asked };
    case 'partOf': {
      const name = value('entity');
      // Kept only while the draft is still the partOf facet it began as.
      const predefinedType = was?.kind === 'partOf' ? was.entity?.predefinedType : undefined;
      // Without a class there is no entity at all, and a kept predefined type goes with it.
      return { kind, ...given('relation', text('relation')), ...(name && { entity: { name, ...given('predefinedType', predefinedType) } }), ...asked };
    }
  }
}

/**
 * Has no `was`, so instructions and uri of an earlier facet don't pass to a new one.
 */
const fresh = (kind: Facet['kind'], texts: Record<string, string> = {}): Draft => ({ kind, cardinality: 'required', texts });

/// `done` gets the specification, or null when it is to go.
export function editSpecification(app: HalvynContext, given: Specification | null, done: (spec: Omit<Specification, 'index'> | null) => void): void {
  const { t } = app;
  // Drafts are new objects, so typing leaves `given` untouched and cancelling needs no undoing. A
  // new specification starts with one class and one property.
  const about = given?.applicability.map(draftOf) ?? [fresh('entity')];
  const asks = given?.requirements.map(draftOf) ?? [fresh('property')];
  const name = h('input', { class: 'input', value: given?.name ?? '', maxLength: 200, autocomplete: 'off', autofocus: true });
  const note = h('input', { class: 'input', value: given?.instructions ?? '', maxLength: 1000, autocomplete: 'off' });
  const must = h('select', { class: 'select' }, (['optional', 'required', 'prohibited'] as const).map((each) => h('option', { value: each, selected: each === (given?.cardinality ?? 'optional') }, t(`ids.edit.must.${each}`))));

  // what the model has already is offered
  const entry = app.cur();
  const file = entry?.ifc.api.file(entry.ifc.mid);
  // Classes come from all the open models, while the names below come from the current one alone.
  const classes = [...new Set(app.models.flatMap(({ model }) => model.types.map((type) => type.name.toUpperCase())))].sort();
  // Looks at the first 3000 lines at most, to keep opening the form quick in a large model.
  // Without a file the list is empty.
  const named = (type: string) => [...new Set(file?.ofType(type).slice(0, 3000).map((id) => file.attr(id, 'Name')))].filter((each): each is string => typeof each === 'string').sort();
  const offered: Record<string, readonly string[]> = { name: classes, entity: ['IFCSPACE', 'IFCBUILDINGSTOREY', 'IFCGROUP', 'IFCSYSTEM'], attribute: ATTRIBUTES, dataType: TYPES, relation: RELATIONS, propertySet: named('IFCPROPERTYSET'), baseName: named('IFCPROPERTYSINGLEVALUE'), system: named('IFCCLASSIFICATION') };
  // The id joins each list to its inputs, which name it as `ids-` and the field.
  const lists = Object.entries(offered).map(([field, values]) => h('datalist', { id: `ids-${field}` }, values.map((value) => h('option', { value }))));

  // Works on the list it is given and changes it in place, because read() later takes the drafts
  // from the same arrays.
  const rows = (list: Draft[], often: boolean) => {
    const element = h('div', { class: 'ids-facets' });
    // Builds all the rows anew. It runs only when a row is added, dropped or changes kind, since
    // it replaces the inputs and so would take the focus from one in use.
    const draw = () => {
      element.replaceChildren(
        ...list.map((draft, at) => {
          const kind = h('select', { class: 'select', 'aria-label': t('ids.kind') }, KINDS.map((each) => h('option', { value: each, selected: each === draft.kind }, t(`ids.kind.${each}`))));
          kind.onchange = () => {
            // The texts go along, so a value typed for a property is still there after a switch to
            // attribute. The cardinality returns to required.
            list[at] = fresh(kind.value as Facet['kind'], draft.texts);
            draw();
          };
          const times = h('select', { class: 'select', 'aria-label': t('ids.often') }, OFTEN.map((each) => h('option', { value: each, selected: each === draft.cardinality }, t(`ids.often.${each}`))));
          times.onchange = () => (draft.cardinality = times.value as Cardinality);
          const fields = FIELDS[draft.kind].map((each) => {
            const field = each.replace('*', '');
            const label = t(`ids.field.${field}`);
            const input = h('input', { class: 'input', value: draft.texts[field] ?? '', placeholder: label, 'aria-label': label, autocomplete: 'off', spellcheck: false });
            if (offered[field]) input.setAttribute('list', `ids-${field}`);
            // Stored at each keystroke, so a redraw started by another row loses nothing.
            input.oninput = () => (draft.texts[field] = input.value);
            return input;
          });
          const drop = h('button', { type: 'button', class: 'icon-button small', 'aria-label': t('ids.edit.drop'), 'data-tip': t('ids.edit.drop') }, icon(dropIcon, 'small'));
          drop.onclick = () => {
            // `at` holds good because each change of the list's length is followed by a redraw,
            // which hands out new positions.
            list.splice(at, 1);
            draw();
          };
          // An entity facet has no choice of how often, and neither have the rows on what a
          // specification is about, which the checker takes as required anyway. An empty span
          // keeps the number of columns the same.
          return h('div', { class: 'ids-facet' }, kind, h('div', { class: 'ids-fields' }, fields), often && draft.kind !== 'entity' ? times : h('span'), drop);
        }),
        h('button', { type: 'button', class: 'button quiet small add', onclick: () => {
          list.push(fresh('property'));
          draw();
        } }, icon(addIcon, 'small'), t('ids.edit.add')),
      );
    };
    draw();
    return element;
  };

  const error = h('p', { class: 'bad', role: 'alert' });
  // Returns a message for the person, or an empty text once the specification has been handed to
  // `done`.
  const read = (): string => {
    if (!name.value.trim()) return t('ids.edit.noname');
    // At least one facet must say what it is about; the list of requirements may be empty.
    if (!about.length) return t('ids.edit.noabout');
    for (const { kind, texts } of [...about, ...asks]) {
      // Spaces alone count as empty. The first gap found is the one named.
      const empty = FIELDS[kind].find((field) => !field.endsWith('*') && !texts[field]?.trim());
      if (empty) return t('ids.edit.nofield', { field: t(`ids.field.${empty}`) });
    }
    try {
      // The order matters: defaults, then what was given, then the form. Fields the form doesn't
      // show, such as identifier and ifcVersion, survive in this way.
      const next = { identifier: '', description: '', ifcVersion: [], ...given, name: name.value.trim(), instructions: note.value.trim(), cardinality: must.value as Cardinality, applicability: about.map(facetOf), requirements: asks.map(facetOf) };
      // Inside the try, so an error that `done` throws at once is shown in the form too.
      done(next);
      return '';
    } catch (problem) {
      return wordsOf(problem); // a pattern that means nothing
    }
  };
  openDialog({
    title: t('ids.edit.title'),
    size: 'wide',
    content: h(
      'div',
      { class: 'stack' },
      h('label', { class: 'field' }, h('span', null, t('ids.edit.name')), name),
      h('div', { class: 'field', role: 'group', 'aria-label': t('ids.edit.about') }, h('span', null, t('ids.edit.about')), rows(about, false)),
      h('div', { class: 'field', role: 'group', 'aria-label': t('ids.edit.asks') }, h('span', null, t('ids.edit.asks')), rows(asks, true)),
      h('p', { class: 'muted' }, t('ids.edit.how')),
      h('div', { class: 'fields' }, h('label', { class: 'field' }, h('span', null, t('ids.edit.must')), must), h('label', { class: 'field' }, h('span', null, t('ids.edit.instructions')), note)),
      lists,
      error,
    ),
    buttons: [...(given ? [{ id: 'remove', label: t('ids.edit.remove'), kind: 'danger' as const }] : []), { id: '', label: t('shell.cancel'), kind: 'plain' }, { id: 'keep', label: t('ids.edit.keep') }],
    // Remove hands over null and cancel hands over nothing; both return true. Keep returns true
    // only when read() had nothing to complain about.
    accept(button) {
      if (button === 'remove') done(null);
      if (button !== 'keep') return true;
      error.textContent = read();
      return !error.textContent;
    },
  });
}
