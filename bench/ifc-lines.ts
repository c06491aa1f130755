/// Scanning and saving IFC text, against a bare loop over the same bytes and a plain copy of them.

import { IfcFile } from '../bim/ifc/model';
import { scanStep } from '../bim/ifc/step';
import { timed } from './tools/timed';

/// Text such as building programs write: mostly points, loops, faces, and now and then a named element.
function sample(megabytes: number): Uint8Array {
  const lines: string[] = [];
  let size = 0;
  // Ids step by six because each round writes six lines, from #id to #id+5, which point only to
  // each other and to #1. The text is plain ASCII, so its length in characters is also its length
  // in bytes; the loop ends with the first group that passes the limit.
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

export default function measure(): Record<string, number> {
  const bytes = sample(40);
  // Cut at a fixed byte and not at the end of a line, so this text has no closing ENDSEC for its
  // data.
  const small = bytes.slice(0, 4e6);
  const bare = timed(() => {
    let count = 0;
    for (let i = 0; i < bytes.length; i++) if (bytes[i] === 59) count++;
    return count;
  });
  const scan = timed(() => scanStep(bytes));
  const scanSmall = timed(() => scanStep(small));
  const file = new IfcFile(bytes);
  const copy = timed(() => bytes.slice());
  // Has to run before the edit further down, as it stands for saving a file that nobody has
  // changed.
  const save = timed(() => file.save());
  const { ix } = file;
  const held = bytes.length + ix.ids.byteLength * 2 + ix.starts.byteLength + ix.ends.byteLength + ix.types.byteLength;

  const [wall] = file.ofType('IFCWALLSTANDARDCASE');
  // A new file for each run, so that none has answered this question before; handing over ix keeps
  // the scan out of the time.
  const first = timed(() => new IfcFile(bytes, ix).inverse('IFCFACE', 'Bounds'));
  // The first look-up in this file is made outside the timing, so that what follows measures only
  // what an edit brings with it.
  file.inverse('IFCFACE', 'Bounds');
  const after = timed(() => {
    // The wall gets its own parameters back, so the content stays the same however often this
    // runs.
    file.set(wall, 'IFCWALLSTANDARDCASE', file.params(wall)!);
    file.inverse('IFCFACE', 'Bounds');
  });
  // The large text has ten times the bytes, hence the division by 10: 200 ms against 20 ms gives
  // 200 / 10 / 20 = 1, which means that the time per MB doesn't grow.
  return {
    'scan, against a bare loop over the bytes': scan / bare,
    'scan per MB, 40 MB against 4 MB': scan / 10 / scanSmall,
    'save untouched, against a copy': save / copy,
    'memory after opening, against the file': held / bytes.length,
    'relation look-up after an edit, against the first': after / first,
  };
}
