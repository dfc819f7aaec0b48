import { element } from '../element.ts'

/** The input never joins the document, so the page's scripts can't find it and fill it themselves. */
export function chooseFiles(accept: string, multiple: boolean): Promise<File[]> {
  const input = element('input', { type: 'file', accept, multiple })
  return new Promise(resolve => {
    input.onchange = () => resolve([...(input.files ?? [])])
    input.oncancel = () => resolve([])
    input.click()
  })
}
