/// Prints a table of the page on its own, through a frame that nobody sees.

const STYLE = 'body{font:10pt system-ui,sans-serif;margin:12mm}h1{font-size:14pt}table{border-collapse:collapse;width:100%}th,td{border:1px solid #999;padding:1mm 2mm;text-align:left}tr{break-inside:avoid}';

export function printPage(title: string, table: HTMLTableElement | null): void {
  if (!table) return;
  const frame = document.createElement('iframe');
  frame.style.cssText = 'position:fixed;left:-300mm;width:210mm;height:297mm';
  document.body.append(frame);
  const page = frame.contentDocument!;
  const make = (name: string, text = '') => Object.assign(page.createElement(name), { textContent: text });
  // built from texts: names out of the model never become markup
  const copy = make('table');
  for (const row of table.rows) {
    if (row.closest('tfoot')?.querySelector('input')) continue; // where new rows are typed
    const cells = [...row.cells].map((cell) => ({ cell, text: cell.querySelector('select')?.selectedOptions[0]?.text ?? cell.querySelector('input')?.value ?? cell.textContent ?? '' }));
    if (!cells.some(({ text }) => text)) continue;
    const line = make('tr');
    line.append(...cells.map(({ cell, text }) => Object.assign(make(cell.tagName.toLowerCase(), text), { colSpan: cell.colSpan })));
    copy.append(line);
  }
  page.title = title;
  page.head.append(make('style', STYLE));
  page.body.append(make('h1', title), copy);
  const end = () => frame.remove();
  frame.contentWindow!.addEventListener('afterprint', () => setTimeout(end, 500));
  setTimeout(end, 60_000);
  frame.contentWindow!.print();
}
