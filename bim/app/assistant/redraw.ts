/// Draws a section anew and leaves the keyboard where it was: on the control in the same place.
export function redraw(container: HTMLElement, ...content: (Node | string)[]): void {
  const controls = () => [...container.querySelectorAll<HTMLElement>('input, button')];
  const at = controls().indexOf(document.activeElement as HTMLElement);
  container.replaceChildren(...content);
  if (at >= 0) (controls()[at] ?? controls().at(-1))?.focus();
}
