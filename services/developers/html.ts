/*
 * Builds markup from template literals and escapes what isn't markup yet. `html` sends each value
 * through `markupOf`, which passes an `Html` as it is, joins lists and escapes the rest, so pieces
 * can be nested without being escaped twice.
 */
import { escaped } from '../http/html.ts'

/** Markup that was made by `html`. Whatever else is put into a template is escaped. */
export class Html {
  /**
   * Escapes nothing itself, so text from outside must go through `html` instead.
   */
  constructor(readonly markup: string) {}
}

type Content = Html | string | number | Content[]

export function html(template: TemplateStringsArray, ...contents: Content[]): Html {
  return new Html(String.raw({ raw: template }, ...contents.map(markupOf)))
}

export function section(heading: string, note: string, content: Content): Html {
  return html`<section><h2>${heading}</h2><p>${note}</p>${content}</section>`
}

export function table(heads: string[], rows: Content[][]): Html {
  // The heads are dropped as well when there are no rows.
  if (rows.length === 0) return html`<p><em>None yet.</em></p>`
  const body = rows.map(cells => html`<tr>${cells.map(cell => html`<td>${cell}</td>`)}</tr>`)
  return html`<table><tr>${heads.map(head => html`<th>${head}</th>`)}</tr>${body}</table>`
}

function markupOf(content: Content): string {
  if (content instanceof Html) return content.markup
  if (Array.isArray(content)) return content.map(markupOf).join('')
  return escaped(String(content))
}
