/// Builds the elements of a panel, and hands files to the person and back.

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

export function download(text: string, name: string, type: string): void {
  const address = URL.createObjectURL(new Blob([text], { type }));
  make('a', { href: address, download: name }).click();
  setTimeout(() => URL.revokeObjectURL(address), 5000);
}

/// Files that the person chooses. It never ends when they choose none.
export function pick(settings: Partial<HTMLInputElement>): Promise<File[]> {
  return new Promise((done) => {
    const input = make('input', { type: 'file', ...settings });
    input.onchange = () => done([...(input.files ?? [])]);
    input.click();
  });
}
