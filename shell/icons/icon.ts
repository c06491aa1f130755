/// The suite's one icon set: outlines of 1.5 px on a grid of 24, drawn in the colour of the text beside
/// them. An icon is decoration: the control around it carries the label.

import { drawings } from './drawings';

/// The icon of a name, or an empty frame of the same size when there is none.
export function icon(name: string, size?: 'small' | 'large'): SVGSVGElement {
  const frame = document.createElementNS('http://www.w3.org/2000/svg', 'svg');
  frame.setAttribute('viewBox', '0 0 24 24');
  frame.setAttribute('class', size ? `icon ${size}` : 'icon');
  frame.setAttribute('aria-hidden', 'true');
  if (Object.hasOwn(drawings, name)) frame.innerHTML = drawings[name];
  return frame;
}

/// Names icons that the code computes, so that the build takes their drawings in.
export function iconNames<const T extends string>(...names: T[]): T[] {
  return names;
}

/// Fills the placeholders of some markup: every element with `data-wjic="name"` gets its icon.
export function fillIcons(root: ParentNode): void {
  for (const place of root.querySelectorAll<HTMLElement>('[data-wjic]')) {
    place.replaceChildren(icon(place.dataset.wjic ?? ''));
  }
}

declare global {
  var wjIconSet: { node(name: string): SVGSVGElement | null } | undefined;
}
globalThis.wjIconSet = { node: (name) => (Object.hasOwn(drawings, name) ? icon(name) : null) };
