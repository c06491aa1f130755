/// Clean-up as a value: whoever registers something gets back the function that takes it away again.

export type Dispose = () => void;

/// One clean-up for several. They run last first, once; one that throws does not keep the others.
export function dispose(...parts: (Dispose | void | null | undefined)[]): Dispose {
  let left = parts.filter((part): part is Dispose => typeof part === 'function');
  return () => {
    const now = left.reverse();
    left = [];
    let failure: unknown;
    for (const part of now) {
      try {
        part();
      } catch (error) {
        failure ??= error;
      }
    }
    if (failure !== undefined) throw failure;
  };
}
