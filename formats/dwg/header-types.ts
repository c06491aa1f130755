/// The types of header and dimension variables, and how the reader takes each.

import type { BitReader } from './bits/reader';
import { DataError } from './bits/reader';
import { msg } from './messages';
import type { HeaderValue } from './model';

export type HeaderType = 'B' | 'BS' | 'BL' | 'BLL' | 'BD' | 'RC' | 'RS' | 'RL' | 'TV' | 'T' | 'H' | 'HS' | 'CMC' | '3BD' | '2RD' | 'TD' | 'TS';

/// A handle (H) comes from `handles`, the stream of its own that R2007 and later have; HS from the data.
export function readVariable(r: BitReader, type: HeaderType, handles: BitReader = r): HeaderValue {
  switch (type) {
    case 'B':
    case 'BS':
    case 'BL':
    case 'BLL':
    case 'BD':
    case 'RC':
    case 'RS':
    case 'RL':
    case 'TV':
    case 'T':
    case 'CMC':
      return r[type]();
    case 'H':
      return handles.H().toString(16).toUpperCase();
    case 'HS':
      return r.H().toString(16).toUpperCase();
    case '3BD':
      return r.BD3();
    case '2RD':
      return r.RD2();
    case 'TD':
    case 'TS':
      return r.BL() + r.BL() / 86_400_000;
    default:
      throw new DataError(msg('wjdwg.err.header_type', { type }));
  }
}
