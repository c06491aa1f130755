/// By which method each analysis works, worded by the message table.

import { MESSAGES } from './messages';
import { method, type Method } from './shared/method';

export type { Method } from './shared/method';

/// The statement whose texts stand under "wjrisk.AREA.m.".
export function methodOf(area: 'file' | 'ft' | 'rbd' | 'quality' | 'rates' | 'weibull'): Method {
  const key = (part: string) => `wjrisk.${area}.m.${part}`;
  const notes = ['l1', 'l2', 'l3'].map(key).filter((note) => note in MESSAGES);
  return method({ key: key('name') }, { key: key('ref') }, notes.map((note) => ({ key: note })));
}
