/// A large IFC file for measuring.

/// Rooms side by side. Each has a wall with a door under a sloping roof, a faceted bowl, a steel column and a
/// chair that all rooms share.
export function rooms(megabytes: number): Uint8Array {
  // The size is checked only before each room, so the last room runs past the limit. The extra
  // 100,000 bytes take that room and the closing lines.
  const out = new Uint8Array(megabytes * 1e6 + 1e5);
  const encoder = new TextEncoder();
  let at = 0;
  // encodeInto writes into what is left of the buffer, and the position moves on by the bytes
  // written. It would stop silently at the end of the buffer, so the spare room above matters.
  const add = (text: string): unknown => (at += encoder.encodeInto(text, out.subarray(at)).written);
  add(`ISO-10303-21;\nHEADER;\nFILE_DESCRIPTION((''),'2;1');\nFILE_NAME('','',(''),(''),'','','');\nFILE_SCHEMA(('IFC4'));\nENDSEC;\nDATA;
#1=IFCCARTESIANPOINT((0.,0.,0.));\n#2=IFCAXIS2PLACEMENT3D(#1,$,$);\n#3=IFCDIRECTION((0.,0.,1.));\n#4=IFCDIRECTION((.24253562503633297,0.,.97014250014533188));
#5=IFCCARTESIANPOINT((0.,0.,2.5));\n#6=IFCAXIS2PLACEMENT3D(#5,#4,$);\n#7=IFCPLANE(#6);\n#8=IFCHALFSPACESOLID(#7,.F.);
#9=IFCBLOCK(#2,.5,.5,.9);\n#10=IFCCSGSOLID(#9);\n#11=IFCSHAPEREPRESENTATION($,'Body','CSG',(#10));\n#12=IFCREPRESENTATIONMAP(#2,#11);\n`);
  // Ids start at 100, clear of the shared entities #1 to #12 in the header text.
  for (let id = 100, room = 0; at < megabytes * 1e6; room++) {
    const line = (text: string): number => {
      add(`#${id}=${text};\n`);
      return id++;
    };
    const product = (type: string, item: number, x: number, rest = '$,$'): number => {
      // Nested calls run from the inside out, so a point is written before the placement that
      // names it. Rooms stand 100 to a row: room 203 with x = 4 lands at 40, 18.
      const place = line(`IFCAXIS2PLACEMENT3D(#${line(`IFCCARTESIANPOINT((${x + (room % 100) * 12}.,${Math.floor(room / 100) * 9}.,0.))`)},$,$)`);
      const shape = line(`IFCPRODUCTDEFINITIONSHAPE($,$,(#${line(`IFCSHAPEREPRESENTATION($,'Body','SweptSolid',(#${item}))`)}))`);
      // The 22 digits are taken before the nested placement uses up that id. Each product uses ids
      // of its own, so no two get the same digits.
      return line(`${type}('${String(id).padStart(22, '0')}',$,'${type} ${room}',$,$,#${line(`IFCLOCALPLACEMENT($,#${place})`)},#${shape},${rest})`);
    };
    const block = (x: number, y: number, z: number): number => line(`IFCEXTRUDEDAREASOLID(#${line(`IFCRECTANGLEPROFILEDEF(.AREA.,$,$,${x},${y})`)},#2,#3,${z})`);
    const wall = product('IFCWALL', line(`IFCBOOLEANCLIPPINGRESULT(.DIFFERENCE.,#${block(5, 0.2, 3)},#8)`), 0);
    line(`IFCRELVOIDSELEMENT('${String(id).padStart(22, '0')}',$,$,$,#${wall},#${product('IFCOPENINGELEMENT', block(1, 0.2, 2.1), 0)})`);
    product('IFCCOLUMN', line(`IFCEXTRUDEDAREASOLID(#${line('IFCISHAPEPROFILEDEF(.AREA.,$,$,.2,.2,.009,.015,.018,$,$)')},#2,#3,3.)`), 4);
    product('IFCFURNITURE', line(`IFCMAPPEDITEM(#12,#${line('IFCCARTESIANTRANSFORMATIONOPERATOR3D($,$,#1,$,$)')})`), 6);
    product('IFCSANITARYTERMINAL', bowl(line), 8);
  }
  add('ENDSEC;\nEND-ISO-10303-21;\n');
  return out.subarray(0, at);
}

/// Half a ball of flat faces.
function bowl(line: (text: string) => number): number {
  const [around, up] = [24, 8];
  const point = (i: number, j: number): number => {
    const [a, b] = [(2 * Math.PI * i) / around, (Math.PI * j) / up / 2];
    // toFixed keeps a decimal point in every number and avoids exponents for the tiny values that
    // cosines leave near zero.
    return line(`IFCCARTESIANPOINT((${[Math.cos(a) * Math.cos(b), Math.sin(a) * Math.cos(b), Math.sin(b)].map((v) => v.toFixed(12)).join()}))`);
  };
  const rows = Array.from({ length: up }, (_, j) => Array.from({ length: around }, (__, i) => point(i, j)));
  // All the uppermost triangles share this one point; a full row here would be 24 points in the
  // same place.
  const top = point(0, up);
  const face = (ring: number[]): string =>
    `#${line(`IFCFACE((#${line(`IFCFACEOUTERBOUND(#${line(`IFCPOLYLOOP((${ring.map((p) => `#${p}`).join()}))`)},.T.)`)}))`)}`;
  // The rings run anticlockwise seen from above, so the lowest is reversed to make the flat face
  // look down and out of the solid.
  const faces = [face([...rows[0]].reverse())];
  for (let i = 0; i < around; i++) {
    // The last segment joins the first again: after 23 comes 0, which closes the shell.
    const k = (i + 1) % around;
    for (let j = 0; j + 1 < up; j++) faces.push(face([rows[j][i], rows[j][k], rows[j + 1][k], rows[j + 1][i]]));
    faces.push(face([rows[up - 1][i], rows[up - 1][k], top]));
  }
  return line(`IFCFACETEDBREP(#${line(`IFCCLOSEDSHELL((${faces.join()}))`)})`);
}
