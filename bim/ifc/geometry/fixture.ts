/// Small IFC files for tests: the data lines are written out, the rest is filled in.

import { IfcFile } from '../model';

export function ifcFile(lines: string, schema = 'IFC4X3_ADD2'): IfcFile {
  const text = `ISO-10303-21;\nHEADER;\nFILE_DESCRIPTION((''),'2;1');\nFILE_NAME('','',(''),(''),'','','');\nFILE_SCHEMA(('${schema}'));\nENDSEC;\nDATA;\n${lines.trim()}\nENDSEC;\nEND-ISO-10303-21;\n`;
  return new IfcFile(new TextEncoder().encode(text));
}
