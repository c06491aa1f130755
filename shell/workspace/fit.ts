/// Hides what does not fit into a row, the last first, and never cuts anything off. What must stay is
/// named by `keeps`. `rest` is the button behind which the hidden ones are found; it shows only with them.

export function fitRow(row: HTMLElement, items: HTMLElement[], keeps: (item: HTMLElement) => boolean, rest?: HTMLElement): void {
  for (const item of items) item.hidden = false;
  if (rest) rest.hidden = true;
  for (const item of [...items].reverse()) {
    if (row.scrollWidth <= row.clientWidth + 1) return;
    if (rest) rest.hidden = false;
    if (!keeps(item)) item.hidden = true;
  }
}
