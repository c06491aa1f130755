/// Issues as they travel between programs: a topic with its comments and the views that show it.

import { sha256 } from '../../base/sha256';
import type { XmlNode } from '../../base/xml';

export type Vec3 = [x: number, y: number, z: number];

/// In the world of the IFC files: metres, Z up.
export interface BcfCamera {
  kind: 'perspective';
  viewPoint: Vec3;
  direction: Vec3;
  up: Vec3;
  fov: number; // degrees
}

export interface ClippingPlane {
  location: Vec3;
  direction: Vec3;
}

export interface BcfViewpoint {
  guid: string;
  camera: BcfCamera | null;
  selection: readonly string[]; // GlobalIds
  visibility: { defaultVisible: boolean; exceptions: readonly string[] };
  clipping: readonly ClippingPlane[];
  snapshot: Uint8Array | null; // a PNG or JPEG picture
}

export interface BcfComment {
  guid?: string;
  author: string;
  date: string;
  text: string;
  modifiedAuthor?: string;
  modified?: string;
  viewpoint?: string; // GUID
}

export interface DocumentReference {
  guid?: string;
  documentGuid?: string; // of a document that the file carries
  url?: string;
  description?: string;
  external?: boolean; // false for a document that the file carries
}

/// What a topic held that has no field here. It is written back as it came.
export interface Kept {
  snippet?: XmlNode;
  stage?: string;
  nodes?: XmlNode[];
  extensions?: string; // the extensions file beside it
}

export interface BcfTopic {
  guid: string;
  title: string;
  description: string;
  type: string;
  status: string;
  priority?: string;
  labels: readonly string[];
  assignedTo?: string;
  dueDate?: string;
  author: string;
  created: string;
  modifiedAuthor?: string;
  modified?: string;
  comments: readonly BcfComment[];
  viewpoints: readonly BcfViewpoint[];
  documents?: readonly DocumentReference[];
  kept?: Kept;
}

/// The IFC file that the issues are about.
export interface ModelFile {
  name: string;
  ifcProject?: string;
  ifcSpatial?: string;
  date?: string | null;
  reference?: string;
  external?: boolean;
}

export type BcfVersion = '2.1' | '3.0';

export const newGuid = (): string => crypto.randomUUID();

const GUID = /^[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}$/i;
/// A GUID names a folder and files, so nothing else may stand for one.
export const isGuid = (text: string): boolean => GUID.test(text);

/// A GUID that stands for a text, the same each time. A foreign one that can't name a folder is known again by it.
export function guidFrom(text: string): string {
  const hex = sha256(new TextEncoder().encode(text));
  return [hex.slice(0, 8), hex.slice(8, 12), `5${hex.slice(13, 16)}`, `8${hex.slice(17, 20)}`, hex.slice(20, 32)].join('-');
}
