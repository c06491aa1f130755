/// What changes when a manufacturer's product takes the place of a piece: its size, and connections that it lacks or has
/// in another size.

import { compareSides, type SwapDiff } from '../../library/swap-check';
import type { Built, EquipmentPort } from './built';

export type ProductDiff = SwapDiff | { what: 'missing'; port: EquipmentPort; used: boolean } | { what: 'port'; port: EquipmentPort; to: EquipmentPort; used: boolean };

const SAME = 1; // mm

/// `used` are the names of the connections that something is joined to.
export function compareProduct(before: Built, product: Built, used: ReadonlySet<string>): ProductDiff[] {
  const side = ({ w, d, h }: Built) => ({ name: '', cls: '', w, d, h, elec: {}, plumb: {} });
  const left = [...product.ports];
  const take = (found: EquipmentPort | undefined) => (found ? left.splice(left.indexOf(found), 1)[0] : undefined);
  const ports = before.ports.flatMap((port): ProductDiff[] => {
    const alike = left.filter(({ kind, system, direction }) => kind === port.kind && system === port.system && direction === port.direction);
    const other = take(alike.find(({ name }) => name === port.name) ?? alike[0]);
    if (!other) return [{ what: 'missing', port, used: used.has(port.name) }];
    const same = port.nominal && other.nominal ? port.nominal === other.nominal : port.shape === other.shape && Math.abs(port.size - other.size) <= SAME && Math.abs((port.h ?? port.size) - (other.h ?? other.size)) <= SAME;
    return same ? [] : [{ what: 'port', port, to: other, used: used.has(port.name) }];
  });
  return [...compareSides(side(before), side(product)), ...ports];
}
