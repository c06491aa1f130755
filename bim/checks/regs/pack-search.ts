/// Finding packs and rules by words and by trade.

import type { ListedPack, Rule } from '../../../engines/regulations';

/// The first word of a rule tells its trade.
export const TRADES: Record<string, readonly string[]> = { stair: ['stair', 'ramp'], room: ['room', 'hall'], egress: ['door', 'escape'], elec: ['elec', 'alarm'], found: ['found'], frame: ['frame'], energy: ['energy'] };
const plain = (text: string): string => text.normalize('NFD').replace(/\p{M}/gu, '').toLowerCase();

export interface PackSearch {
  words: string;
  trade: string;
}

/// The rules of a pack that a search shows, or null when it hides the pack.
export function keepPack({ name, id, edition, jurisdiction, rules }: ListedPack, { words, trade }: PackSearch): { rules: Rule[]; open: boolean } | null {
  const all = Object.values(rules);
  const asked = plain(words).split(/\s+/).filter(Boolean);
  const own = trade ? all.filter((rule) => TRADES[trade]?.includes(rule.id.split('.')[0])) : all;
  if (!asked.length && !trade) return { rules: all, open: false };
  if (!own.length) return null;
  const text = plain([name, id, edition, jurisdiction.name, jurisdiction.region, jurisdiction.country].join(' '));
  if (asked.every((word) => text.includes(word))) return { rules: own, open: !!trade && !asked.length };
  const found = own.filter((rule) => {
    const about = plain([rule.label, rule.clause, rule.id, rule.note].join(' '));
    return asked.some((word) => about.includes(word)) && asked.every((word) => text.includes(word) || about.includes(word));
  });
  return found.length ? { rules: found, open: true } : null;
}
