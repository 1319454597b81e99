/**
 * Finds the page's elements, shows or hides them and passes values out as prefixed JSON lines; an
 * id that the page lacks throws at once.
 */
export const byId = <E extends HTMLElement = HTMLElement>(id: string): E => {
  const element = document.getElementById(id);
  if (!element) throw new Error(`The page has no element "${id}".`);
  return element as E;
};

export const show = (element: HTMLElement, shown: boolean): void => {
  element.hidden = !shown;
};

/** The page's only way to the core. */
export const tell = (prefix: string, body: unknown): void => console.info(prefix + JSON.stringify(body));
