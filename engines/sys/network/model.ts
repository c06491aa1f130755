/// A physical network as a person builds it: elements between named nodes. Mistakes pile up in `errors`, so that all
/// of them can be shown at once.

import { msg } from '../messages';
import { TYPES, type Domain, type Element, type NodeName } from './elements';
import { isGround, System, type Part } from './system';

/**
 * Testing `ok` narrows the type: a system is there only when no error was found.
 */
export type CompiledNetwork = { ok: true; system: System; errors: string[] } | { ok: false; system: null; errors: string[] };

export class Model {
  readonly elements: (Element & { id: string })[] = [];
  readonly errors: string[] = [];

  /**
   * A refused element isn't kept and so doesn't count towards the next default id: after two kept
   * elements a faulty "Warp" is Warp3, and an R added next is R3.
   */
  add(e: Element): this {
    const id = e.id ?? `${e.type}${this.elements.length + 1}`;
    if (!Object.hasOwn(TYPES, e.type)) this.errors.push(msg('blockdiagram.m.model.unknown_element_type', { id, type: e.type }));
    else if (this.elements.some((element) => element.id === id)) this.errors.push(msg('blockdiagram.m.model.id_used_twice', { id }));
    else this.elements.push({ ...e, id });
    return this;
  }

  compile(): CompiledNetwork {
    // A copy, so that compiling the same model again doesn't report its own findings twice.
    const errors = [...this.errors];
    const nodes = new Map<string, { index: number; domain: Domain }>();
    const number = (name: NodeName, domain: Domain, id: string): number => {
      if (isGround(name)) return -1;
      const key = String(name);
      const known = nodes.get(key);
      // `set` returns the map with the new node already in it, so size − 1 is the index just
      // given, 0 for the first.
      if (!known) return nodes.set(key, { index: nodes.size, domain }).size - 1;
      if (known.domain !== domain) {
        errors.push(msg('blockdiagram.m.model.node_is_but_this_element', { id, key, nodeDom: known.domain, dom: domain }));
      }
      return known.index;
    };
    const parts = this.elements.map((element): Part => {
      const { id, type, ic = 0, amp = 0, freq = 0, phase = 0 } = element;
      const { kind, domain, other, value: name, inverse, usual } = TYPES[type];
      const given = Number(element[name] ?? usual ?? NaN);
      const source = kind === 'V' || kind === 'J';
      // Sources may be zero or negative. Others divide by their size or store with it, so zero is
      // refused; only two-sided ones may be negative, which reverses their ratio.
      if (!(Number.isFinite(given) && (source || given > 0 || (given < 0 && other)))) {
        errors.push(msg('blockdiagram.m.model.value', { id, name, value: String(element[name]) }));
      }
      if (![ic, amp, freq, phase].every(Number.isFinite)) errors.push(msg('blockdiagram.m.model.figures', { id }));
      const [a, b] = [number(element.a, domain, id), number(element.b, domain, id)];
      const second = other && { a2: number(element.a2, other, id), b2: number(element.b2, other, id) };
      // A spring of k = 50 becomes a store of size 0.02.
      return { id, kind, a, b, ...second, branch: -1, value: inverse ? 1 / given : given, ic, amp, freq, phase };
    });
    if (errors.length) return { ok: false, system: null, errors };
    // Own unknowns come after all nodes, so they can be numbered only once every element has named
    // its nodes.
    let next = nodes.size;
    for (const part of parts) if ('CLVX'.includes(part.kind)) part.branch = next++;
    return { ok: true, system: new System([...nodes.keys()], parts), errors };
  }
}
