/// Scanning and saving IFC text, against a bare loop over the same bytes and a plain copy of them.

import { IfcFile } from '../bim/ifc/model';
import { scanStep } from '../bim/ifc/step-try';
import { timed } from './tools/timed';

/// Text such as building programs write: mostly points, loops, faces, and now and then a named element.
function sample(megabytes: number): Uint8Array {
  const lines: string[] = [];
  let size = 0;
  for (let id = 1; size < megabytes * 1e6; id += 6) {
    const x = (id * 37) % 9973;
    const text =
      `#${id}=IFCCARTESIANPOINT((${x}.25,-${x / 8},${(x * 7) % 3000}.));\n#${id + 1}=IFCCARTESIANPOINT((0.,${x}.,1.E-2));\n` +
      `#${id + 2}=IFCPOLYLOOP((#${id},#${id + 1},#${id}));\n#${id + 3}=IFCFACEOUTERBOUND(#${id + 2},.T.);\n#${id + 4}=IFCFACE((#${id + 3}));\n` +
      `#${id + 5}=IFCWALLSTANDARDCASE('2O2Fr$t4X7Zf8NOew3FL${x}',#1,'Basic Wall:Exterior - Brick:${id}',$,'Wall',#${id},#${id + 4},'${id}');\n`;
    lines.push(text);
    size += text.length;
  }
  return new TextEncoder().encode(
    `ISO-10303-21;\nHEADER;\nFILE_DESCRIPTION((''),'2;1');\nFILE_NAME('','',(''),(''),'','','');\nFILE_SCHEMA(('IFC4'));\nENDSEC;\nDATA;\n${lines.join('')}ENDSEC;\nEND-ISO-10303-21;\n`,
  );
}

/// How much longer one thing takes than another. Both run in turns, so that what else the machine does
/// disturbs them alike.
function ratio(work: () => unknown, against: () => unknown, rounds = 7): number {
  let [a, b] = [Infinity, Infinity];
  for (let i = 0; i < rounds; i++) {
    a = Math.min(a, timed(work, 1));
    b = Math.min(b, timed(against, 1));
  }
  console.log(a.toFixed(1), b.toFixed(1));
  return a / b;
}

export default function measure(): Record<string, number> {
  const bytes = sample(40);
  const small = bytes.slice(0, 4e6);
  const bare = () => {
    let count = 0;
    for (let i = 0; i < bytes.length; i++) if (bytes[i] === 59) count++;
    return count;
  };
  const scanning = {
    'scan, against a bare loop over the bytes': ratio(() => scanStep(bytes), bare),
    'scan per MB, 40 MB against 4 MB': ratio(() => scanStep(bytes), () => scanStep(small)) / 10,
  };
  const file = new IfcFile(bytes);
  const { ix, tables } = file;
  const held = [bytes, ix.ids, ix.starts, ix.ends, ix.types, tables.slots, tables.sorted, tables.typeStarts].reduce((sum, array) => sum + (array?.buffer.byteLength ?? 0), 0);

  const [wall] = file.ofType('IFCWALLSTANDARDCASE');
  const look = (of: IfcFile) => of.inverse('IFCFACE', 'Bounds').get(wall);
  look(file);
  const edited = () => {
    file.set(wall, 'IFCWALLSTANDARDCASE', [...file.params(wall)!]);
    look(file);
  };
  return {
    ...scanning,
    'save untouched, against a copy': ratio(() => file.save(), () => bytes.slice()),
    'memory after opening, against the file': held / bytes.length,
    'relation look-up after an edit, against the first': ratio(edited, () => look(new IfcFile(bytes, ix)), 3),
  };
}
