/// Document blocks as a word-processor file (Office Open XML): a zip of XML parts.

import { zipSync } from 'fflate';
import { escaped } from '../../base/xml';
import { hasRtl, isRtl } from '../pdf/fonts/bidi';
import { plainText, type DocBlock, type DocRun } from './markdown';

const W = 'xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main"';
/**
 * Goes before each part when the zip is made; the encoding it names is the one that TextEncoder
 * writes.
 */
const HEAD = '<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\n';

/// Runs as they stand in a paragraph; what a run says of itself counts before what all have.
export function runs(list: readonly DocRun[], base: Omit<DocRun, 's'> = {}): string {
  return list
    .map((run) => {
      // The run is spread last, so that b: false in a run wins over b: true in base.
      const { s, b, i, code } = { ...base, ...run };
      const rtl = hasRtl(s);
      // Right-to-left text takes its boldness from w:bCs, not from w:b, so it gets both. The
      // elements stand in the order that the schema lists them.
      const look = `${code ? '<w:rFonts w:ascii="Courier New" w:hAnsi="Courier New" w:cs="Courier New"/>' : ''}${b ? `<w:b/>${rtl ? '<w:bCs/>' : ''}` : ''}${i ? '<w:i/>' : ''}${rtl ? '<w:rtl/>' : ''}`;
      // Without properties, look is empty and no w:rPr is written. Runs often begin or end with a
      // space, as in "A " before a bold word; xml:space keeps a word processor from dropping it.
      return `<w:r>${look && `<w:rPr>${look}</w:rPr>`}<w:t xml:space="preserve">${escaped(s)}</w:t></w:r>`;
    })
    .join('');
}

/**
 * props is ready-made XML for the paragraph's properties, and base is what all its runs have in
 * common, such as the bold of a table's head. The direction comes from the text of all runs
 * together.
 */
const paragraph = (list: readonly DocRun[], props = '', base?: Omit<DocRun, 's'>): string => {
  const own = props + (isRtl(plainText(list)) ? '<w:bidi/>' : '');
  return `<w:p>${own && `<w:pPr>${own}</w:pPr>`}${runs(list, base)}</w:p>`;
};

/**
 * Turns the blocks into the XML of the body first, since only that tells how many numbered lists
 * there are, then builds the other parts around it and zips them. size is width and height in
 * millimetres.
 */
export function docx(blocks: readonly DocBlock[], { size: [w, h] = [210, 297] as readonly [number, number], title = '' } = {}): Uint8Array<ArrayBuffer> {
  // A twip is 1/1440 of an inch, and an inch is 25.4 mm: a width of 210 mm becomes 11906.
  const twips = (mm: number) => Math.round((mm / 25.4) * 1440);
  // 44 mm are the left and right margins, 22 each, as they are set in page below. On a page 210
  // wide that leaves 166 mm, or 9411 twips.
  const wide = twips(w - 44);
  let lists = 0;
  const body = blocks.map((block): string => {
    switch (block.t) {
      case 'h':
        // Styles exist for the levels 1 to 6, so a deeper heading gets the sixth.
        return paragraph(block.runs, `<w:pStyle w:val="Heading${Math.min(6, block.level)}"/>`);
      case 'p':
        return paragraph(block.runs);
      case 'quote':
        return paragraph(block.runs, '<w:pStyle w:val="Quote"/>');
      case 'hr':
        // A rule is an empty paragraph with a line along its bottom.
        return '<w:p><w:pPr><w:pBdr><w:bottom w:val="single" w:sz="4" w:space="1" w:color="999999"/></w:pBdr></w:pPr></w:p>';
      case 'ul':
      case 'ol': {
        // Bullet lists share number 1. The first numbered list gets 2, the next one 3, and lists
        // ends up as how many there were; numberingXml defines the same numbers.
        const number = block.t === 'ul' ? 1 : 2 + lists++; // each numbered list begins at 1
        return block.items.map((item) => paragraph(item, `<w:pStyle w:val="ListParagraph"/><w:numPr><w:ilvl w:val="0"/><w:numId w:val="${number}"/></w:numPr>`)).join('');
      }
      case 'table': {
        // One right-to-left cell in the head is enough to put the first column at the right.
        const rtl = block.head.some((cell) => isRtl(plainText(cell))) ? '<w:bidiVisual/>' : '';
        // The 1 avoids a division by zero when the head has no cells. Three columns on a page 210
        // mm wide get 3137 twips each.
        const column = Math.floor(wide / Math.max(1, block.head.length));
        // The head decides how many cells a row has: missing ones are written empty, and surplus
        // ones are dropped. w:tblHeader repeats the head on each page that the table reaches.
        const row = (texts: readonly (readonly DocRun[])[], head: boolean) =>
          `<w:tr>${head ? '<w:trPr><w:tblHeader/></w:trPr>' : ''}${block.head.map((_, i) => `<w:tc><w:tcPr><w:tcW w:w="${column}" w:type="dxa"/></w:tcPr>${paragraph(texts[i] ?? [], `<w:spacing w:before="40" w:after="40"/>${block.align[i] === 'r' ? '<w:jc w:val="right"/>' : ''}`, head ? { b: true } : undefined)}</w:tc>`).join('')}</w:tr>`;
        // 5000 is in fiftieths of a percent, so the table takes the full width. The empty
        // paragraph after it keeps two tables in a row from running together.
        return `<w:tbl><w:tblPr><w:tblStyle w:val="Table"/>${rtl}<w:tblW w:w="5000" w:type="pct"/></w:tblPr><w:tblGrid>${block.head.map(() => `<w:gridCol w:w="${column}"/>`).join('')}</w:tblGrid>${row(block.head, true)}${block.rows.map((texts) => row(texts, false)).join('')}</w:tbl><w:p/>`;
      }
    }
  });
  const page = `<w:sectPr><w:pgSz w:w="${twips(w)}" w:h="${twips(h)}"/><w:pgMar w:top="${twips(20)}" w:right="${twips(22)}" w:bottom="${twips(22)}" w:left="${twips(22)}" w:header="708" w:footer="708" w:gutter="0"/></w:sectPr>`;
  // The names of the parts, the content types and the targets of the relationships have to agree;
  // whoever renames or adds a part has to change all three.
  const parts: Record<string, string> = {
    '[Content_Types].xml': `<Types xmlns="http://schemas.openxmlformats.org/package/2006/content-types"><Default Extension="rels" ContentType="application/vnd.openxmlformats-package.relationships+xml"/><Default Extension="xml" ContentType="application/xml"/><Override PartName="/word/document.xml" ContentType="application/vnd.openxmlformats-officedocument.wordprocessingml.document.main+xml"/><Override PartName="/word/styles.xml" ContentType="application/vnd.openxmlformats-officedocument.wordprocessingml.styles+xml"/><Override PartName="/word/numbering.xml" ContentType="application/vnd.openxmlformats-officedocument.wordprocessingml.numbering+xml"/><Override PartName="/docProps/core.xml" ContentType="application/vnd.openxmlformats-package.core-properties+xml"/></Types>`,
    '_rels/.rels': `<Relationships xmlns="http://schemas.openxmlformats.org/package/2006/relationships"><Relationship Id="r1" Type="http://schemas.openxmlformats.org/officeDocument/2006/relationships/officeDocument" Target="word/document.xml"/><Relationship Id="r2" Type="http://schemas.openxmlformats.org/package/2006/relationships/metadata/core-properties" Target="docProps/core.xml"/></Relationships>`,
    'docProps/core.xml': `<cp:coreProperties xmlns:cp="http://schemas.openxmlformats.org/package/2006/metadata/core-properties" xmlns:dc="http://purl.org/dc/elements/1.1/"><dc:title>${escaped(title)}</dc:title></cp:coreProperties>`,
    'word/_rels/document.xml.rels': `<Relationships xmlns="http://schemas.openxmlformats.org/package/2006/relationships"><Relationship Id="r1" Type="http://schemas.openxmlformats.org/officeDocument/2006/relationships/styles" Target="styles.xml"/><Relationship Id="r2" Type="http://schemas.openxmlformats.org/officeDocument/2006/relationships/numbering" Target="numbering.xml"/></Relationships>`,
    'word/document.xml': `<w:document ${W}><w:body>${body.join('')}${page}</w:body></w:document>`,
    'word/styles.xml': stylesXml(),
    'word/numbering.xml': numberingXml(lists),
  };
  return new Uint8Array(zipSync(Object.fromEntries(Object.entries(parts).map(([name, text]) => [name, new TextEncoder().encode(HEAD + text)]))));
}

/**
 * The ids given here are the ones that docx writes into paragraphs and tables, so both have to
 * change together.
 */
function stylesXml(): string {
  // Sizes are in half points, so 20 points become 40. The outline level counts from 0, and
  // w:keepNext holds a heading on the same page as the paragraph after it.
  const heading = (level: number, points: number) =>
    `<w:style w:type="paragraph" w:styleId="Heading${level}"><w:name w:val="heading ${level}"/><w:basedOn w:val="Normal"/><w:next w:val="Normal"/><w:pPr><w:keepNext/><w:spacing w:before="240" w:after="80"/><w:outlineLvl w:val="${level - 1}"/></w:pPr><w:rPr><w:b/><w:sz w:val="${points * 2}"/></w:rPr></w:style>`;
  // The size is in eighths of a point: 8 is one point, 2 a quarter.
  const edge = (side: string, size: number) => `<w:${side} w:val="single" w:sz="${size}" w:space="0" w:color="666666"/>`;
  return `<w:styles ${W}><w:docDefaults><w:rPrDefault><w:rPr><w:rFonts w:ascii="Arial" w:hAnsi="Arial" w:cs="Arial" w:eastAsia="Arial"/><w:sz w:val="20"/></w:rPr></w:rPrDefault><w:pPrDefault><w:pPr><w:spacing w:after="120" w:line="276" w:lineRule="auto"/></w:pPr></w:pPrDefault></w:docDefaults><w:style w:type="paragraph" w:default="1" w:styleId="Normal"><w:name w:val="Normal"/></w:style>${[20, 15, 13, 11, 10, 10].map((points, i) => heading(i + 1, points)).join('')}<w:style w:type="paragraph" w:styleId="Quote"><w:name w:val="Quote"/><w:basedOn w:val="Normal"/><w:pPr><w:ind w:left="340" w:right="340"/></w:pPr><w:rPr><w:i/></w:rPr></w:style><w:style w:type="paragraph" w:styleId="ListParagraph"><w:name w:val="List Paragraph"/><w:basedOn w:val="Normal"/><w:pPr><w:spacing w:after="40"/></w:pPr></w:style><w:style w:type="table" w:styleId="Table"><w:name w:val="Plain table"/><w:tblPr><w:tblBorders>${edge('top', 8)}${edge('bottom', 8)}${edge('insideH', 2)}</w:tblBorders><w:tblCellMar><w:left w:w="80" w:type="dxa"/><w:right w:w="80" w:type="dxa"/></w:tblCellMar></w:tblPr></w:style></w:styles>`;
}

function numberingXml(lists: number): string {
  // Only level 0 is defined, which is the one that docx gives to each list item.
  const level = (format: string, text: string) => `<w:lvl w:ilvl="0"><w:start w:val="1"/><w:numFmt w:val="${format}"/><w:lvlText w:val="${text}"/><w:lvlJc w:val="left"/><w:pPr><w:ind w:left="400" w:hanging="300"/></w:pPr></w:lvl>`;
  const kinds = `<w:abstractNum w:abstractNumId="0">${level('bullet', '•')}</w:abstractNum><w:abstractNum w:abstractNumId="1">${level('decimal', '%1.')}</w:abstractNum>`;
  // The numbers start at 2, as in docx. All these lists share one abstract definition and would go
  // on counting from one to the next without the override.
  const numbered = Array.from({ length: lists }, (_, i) => `<w:num w:numId="${i + 2}"><w:abstractNumId w:val="1"/><w:lvlOverride w:ilvl="0"><w:startOverride w:val="1"/></w:lvlOverride></w:num>`);
  return `<w:numbering ${W}>${kinds}<w:num w:numId="1"><w:abstractNumId w:val="0"/></w:num>${numbered.join('')}</w:numbering>`;
}
