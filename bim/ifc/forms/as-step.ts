/// The STEP text behind whatever form an IFC file comes in: as it is, zipped, as ifcXML or as IFCX. The form
/// is told by how the file begins, since names lie.

import { unzipSync } from 'fflate';
import type { IfcxIssue } from './ifcx/file';
import { ifcxToStep } from './ifcx/open';
import { ifcxmlToStep, type XmlIssue } from './ifcxml';
import { apart } from './worker-call';

export type StepForm = { form: 'ifc'; bytes: Uint8Array } | { form: 'ifcxml'; bytes: Uint8Array; issues: XmlIssue[] } | { form: 'ifcx'; bytes: Uint8Array; issues: IfcxIssue[] };

export type Resolve = (uri: string) => Promise<string | null | undefined>;

const LARGEST = 2 ** 31; // bytes that a packed file may grow to

type Form = StepForm['form'] | 'zip';

export function formOf(bytes: Uint8Array): Form {
  if (bytes[0] === 0x50 && bytes[1] === 0x4b && bytes[2] === 3) return 'zip';
  const head = new TextDecoder('latin1').decode(bytes.subarray(0, 64)).replace(/^(\xef\xbb\xbf|\xff\xfe|\xfe\xff)/, '').replaceAll('\0', '').trimStart();
  return head.startsWith('<') ? 'ifcxml' : head.startsWith('{') ? 'ifcx' : 'ifc';
}

/// Other forms are read in a worker. `resolve` fetches what an IFCX file imports; with it, the reading happens
/// here. It fails when there is no model in the file.
export async function asStep(bytes: Uint8Array, resolve?: Resolve): Promise<StepForm> {
  if (formOf(bytes) === 'ifc') return { form: 'ifc', bytes };
  return resolve ? readForm(bytes, resolve) : apart('step', { bytes }, () => readForm(bytes));
}

export async function readForm(bytes: Uint8Array, resolve?: Resolve): Promise<StepForm> {
  switch (formOf(bytes)) {
    case 'zip':
      return readForm(unpacked(bytes), resolve);
    case 'ifcxml': {
      const { text, issues } = ifcxmlToStep(bytes);
      return { form: 'ifcxml', bytes: new TextEncoder().encode(text), issues };
    }
    case 'ifcx': {
      const { text, issues } = await ifcxToStep(new TextDecoder().decode(bytes), { resolve });
      return { form: 'ifcx', bytes: new TextEncoder().encode(text), issues };
    }
  }
  return { form: 'ifc', bytes };
}

/// The largest model in a zip.
function unpacked(bytes: Uint8Array): Uint8Array {
  let best = { name: '', size: -1 };
  const isModel = (name: string) => /\.(ifc|ifcxml|ifcx|xml)$/i.test(name) && !name.startsWith('__MACOSX/');
  unzipSync(bytes, {
    filter: ({ name, originalSize }) => {
      if (isModel(name) && originalSize > best.size && originalSize < LARGEST) best = { name, size: originalSize };
      return false;
    },
  });
  const found = best.size < 0 ? undefined : unzipSync(bytes, { filter: ({ name }) => name === best.name })[best.name];
  if (!found) throw new Error('There is no IFC model in the zip file');
  return found;
}
