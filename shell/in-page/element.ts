/**
 * Makes elements from DOM properties, hence `className` and not `class`, and appends strings as
 * text, so markup in a label shows as typed.
 */
type Child = Node | string

export function element<Tag extends keyof HTMLElementTagNameMap>(
  tag: Tag,
  properties: Partial<HTMLElementTagNameMap[Tag]> = {},
  ...children: Child[]
): HTMLElementTagNameMap[Tag] {
  const made = Object.assign(document.createElement(tag), properties)
  made.append(...children)
  return made
}

/** A button that only a person can press: the clicks that scripts make aren't trusted. */
export function button(label: string, press: () => void, properties?: Partial<HTMLButtonElement>): HTMLButtonElement {
  // A button's default type would submit the form around it, such as the path chooser's.
  const made = element('button', { type: 'button', ...properties }, label)
  made.addEventListener('click', event => event.isTrusted && press())
  return made
}

export function styleSheet(css: string): CSSStyleSheet {
  const sheet = new CSSStyleSheet()
  sheet.replaceSync(css)
  return sheet
}
