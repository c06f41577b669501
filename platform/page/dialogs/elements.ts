/** Outlines on a square of 16. */
const ICONS = {
  up: 'M8 13V3M3.5 7.5 8 3l4.5 4.5',
  home: 'M2.5 7.2 8 2.5l5.5 4.7v6.3h-3.75v-4h-3.5v4H2.5z',
  folder: 'M1.75 3.25h4.25l1.5 1.75h6.75v7.75H1.75z',
  file: 'M3.75 1.75h5.25l3.25 3.25v9.25h-8.5zM9 1.75V5h3.25',
  question: 'M8 1.5a6.5 6.5 0 1 0 0 13 6.5 6.5 0 0 0 0-13M6.2 6.3a1.8 1.8 0 1 1 2.6 1.6c-.5.3-.8.6-.8 1.2M8 11.2v.1',
  warning: 'M8 2l6.5 11.5h-13zM8 6.5v3M8 11.4v.1',
};

/** Texts become text nodes: nothing that a dialog shows is ever read as markup. */
export function element<Tag extends keyof HTMLElementTagNameMap>(
  tag: Tag,
  properties: Partial<HTMLElementTagNameMap[Tag]> = {},
  ...children: (Node | string | false | undefined)[]
): HTMLElementTagNameMap[Tag] {
  const created = Object.assign(document.createElement(tag), properties);
  created.append(...children.filter((child) => child !== false && child !== undefined));
  return created;
}

export function icon(name: keyof typeof ICONS): SVGElement {
  const svg = document.createElementNS('http://www.w3.org/2000/svg', 'svg');
  svg.setAttribute('viewBox', '0 0 16 16');
  svg.setAttribute('class', name);
  svg.ariaHidden = 'true';
  svg.appendChild(document.createElementNS(svg.namespaceURI, 'path')).setAttribute('d', ICONS[name]);
  return svg;
}

export function textField(label: string, value = ''): HTMLInputElement {
  return element('input', { ariaLabel: label, value, spellcheck: false, autocomplete: 'off' });
}

/** A button that decides: no script can press it, nor the second half of a double click that was meant for something else. */
export function answerButton(label: string, answer: () => void): HTMLButtonElement {
  return element('button', { onclick: ({ isTrusted, detail }) => isTrusted && detail < 2 && answer() }, label);
}
