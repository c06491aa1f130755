/// Builds page elements: h('button', { class: 'button', onclick: save }, icon('check'), 'Save').
/// Names with a dash and `class`, `role`, `for`, `style` become attributes, all others are properties.

export type Child = Node | string | number | false | null | undefined | Child[];

export type Props<E> = {
  [K in Exclude<keyof E, 'style'>]?: E[K] | null;
} & {
  class?: string;
  for?: string;
  style?: string;
  [attribute: `data-${string}` | `aria-${string}`]: string | number | boolean | null | undefined;
};

export function h<K extends keyof HTMLElementTagNameMap>(
  tag: K,
  props?: Props<HTMLElementTagNameMap[K]> | null,
  ...children: Child[]
): HTMLElementTagNameMap[K] {
  const element = document.createElement(tag);
  for (const [name, value] of Object.entries(props ?? {})) {
    // Null and undefined leave a name out, but false goes through: `aria-expanded: false` becomes
    // the text "false".
    if (value === undefined || value === null) continue;
    if (name.includes('-') || ATTRIBUTES.has(name)) element.setAttribute(name, String(value));
    else Object.assign(element, { [name]: value });
  }
  // Children come after the properties, so a `value` among a select's props finds no options yet
  // and has to be set later.
  append(element, children);
  return element;
}

/**
 * `list` is here because an input's property of that name is read-only, and assigning to it would
 * throw.
 */
const ATTRIBUTES = new Set(['class', 'for', 'list', 'role', 'style']);

/**
 * Lists may be nested to any depth. The number 0 is shown, unlike false, and strings become text,
 * never markup.
 */
function append(element: HTMLElement, children: Child[]): void {
  for (const child of children) {
    if (Array.isArray(child)) append(element, child);
    else if (child !== null && child !== undefined && child !== false) element.append(child instanceof Node ? child : String(child));
  }
}
