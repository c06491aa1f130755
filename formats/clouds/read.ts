/// Reads point clouds: LAS and LAZ, E57, PLY, PCD, PTX and points as text. A file is never read whole, and a
/// cloud keeps at most a budget of its points.
///
///   const info = await readCloudInfo(file);
///   const cloud = await loadCloud(file, info, { budget, signal, progress });

import { refuse } from '../../base/refusal';
import { bytesOf, type Reading } from './bytes';
import { LIMITS, type CloudFile, type CloudInfo, type CloudKind, type LoadedCloud, type LoadOptions } from './cloud';
import { readE57Info, scanE57 } from './e57';
import { Keeper } from './keeper';
import { readLasInfo, scanLas } from './las';
import { nativeFormat } from './native';
import { readPcdInfo, scanPcd } from './pcd';
import { readPlyInfo, scanPly } from './ply';
import { readPtxInfo, scanPtx } from './ptx';
import { readTextInfo, scanText } from './text';

export type { CloudFile, CloudInfo, CloudKind, CloudNote, LoadedCloud, LoadOptions } from './cloud';
export { LIMITS } from './cloud';

const BUDGET = 2_000_000;
const LEAST_BUDGET = 1000;
const MB = 1024 ** 2;

/// File name endings of clouds, without their point.
export const CLOUD_ENDINGS: Readonly<Record<string, CloudKind>> = {
  las: 'las', laz: 'las', e57: 'e57', ply: 'ply', pcd: 'pcd', ptx: 'ptx', pts: 'xyz', xyz: 'xyz', xyzrgb: 'xyz', asc: 'xyz', txt: 'xyz', csv: 'xyz',
};

const ending = (name: string): string => /\.([^.]*)$/.exec(name)?.[1].toLowerCase() ?? '';

const READERS: Record<CloudKind, { info(file: CloudFile): Promise<Partial<CloudInfo>>; scan(file: CloudFile, info: CloudInfo, keeper: Keeper, reading: Reading): Promise<number> }> = {
  las: { info: readLasInfo, scan: (file, info, keeper, reading) => scanLas(file, info.las!, keeper, reading) },
  e57: { info: readE57Info, scan: (file, _, keeper, reading) => scanE57(file, keeper, reading) },
  ply: { info: readPlyInfo, scan: (file, _, keeper, reading) => scanPly(file, keeper, reading) },
  pcd: { info: readPcdInfo, scan: (file, _, keeper, reading) => scanPcd(file, keeper, reading) },
  ptx: { info: readPtxInfo, scan: (file, _, keeper, reading) => scanPtx(file, keeper, reading) },
  xyz: { info: readTextInfo, scan: (file, _, keeper, reading) => scanText(file, keeper, reading) },
};

/// The kind of a file by its first bytes, else by its name; null for what is no cloud.
export function sniffCloud(name: string, head?: Uint8Array | ArrayBuffer | null): CloudKind | null {
  const start = head ? new TextDecoder('latin1').decode(head instanceof Uint8Array ? head.subarray(0, 16) : head.slice(0, 16)) : '';
  if (start.startsWith('LASF')) return 'las';
  if (start.startsWith('ASTM-E57')) return 'e57';
  if (/^ply[\n\r]/.test(start)) return 'ply';
  if (/^(# \.PCD|VERSION 0?\.7)/.test(start)) return 'pcd';
  const kind = ending(name);
  return Object.hasOwn(CLOUD_ENDINGS, kind) ? CLOUD_ENDINGS[kind] : null;
}

export async function readCloudInfo(file: CloudFile): Promise<CloudInfo> {
  const { name, size } = file;
  const head = await bytesOf(file, 0, 16);
  const native = nativeFormat(name, head);
  if (native) refuse('pc.native.short', { name, format: native.name, native: native.id });
  const kind = sniffCloud(name, head) ?? refuse('pc.not_cloud', { name });
  const most = kind === 'e57' ? LIMITS.e57Bytes : LIMITS.fileBytes;
  if (size > most) refuse(kind === 'e57' ? 'pc.e57.too_big' : 'pc.too_big', { name, mb: Math.round(size / MB), max: Math.round(most / MB) });
  const found = await READERS[kind].info(file).catch((error) => damaged(name, error));
  return {
    name,
    size,
    kind,
    count: 0,
    estimate: false,
    color: false,
    intensity: false,
    classes: false,
    ...found,
    unit: found.unit ?? 'm',
    zUnit: found.zUnit ?? found.unit ?? 'm',
    unstated: (['unit', 'zUnit'] as const).filter((name) => !found[name]),
    notes: found.notes ?? [],
  };
}

/// Numbers that lead out of the file or make no sense mean that it is damaged. Other errors stay what they are.
function damaged(name: string, error: unknown): never {
  if (error instanceof RangeError || error instanceof SyntaxError) refuse('pc.broken', { name });
  throw error;
}

export async function loadCloud(file: CloudFile, info: CloudInfo, { budget = BUDGET, signal, progress }: LoadOptions = {}): Promise<LoadedCloud> {
  const most = Math.max(LEAST_BUDGET, Math.min(Math.floor(budget) || BUDGET, LIMITS.budget));
  const { count, color, intensity, classes } = info;
  const keeper = new Keeper(most, count ? most / count : 1, { color, intensity, classes }, count || undefined);
  const read = await READERS[info.kind].scan(file, info, keeper, { signal, progress }).catch((error) => damaged(file.name, error));
  if (!keeper.n) refuse('pc.empty', { name: file.name });
  // a text may count its points otherwise
  const cut = info.cut || (!info.estimate && info.kind !== 'xyz' && read < info.count);
  return keeper.finish({ ...info, notes: [...info.notes, ...(cut ? [{ key: 'pc.cut' }] : [])] }, read);
}
