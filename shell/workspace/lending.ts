/// Elements that stand elsewhere for a while. They are moved, never copied, so that their state and their
/// listeners stay with them, and they go home last first: then even neighbours that were lent one after
/// the other find their old order.

export interface Lender {
  lend(element: Element, to: Element): void;
  giveBack(element: Element): void;
  giveAllBack(): void;
}

export function createLender(): Lender {
  // a mark keeps the element's place, whatever happens around it meanwhile
  const lent: { element: Element; home: Comment }[] = [];
  const back = ({ element, home }: { element: Element; home: Comment }) => {
    if (home.parentNode) home.replaceWith(element);
    else element.remove();
  };
  return {
    lend(element, to) {
      if (!lent.some((each) => each.element === element)) {
        const home = document.createComment('lent');
        element.before(home);
        lent.push({ element, home });
      }
      to.append(element);
    },
    giveBack(element) {
      const at = lent.findIndex((each) => each.element === element);
      if (at >= 0) lent.splice(at, 1).forEach(back);
    },
    giveAllBack() {
      for (const each of lent.splice(0).reverse()) back(each);
    },
  };
}
