/// Elements of the panel, from a tag, attributes and children.

type Child = Node | string | number | null | undefined | false;

/**
 * These draw no text box, so `el` leaves the class `input` off them.
 */
const BARE = new Set(['checkbox', 'radio', 'range', 'file', 'color', 'hidden', 'button', 'submit']);

export function el<K extends keyof HTMLElementTagNameMap>(tag: K, attributes: Record<string, unknown> = {}, ...children: (Child | Child[])[]): HTMLElementTagNameMap[K] {
  const element = document.createElement(tag);
  for (const [name, value] of Object.entries(attributes)) {
    // A function under an `on…` name becomes a listener, `onClick` and `onclick` alike. False,
    // null and undefined leave the attribute out and true writes it empty, so `disabled: false`
    // gives a control that works.
    if (name === 'className') element.className = String(value);
    else if (name.startsWith('on') && typeof value === 'function') element.addEventListener(name.slice(2).toLowerCase(), value as EventListener);
    else if (value !== false && value !== null && value !== undefined) element.setAttribute(name, value === true ? '' : String(value));
  }
  if (tag === 'select') element.classList.add('select');
  if (tag === 'textarea' || (tag === 'input' && !BARE.has(String(attributes.type ?? 'text')))) element.classList.add('input');
  // The tests are spelled out because a plain truth test would also drop the number 0, which is to
  // appear as "0".
  element.append(...children.flat().filter((child): child is Node | string | number => child !== null && child !== undefined && child !== false && child !== '').map((child) => (typeof child === 'number' ? String(child) : child)));
  return element;
}
