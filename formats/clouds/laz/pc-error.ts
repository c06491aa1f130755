/// A failure of the point-cloud codecs: a code that callers can tell apart, and the values that explain it.

import { Refusal } from '../../../base/refusal';

export class PcError extends Refusal {
  override name = 'PcError';

  constructor(
    readonly code: string,
    readonly values: Record<string, unknown> = {},
  ) {
    super(`pc.error.${code}`, values);
  }
}
