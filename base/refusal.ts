/// A refusal: why something the person asked for is not done. It changes nothing; whoever started the work
/// shows the text of its key, filled with its values, on the status line.

export class Refusal extends Error {
  override name = 'Refusal';

  constructor(
    readonly key: string,
    readonly fill?: Record<string, unknown>,
  ) {
    super(key);
  }
}

export function refuse(key: string, fill?: Record<string, unknown>): never {
  throw new Refusal(key, fill);
}
