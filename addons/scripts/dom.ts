/// Builds the panel's elements.

export function make<K extends keyof HTMLElementTagNameMap>(tag: K, properties: Partial<HTMLElementTagNameMap[K]> = {}, ...children: (Node | string)[]): HTMLElementTagNameMap[K] {
  const element = Object.assign(document.createElement(tag), properties);
  element.append(...children);
  return element;
}

/// A small button that shows what it does by a picture, and says it to who points at it.
export function iconButton(icon: SVGSVGElement | null | undefined, label: string, run: () => void): HTMLButtonElement {
  const button = make('button', { type: 'button', className: 'icon-button', title: label, onclick: run }, icon ?? label);
  button.setAttribute('aria-label', label);
  return button;
}
