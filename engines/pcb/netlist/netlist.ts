/// What a board is built from: parts with their footprints, and the nets that join their pins.

import { isRecord } from '../board/read';
import type { CodeProblem } from '../checks/clean';

export interface NetlistPart {
  ref: string;
  footprint: string;
  value: string;
  part: string;
  kind?: string; // the circuit part type, when the netlist comes from a circuit
}

export interface Netlist {
  name: string;
  parts: NetlistPart[];
  nets: { name: string; pins: string[] }[]; // a pin is the part's reference, a colon and the pad number
}

const NAME = 60;
const WORD = 160;

/// Keeps what a board can be built from. A second part of one reference, a pin of no part and a pin that another
/// net has already are left out and reported; nets of one name become one.
export function cleanNetlist(input: unknown): { netlist: Netlist | null; problems: CodeProblem[] } {
  const problems: CodeProblem[] = [];
  if (!isRecord(input)) return { netlist: null, problems: [{ code: 'netlist.format' }] };
  const list = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);

  const parts = new Map<string, NetlistPart>();
  for (const entry of list(input.parts)) {
    const [ref, footprint] = isRecord(entry) ? [word(entry.ref), word(entry.footprint)] : ['', ''];
    if (!isRecord(entry) || !ref || !footprint) problems.push({ code: 'netlist.part', key: ref });
    else if (parts.has(ref)) problems.push({ code: 'netlist.twice', key: ref });
    else parts.set(ref, { ref, footprint, value: word(entry.value), part: word(entry.part), ...(word(entry.kind) && { kind: word(entry.kind) }) });
  }

  const nets = new Map<string, string[]>();
  const taken = new Set<string>();
  for (const entry of list(input.nets)) {
    const name = isRecord(entry) ? word(entry.name) : '';
    if (!isRecord(entry) || !name) {
      problems.push({ code: 'netlist.net' });
      continue;
    }
    const pins = nets.get(name) ?? [];
    nets.set(name, pins);
    for (const pin of list(entry.pins).map(word)) {
      const { ref, pad } = splitPin(pin);
      if (!pad || !parts.has(ref)) problems.push({ code: 'netlist.pin', key: pin });
      else if (taken.has(pin)) problems.push({ code: 'netlist.pin-twice', key: pin });
      else pins.push(pin);
      taken.add(pin);
    }
  }
  const netlist = { name: word(input.name).slice(0, NAME) || 'board', parts: [...parts.values()], nets: [...nets].map(([name, pins]) => ({ name, pins })) };
  return { netlist, problems };
}

/// A pin at its last colon, since a reference may hold one.
export function splitPin(pin: string): { ref: string; pad: string } {
  const colon = pin.lastIndexOf(':');
  return { ref: pin.slice(0, Math.max(0, colon)), pad: colon < 0 ? '' : pin.slice(colon + 1) };
}

/// One line of text without blanks around it.
function word(value: unknown): string {
  if (typeof value !== 'string' && typeof value !== 'number') return '';
  return String(value).replace(/\p{Cc}+/gu, ' ').trim().slice(0, WORD);
}
