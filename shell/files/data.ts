/// What a caller may hand over to be written, and the two forms that writers need.

export type FileData = Uint8Array | ArrayBufferView | ArrayBuffer | Blob | string;

const ANY_TYPE = 'application/octet-stream';

/// The bytes. Those that are in memory already are not copied.
export async function toBytes(data: FileData | null | undefined): Promise<Uint8Array> {
  if (data === null || data === undefined) return new Uint8Array();
  if (data instanceof Uint8Array) return data;
  if (ArrayBuffer.isView(data)) return new Uint8Array(data.buffer, data.byteOffset, data.byteLength);
  if (data instanceof ArrayBuffer) return new Uint8Array(data);
  if (data instanceof Blob) return new Uint8Array(await data.arrayBuffer());
  if (typeof data === 'string') return new TextEncoder().encode(data);
  throw notData();
}

export function toBlob(data: FileData, type = ANY_TYPE): Blob {
  if (data instanceof Blob) return data;
  if (typeof data === 'string') return new Blob([data], { type: type === ANY_TYPE ? 'text/plain' : type });
  if (ArrayBuffer.isView(data) || data instanceof ArrayBuffer) return new Blob([data as BlobPart], { type });
  throw notData();
}

export function sizeOf(data: FileData): number {
  if (typeof data === 'string') return new TextEncoder().encode(data).length;
  return data instanceof Blob ? data.size : data.byteLength;
}

const notData = () => new TypeError('host: only bytes, a buffer, a blob or text can be written.');
