/// Bytes that come in parts.

export function joinBytes(parts: readonly Uint8Array[]): Uint8Array<ArrayBuffer> {
  const all = new Uint8Array(parts.reduce((sum, part) => sum + part.length, 0));
  let at = 0;
  for (const part of parts) {
    all.set(part, at);
    at += part.length;
  }
  return all;
}

/// All that a stream gives, or null as soon as that is more than `most` bytes.
export async function readBytes(stream: ReadableStream<Uint8Array>, most = Infinity): Promise<Uint8Array<ArrayBuffer> | null> {
  const reader = stream.getReader();
  const parts: Uint8Array[] = [];
  let size = 0;
  for (let step = await reader.read(); !step.done; step = await reader.read()) {
    size += step.value.length;
    if (size > most) {
      void reader.cancel().catch(() => {});
      return null;
    }
    parts.push(step.value);
  }
  return joinBytes(parts);
}

/// The body of an answer, or null when it is longer than `most` bytes. One that says so itself is not read.
export async function readAnswer({ headers, body }: Pick<Response, 'headers' | 'body'>, most: number): Promise<Uint8Array<ArrayBuffer> | null> {
  if (!body) return new Uint8Array();
  if (!(Number(headers.get('content-length')) > most)) return readBytes(body, most);
  void body.cancel().catch(() => {});
  return null;
}
