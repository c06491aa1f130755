/// The classes section: the types that a drawing lists itself, numbered from 500 on.

import { DataError } from './bits/reader';
import { openSection } from './header';
import type { ClassRecord } from './model';
import type { ReadContext } from './records/record';

/// The entries up to the first that cannot be read.
export function readClasses(section: Uint8Array, ctx: ReadContext): ClassRecord[] {
  const classes: ClassRecord[] = [];
  try {
    const { r } = openSection(section, ctx);
    if (ctx.ver >= 18) {
      r.BS(); // highest class number
      r.RC();
      r.RC();
      r.B();
    }
    while (r.left >= 16) {
      const entry = { num: r.BS(), proxy: r.BS() & 0xffff, app: r.TV(), cpp: r.TV(), dxf: r.TV() };
      r.B(); // was a zombie
      const entity = r.BS() === 0x1f2;
      let count = 0;
      if (ctx.ver >= 18) {
        count = r.BL();
        for (let i = 0; i < 4; i++) r.BL(); // versions
      }
      classes.push({ ...entry, entity, count });
    }
  } catch (error) {
    if (!(error instanceof DataError)) throw error;
  }
  return classes;
}
