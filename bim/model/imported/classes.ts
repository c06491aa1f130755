/// The elements of one kind, however the file spells their class.

import type { IfcAPI } from '../../ifc/api';
import type { LoadedModel } from '../types';

/// Classes that count as another though a schema doesn't derive them from it.
export const SUB: Readonly<Record<string, readonly string[]>> = {
  IFCWALL: ['IFCWALLSTANDARDCASE', 'IFCWALLELEMENTEDCASE'],
  IFCDOOR: ['IFCDOORSTANDARDCASE'],
  IFCWINDOW: ['IFCWINDOWSTANDARDCASE'],
  IFCOPENINGELEMENT: ['IFCOPENINGSTANDARDCASE', 'IFCVOIDINGFEATURE'],
};

/// Line numbers of a class, its subclasses and its standard-case forms, rising. Upper-case name.
export function listOf(api: IfcAPI, mid: number, model: Pick<LoadedModel, 'classOf'>, type: string): number[] {
  const file = api.file(mid);
  const ids = new Set([...file.ofType(type, true), ...file.ofType(type), ...(SUB[type] ?? []).flatMap((each) => file.ofType(each))]);
  const forms = new Set([type, `${type}STANDARDCASE`, `${type}ELEMENTEDCASE`]);
  const fits = new Map<string, boolean>(); // there are few classes and many elements
  for (const [id, cls] of model.classOf) {
    let fit = fits.get(cls);
    if (fit === undefined) fits.set(cls, (fit = forms.has(cls.toUpperCase())));
    if (fit && file.has(id)) ids.add(id);
  }
  return [...ids].sort((a, b) => a - b);
}
