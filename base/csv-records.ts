/// Tables from the outside world with the line on which each row begins, so that a person can be told where a fault is.

export interface CsvRecord {
  cells: string[];
  line: number; // from 1
}

/// Rows of a delimited text. A quote opens a quoted cell only at the cell's beginning; inside, two quotes stand for one
/// and line breaks belong to the cell. Rows of blank cells are left out; reading ends after `most` rows.
export function csvRecords(given: string, delimiter = ',', most = Infinity): CsvRecord[] {
  const text = given.startsWith('\ufeff') ? given.slice(1) : given;
  const rows: CsvRecord[] = [];
  let [cells, cell, line, begun]: [string[], string, number, number] = [[], '', 1, 1];
  let state: 'start' | 'plain' | 'quoted' | 'closed' = 'start';
  const end = () => {
    cells.push(cell);
    if (cells.some((each) => each.trim())) rows.push({ cells, line: begun });
    [cells, cell, state] = [[], '', 'start'];
  };
  for (let at = 0; at < text.length && rows.length < most; at++) {
    const letter = text[at];
    const breaks = letter === '\n' || (letter === '\r' && text[at + 1] !== '\n');
    if (state === 'quoted') {
      if (letter === '"' && text[at + 1] === '"') cell += text[++at];
      else if (letter === '"') state = 'closed';
      else cell += letter;
    } else if (letter === delimiter) {
      cells.push(cell);
      [cell, state] = ['', 'start'];
    } else if (breaks) end();
    else if (letter === '"' && state === 'start') state = 'quoted';
    else if (letter !== '\r') {
      cell += letter;
      if (state === 'start') state = 'plain';
    }
    if (breaks) {
      line++;
      if (state === 'start' && !cells.length && !cell) begun = line;
    }
  }
  if (rows.length < most && (cells.length || cell)) end();
  return rows;
}
