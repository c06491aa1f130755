/// Bytes as text, for models that are stored or sent as such.

export function base64(bytes: Uint8Array): string {
  const runs: string[] = [];
  for (let i = 0; i < bytes.length; i += RUN) runs.push(btoa(String.fromCharCode(...bytes.subarray(i, i + RUN))));
  return runs.join('');
}
const RUN = 6144; // a multiple of 3, so that only the last run is filled up

export function fromBase64(text: string): Uint8Array {
  const characters = atob(text);
  const bytes = new Uint8Array(characters.length);
  for (let i = 0; i < bytes.length; i++) bytes[i] = characters.charCodeAt(i);
  return bytes;
}
