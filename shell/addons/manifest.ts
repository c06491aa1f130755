/// Whether a manifest can be used here. The ids of everything that add-ons register follow the same few patterns.

import { isRecord } from '../../base/tool-dispatcher';
import type { AddonManifest } from './api';

/// The version of the API in `api.ts`. It rises when members are added; none is ever taken away.
export const API_VERSION = 1;

export const ADDON_ID = /^(?=.{1,40}$)[a-z][a-z0-9]*(?:[.-][a-z0-9]+)*$/;
/// Ids that add-ons give their sections, commands and files.
export const SAFE_ID = /^[a-z0-9][a-z0-9-]{0,40}$/;
/// A file inside an add-on: plain names, joined by "/".
export const FILE_PATH = /^(?=.{1,200}$)[\w@+][\w.@+ ()-]*(?:\/[\w@+][\w.@+ ()-]*)*$/;

export type ManifestFault = 'manifest' | 'id' | 'name' | 'version' | 'entry' | 'help' | 'app' | 'api';

export type ManifestCheck = { ok: true; manifest: AddonManifest; reason: ''; detail: '' } | { ok: false; manifest: Partial<AddonManifest> | null; reason: ManifestFault; detail: string };

export function checkManifest(raw: unknown, { app, apiVersion }: { app: string; apiVersion: number }): ManifestCheck {
  if (!isRecord(raw)) return { ok: false, manifest: null, reason: 'manifest', detail: '' };
  const no = (reason: ManifestFault, detail: unknown = ''): ManifestCheck => ({ ok: false, manifest: raw as Partial<AddonManifest>, reason, detail: typeof detail === 'string' || typeof detail === 'number' ? String(detail).slice(0, 80) : '' });
  const { id, name, version, entry, api, apps, help } = raw;
  if (typeof id !== 'string' || !ADDON_ID.test(id)) return no('id', id);
  if (typeof name !== 'string' || !name.trim() || name.length > 80) return no('name', name);
  if (typeof version !== 'string' || !/^[\w.+-]{1,40}$/.test(version)) return no('version', version);
  if (typeof entry !== 'string' || !FILE_PATH.test(entry)) return no('entry', entry);
  if (help !== undefined && (typeof help !== 'string' || !FILE_PATH.test(help))) return no('help', help);
  if (apps !== undefined && !(Array.isArray(apps) && apps.includes(app))) return no('app', Array.isArray(apps) ? apps.join(', ') : '');
  if (typeof api !== 'number' || !(api >= 1) || api > apiVersion) return no('api', api);
  return { ok: true, manifest: raw as unknown as AddonManifest, reason: '', detail: '' };
}

