/// A small add-on as its author would write it: a command, a panel, a setting, a section of the properties, a check and
/// a tool for assistants, with nothing but the published types.

import type { HalvynApi } from '../../../../shell/addons/api';

/**
 * Registers each part through the api and shares two small readers, benches and length. They read
 * the model and the storage afresh on each call, so the panel, the seats and the check keep no
 * count of their own.
 */
export function activate(api: HalvynApi): void {
  // Without a current model the count is 0, so nothing is read. The name must be exactly "Bench".
  const benches = () => (api.model.current() ? api.model.read((w) => w.index.ofType('IFCFURNITURE').filter((id) => w.read.str(w.read.a(id, 'Name')) === 'Bench').length) : 0);
  const length = () => Number(api.storage.get('length', 1600));

  const add = async () => {
    const [level] = api.model.levels();
    const { guids } = await api.model.write(api.t('add'), (w) => {
      // Counted before the new bench exists: with two benches of 1600 the third starts at 2 *
      // (1600 + 1000) = 5200.
      const x = benches() * (length() + 1000);
      api.model.addElement(w, {
        class: 'IfcFurniture', name: 'Bench', level: level.guid, x, y: -2000, material: 'Oak',
        body: [{ outline: [[0, 0], [length(), 0], [length(), 400], [0, 400]], from: 400, height: 50 }],
      });
    });
    api.model.select(guids);
  };
  api.commands.add('bench', add, { label: api.t('add'), icon: 'armchair' });

  api.ui.panelTab({
    id: 'benches',
    title: 'Benches',
    render(element) {
      const count = document.createElement('p');
      const draw = () => (count.textContent = api.t('count', { n: benches() }));
      element.append(count);
      // Draws again after a change; the direct call below fills the text before any change
      // happens.
      api.model.onChange(draw);
      draw();
    },
  });

  api.ui.settingsSection({
    id: 'length',
    render(element) {
      const input = document.createElement('input');
      input.type = 'number';
      input.value = String(length());
      input.onchange = () => api.storage.set('length', input.valueAsNumber);
      const label = document.createElement('label');
      label.className = 'field row';
      label.append(api.t('length'), input);
      element.append(label);
    },
    reset: () => api.storage.remove('length'),
  });

  api.props.section({
    // One row for each selected bench, none for other elements. Seats follow the length setting:
    // 1600 / 500 = 3.2, so 3.
    fields: (ids) => api.model.read((w) => ids.filter((id) => w.read.str(w.read.a(id, 'Name')) === 'Bench').map(() => ({ label: 'Seats', value: String(Math.floor(length() / 500)) }))),
  });

  const problems = api.problems.source({ id: 'benches', kind: 'check' });
  // The third bench raises the note; at two or fewer the empty list takes it back.
  const check = () => problems.set(benches() > 2 ? [{ id: 'many', code: 'benches.many', severity: 'info', text: 'That is a lot of benches.' }] : []);
  api.model.onChange(check);

  api.tools.add({ name: 'benches_count', description: 'How many garden benches the model has.', group: 'read', run: () => ({ benches: benches() }) });
}
