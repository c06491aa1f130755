/// Typed arrays for shapes. There are tens of thousands of them, and threads that each ask the system for memory
/// wait for one another most of the time. So all but the large ones are windows on arrays that many share: they
/// come filled with zeros and are nobody else's, but their `buffer` holds more than they do.

type Numbers = Float64Array | Float32Array | Uint32Array | Int32Array | Uint8Array;

const SHARED = 2 ** 16; // numbers in an array that is shared

function cutting<T extends Numbers>(make: (length: number) => T): (length: number) => T {
  let whole = make(0);
  let used = 0;
  return (length) => {
    if (length > SHARED / 4) return make(length);
    if (used + length > whole.length) {
      whole = make(SHARED);
      used = 0;
    }
    used += length;
    return whole.subarray(used - length, used) as T;
  };
}

export const doubles = cutting((length) => new Float64Array(length));
export const floats = cutting((length) => new Float32Array(length));
export const wholes = cutting((length) => new Uint32Array(length));
export const integers = cutting((length) => new Int32Array(length));
export const marks = cutting((length) => new Uint8Array(length));
