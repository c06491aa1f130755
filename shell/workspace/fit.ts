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

/// How far each group of a row folds so that all have room: `widths[fold][group]`. The last ones fold first, each as
/// little as will do; what then has room again unfolds, the first ones first.
export function foldsFor(widths: readonly (readonly number[])[], room: number): number[] {
  const folds = widths[0].map(() => 0);
  const left = (group = -1, fold = 0) => room + 0.5 - folds.reduce((sum, each, at) => sum + widths[at === group ? fold : each][at], 0);
  for (let fold = 1; fold < widths.length; fold++) {
    for (let at = folds.length - 1; at >= 0 && left() < 0; at--) if (widths[fold][at] < widths[folds[at]][at]) folds[at] = fold;
  }
  for (const at of folds.keys()) {
    const less = widths.findIndex((_, fold) => left(at, fold) >= 0);
    if (less >= 0 && less < folds[at]) folds[at] = less;
  }
  return folds;
}
