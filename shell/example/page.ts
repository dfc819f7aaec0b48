// The example's preload: it draws one button for each ability.

import type { PageLink } from '../../lib/pure/wire/page-link.ts'
import { button, element } from '../in-page/element.ts'

declare const pageLink: PageLink

// The buttons go into the body, which doesn't exist yet when a preload starts.
addEventListener('DOMContentLoaded', async () => {
  const output = element('pre', { role: 'status' })
  const tryOut = async (name: string) => {
    // `catch(String)` turns a failure into text, so it's printed like a result. An ability that
    // returns nothing prints `undefined`.
    output.textContent = `${name}: ${JSON.stringify(await pageLink.invoke('try', name).catch(String))}`
  }
  const names = (await pageLink.invoke('abilities')) as string[]
  document.body.append(...names.map(name => button(name, () => void tryOut(name))), output)
  pageLink.on('told', text => output.replaceChildren(String(text)))
})
