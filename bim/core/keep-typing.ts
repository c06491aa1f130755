/// Forms that write each change at once and are drawn anew after it. The person types on meanwhile, and loses
/// neither the field nor a change.

type Control = HTMLInputElement | HTMLTextAreaElement | HTMLSelectElement;

/// Call it before the drawing; what it gives puts the focus and a half-typed text back. Fields carry their name
/// in `data-field`; `otherwise` gets the focus when none had it.
export function keepTyping(form: HTMLElement, otherwise = ''): () => void {
  const active = document.activeElement;
  const before = form.contains(active) && (active as HTMLElement).dataset.field ? (active as Control) : null;
  const name = before?.dataset.field ?? otherwise;
  const typed = before && !(before instanceof HTMLSelectElement) && before.value !== before.defaultValue ? before.value : null;
  const caret = before && 'selectionStart' in before ? before.selectionStart : null;
  return () => {
    const control = name ? [...form.querySelectorAll<Control>('[data-field]')].find((each) => each.dataset.field === name) : undefined;
    control?.focus({ preventScroll: true });
    if (!control || control instanceof HTMLSelectElement) return;
    if (typed !== null && typed !== control.value) control.value = typed;
    if (caret !== null && control.selectionStart !== null) control.setSelectionRange(caret, caret);
  };
}

/// Calls when a field has got another value. A date says so with every digit of its year: while one is typed, this
/// waits for Enter or until the person goes on.
export function onNewValue(field: HTMLInputElement | HTMLTextAreaElement, done: () => void): void {
  let typing = false;
  field.onchange = () => {
    if (!typing) done();
  };
  if (field.type !== 'date') return;
  const end = () => {
    if (typing && field.value !== field.defaultValue) done();
    typing = false;
  };
  field.onpointerdown = () => {
    typing = false; // a day picked from the calendar counts at once
  };
  field.onkeydown = ({ key }) => {
    typing = true;
    if (key === 'Enter') end();
  };
  field.onblur = end;
}

/// Changes one after the other, each when the one before is written and shown.
export function inTurn(): <T>(change: () => T | Promise<T>) => Promise<T> {
  let last: Promise<unknown> = Promise.resolve();
  return (change) => {
    const next = last.then(change);
    last = next.catch(() => {});
    return next;
  };
}
