/// Formats that only the programs of a scanner's maker read. They are known by their names, so that the person
/// is told what to export instead.

export interface NativeFormat {
  id: string;
  name: string; // as the person knows it
}

export const NATIVE_ENDINGS = /\.(rcp|rcs|fls|lsproj|lgs|lgsx|ptg|zfs|zfprj|rdbx|rxp|tzf|tzs|pod|clr|cl3)$/i;

/// By the name; a file that begins as a readable cloud is that, whatever it is called.
export function nativeFormat(name: string, head: Uint8Array): NativeFormat | null {
  if (/^(LASF|ASTM-E57|ply[\r\n]|# \.PCD)/.test(new TextDecoder('latin1').decode(head))) return null;
  const ending = NATIVE_ENDINGS.exec(name)?.[1];
  return ending ? { id: ending.toLowerCase(), name: ending.toUpperCase() } : null;
}
