/// A form that is drawn anew after each change must not take the field away in which the person types already.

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
