/// Asks the person for what a script needs before it runs. It stands over the page and is no dialog: the application
/// holds its commands back while a dialog is open, and the script could not draw.

import { make } from './dom';
import { type Answers, coerceInputs, type Field } from './headers';

type Translate = (key: string, values?: Record<string, unknown>) => string;

/// The answers, or null when the person changed their mind.
export function askInputs(t: Translate, title: string, fields: readonly Field[], last: Readonly<Record<string, unknown>> = {}, submit = t('run')): Promise<Answers | null> {
  // The promise waits until `close` runs, by a valid submit, the cancel button or Escape.
  return new Promise((done) => {
    const rows = fields.map((field) => {
      const { id, type, label, hint, choices, def } = field;
      // The last answer goes before the default. With `??` an earlier false or empty text still
      // counts as an answer.
      const now = last[id] ?? def;
      const control =
        type === 'choice'
          ? make('select', { className: 'select' }, ...choices.map((choice) => new Option(choice, choice, false, choice === now)))
          : type === 'bool'
            ? make('input', { type: 'checkbox', checked: now === true })
            : make('input', { className: 'input', type: 'text', value: String(now), inputMode: type === 'text' ? 'text' : 'decimal' });
      const fault = make('small', { className: 'scripts-fault' });
      fault.setAttribute('role', 'alert');
      const row = make('label', { className: type === 'bool' ? 'field row' : 'field' }, make('span', {}, label), control, ...(hint ? [make('small', {}, hint)] : []), fault);
      // Read when called, not now, so submitting sees what was typed. A checkbox must give
      // `checked`: its `value` is "on" even when unticked, which `coerceInputs` would take for
      // yes.
      return { id, row, fault, control, value: () => (control instanceof HTMLInputElement && type === 'bool' ? control.checked : control.value) };
    });
    const close = (answers: Answers | null) => {
      veil.remove();
      done(answers);
      (back as HTMLElement | null)?.focus?.();
    };
    // Taken before the form moves the focus, so that `close` can give it back.
    const back = document.activeElement;
    const cancel = make('button', { type: 'button', className: 'button', onclick: () => close(null) }, t('form.cancel'));
    const form = make('form', { className: 'panel stack scripts-form', noValidate: true }, make('b', {}, title), ...rows.map(({ row }) => row), make('div', { className: 'line' }, make('button', { type: 'submit', className: 'button primary' }, submit), cancel));
    form.setAttribute('aria-label', title);
    form.onsubmit = (event) => {
      // Without this the browser would submit the form itself and load a page.
      event.preventDefault();
      const { values, errors } = coerceInputs(fields, Object.fromEntries(rows.map(({ id, value }) => [id, value()])));
      // Goes over all rows, not just the faulty ones, so that a remark disappears once its field
      // is put right.
      for (const { id, fault, control } of rows) {
        const wrong = errors.find((error) => error.id === id);
        fault.textContent = wrong ? t(wrong.key, wrong.values) : '';
        control.setAttribute('aria-invalid', String(Boolean(wrong)));
      }
      // Errors come in the order of the fields, so the focus lands on the topmost faulty one and
      // the form stays open.
      if (!errors.length) close(values);
      else rows.find(({ id }) => id === errors[0].id)!.control.focus();
    };
    const veil = make('div', { className: 'scripts-veil' }, form);
    // keys are the form's alone while it is there
    veil.onkeydown = (event) => {
      event.stopPropagation();
      if (event.key === 'Escape') close(null);
      if (event.key !== 'Tab') return;
      const stops = [...form.querySelectorAll<HTMLElement>('input, select, button')];
      // Keeps Tab inside the form: from the last stop it goes to the first, and with Shift from
      // the first to the last. Between them the browser moves the focus.
      const [first, end] = event.shiftKey ? [stops[0], stops.at(-1)!] : [stops.at(-1)!, stops[0]];
      if (document.activeElement !== first) return;
      event.preventDefault();
      end.focus();
    };
    // Must come before `showPopover`, which throws for an element that isn't in the document.
    document.body.append(veil);
    veil.popover = 'manual'; // above everything else on the page
    veil.showPopover();
    const [first] = rows;
    // Without fields there is no row and nothing is focused here. A text is also selected, so
    // typing replaces the suggested value.
    first?.control.focus();
    if (first?.control instanceof HTMLInputElement) first.control.select();
  });
}
