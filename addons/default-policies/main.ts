/// Office defaults: the section of the Settings in which an office fixes what everything new starts from, and the
/// provider through which the application asks for it.

import type { HalvynApi } from '../../shell/addons/api';
import { cleanDoc, fromFile, makeProvider, POLICIES, type PoliciesDoc, type Policy, setValue, SYSTEMS, type System, toFile, valueOf } from './policies';

const SURE = 6000; // ms in which the second press counts
const FOOT = 304.8; // mm

export function activate(api: HalvynApi): void {
  const { t } = api;
  const offered = (id: string) => api.defaults.options(id);
  const optionsOf = (id: string) => offered(id)?.map(({ value }) => value) ?? null;
  // Cleaned without the list of offered options, so a well-formed wall type or sheet that the
  // application doesn't list at the moment stays in the document.
  let { doc } = cleanDoc(api.storage.get('doc'));
  // The document goes over as a function because `keep` puts a new object in `doc` at each change.
  api.defaults.provide(makeProvider({ doc: () => doc, source: () => api.name, optionsOf }));

  // The schedule policies get no row here, and the reset below leaves them as they are.
  const own = POLICIES.filter(({ id }) => !id.startsWith('all.schedule.'));
  let paint = () => {};
  // The new document is in place before `changed` is called, so that whoever asks the provider
  // then gets the new values. `paint` comes last and redraws the rows from it.
  const keep = (next: PoliciesDoc) => {
    doc = next;
    api.storage.set('doc', doc);
    api.defaults.changed();
    paint();
  };

  /// The choices of a policy, or null for one that is a number.
  const choices = ({ id, rule }: Policy): { value: string; label: string }[] | null => {
    if ('words' in rule) return rule.words.map((value) => ({ value, label: t(`${id}.${value}`) }));
    return offered(id)?.slice() ?? null;
  };
  const control = (policy: Policy, system?: System): HTMLElement => {
    const { id } = policy;
    const now = valueOf(doc, id, { system });
    const list = choices(policy);
    const label = [t(id), system && t(`all.system.${system}`)].filter(Boolean).join(', ');
    const change = (value: unknown) => {
      // `setValue` throws for a value that breaks the rule. `doc` is then still the old one, and
      // painting puts the old value back in the control.
      try {
        keep(setValue(doc, id, value, { system, optionsOf }));
        say('');
      } catch {
        paint();
        say(t('dp.wrong', { what: label }));
      }
    };
    if (list) {
      const sheet = 'paper' in policy.rule;
      const select = make('select', { className: 'select' }, new Option(t('dp.unset'), ''), ...list.map((each) => new Option(each.label, each.value)));
      // A sheet is kept as "none" or as a record with a paper, while the list holds plain texts: {
      // paper: 'A3' } selects 'A3' here, and the handler below wraps it again. The empty choice
      // passes as '' and unsets the policy.
      select.value = String(sheet && typeof now === 'object' && now ? (now as { paper: string }).paper : (now ?? ''));
      select.onchange = () => change(sheet && select.value && select.value !== 'none' ? { paper: select.value } : select.value);
      select.setAttribute('aria-label', label);
      return select;
    }
    const feet = id === 'halvyn.level.height' && system === 'imperial';
    // Heights stay in millimetres in the document: 2750 shows as 9.02 ft, and 9 ft typed in is
    // kept as 2743.2. The rounding touches the display alone until somebody changes the field.
    const input = make('input', { type: 'number', step: 'any', placeholder: t('dp.unset'), value: now === undefined ? '' : String(Math.round((Number(now) / (feet ? FOOT : 1)) * 100) / 100) });
    // An emptied field has NaN as its number, which becomes null and so unsets the policy.
    input.onchange = () => change(Number.isFinite(input.valueAsNumber) ? input.valueAsNumber * (feet ? FOOT : 1) : null);
    input.setAttribute('aria-label', label);
    return make('span', { className: 'unit-input' }, input, make('i', {}, feet ? 'ft' : 'mm'));
  };

  const said = make('p', { className: 'muted' });
  said.setAttribute('role', 'status');
  const say = (text: string) => (said.textContent = text);

  const save = () => {
    const address = URL.createObjectURL(new Blob([toFile(doc)], { type: 'application/json' }));
    make('a', { href: address, download: 'office-defaults.json' }).click();
    setTimeout(() => URL.revokeObjectURL(address), 10_000);
  };
  const load = () => {
    const input = make('input', { type: 'file', accept: '.json' });
    input.onchange = async () => {
      // The offered options count here, so a value from the file that the application doesn't list
      // ends up in `ignored`.
      const read = fromFile(await input.files?.[0]?.text(), { optionsOf });
      if (!read.ok) return say(t(`dp.file.${read.error}`));
      // The file replaces the whole document, with the office's name and the schedule policies,
      // and isn't merged into it.
      keep(read.doc);
      say([t('dp.file.read', { n: Object.keys(read.doc.policies).length }), read.ignored.length && t('dp.file.ignored', { n: read.ignored.length }), read.newer && t('dp.file.newer')].filter(Boolean).join(' '));
    };
    input.click();
  };

  let timer = 0;
  const disarm = () => {
    clearTimeout(timer);
    timer = 0;
    reset.textContent = t('dp.reset.app');
  };
  const reset = make('button', { type: 'button', className: 'button small quiet' }, t('dp.reset.app'));
  reset.onclick = () => {
    // The timer's number is also the state: zero means that this press only arms the button,
    // anything else that it is the second one in time.
    if (!timer) {
      timer = window.setTimeout(disarm, SURE);
      reset.textContent = t('dp.reset.again');
      return;
    }
    disarm();
    keep({ ...doc, policies: Object.fromEntries(Object.entries(doc.policies).filter(([id]) => !own.some((each) => each.id === id))) });
    say(t('dp.reset.app.done', { app: 'Halvyn' }));
  };
  api.onDeactivate(() => clearTimeout(timer));

  api.ui.settingsSection({
    id: 'policies',
    render(element) {
      element.dataset.dpApp = api.app.id;
      const office = make('input', { className: 'input', maxLength: 120 });
      office.onchange = () => keep(cleanDoc({ ...doc, office: office.value }).doc);
      const rows = make('div', { className: 'stack' });
      let drawn = false;
      paint = () => {
        if (!drawn) return;
        // Painting replaces the controls, which would drop the keyboard focus. The label names
        // policy and system, so it finds the new control that stands in for the old one.
        const focused = rows.contains(document.activeElement) ? document.activeElement?.getAttribute('aria-label') : null;
        office.value = doc.office;
        rows.replaceChildren(
          ...own.map((policy) => {
            const controls = policy.perSystem ? SYSTEMS.map((system) => make('label', { className: 'field' }, make('span', {}, t(`all.system.${system}`)), control(policy, system))) : [control(policy)];
            return make('div', { className: policy.perSystem ? 'field' : 'field row' }, make('span', {}, t(policy.id)), ...(policy.perSystem ? [make('div', { className: 'pair' }, ...controls)] : controls));
          }),
        );
        if (focused) rows.querySelector<HTMLElement>(`[aria-label="${CSS.escape(focused)}"]`)?.focus();
      };
      // made when somebody looks at it
      const fill = () => {
        const button = (text: string, run: () => void) => make('button', { type: 'button', className: 'button small', onclick: run }, text);
        element.append(
          make('p', { className: 'muted' }, t('dp.lead')),
          make('p', { className: 'muted' }, t('dp.app.hint', { app: 'Halvyn' })),
          make('label', { className: 'field row' }, make('span', {}, t('dp.office')), office),
          rows,
          make('div', { className: 'line' }, button(t('dp.file.import'), load), button(t('dp.file.export'), save), reset),
          said,
        );
        // Has to be set before painting, since `paint` returns at once while nothing is drawn.
        drawn = true;
        paint();
      };
      const sight = new IntersectionObserver(([{ isIntersecting }]) => {
        if (!isIntersecting) return;
        // Disconnected before filling, so that scrolling back doesn't append the content a second
        // time.
        sight.disconnect();
        fill();
      });
      sight.observe(element);
      api.onDeactivate(() => sight.disconnect());
    },
  });
}

/**
 * The properties are assigned to the element as DOM properties, hence `className` and `onclick`;
 * ARIA attributes are set by the callers with `setAttribute`.
 */
function make<K extends keyof HTMLElementTagNameMap>(tag: K, properties: Partial<HTMLElementTagNameMap[K]>, ...children: (Node | string)[]): HTMLElementTagNameMap[K] {
  const element = Object.assign(document.createElement(tag), properties);
  element.append(...children);
  return element;
}
