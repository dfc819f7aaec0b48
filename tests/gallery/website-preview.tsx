/*
 * Shows the embedded web preview on a fixed address, and answers its bridge requests with a page
 * state that stays at loading.
 */
import { EmbeddedWebPreview } from '../../renderer/previews/index.ts'
import { Section } from '../../renderer/ui/index.ts'
import type { FakeDesktop } from '../support/window/fake-desktop.ts'

/** Here no page is laid over the window, so each one is loading for ever. */
export function serveWebsitePreview(fake: FakeDesktop): FakeDesktop {
  return fake.answer('vrd:browser-preview', request => {
    // Other requests get null and push no state.
    if (request.kind !== 'open' || request.target.kind !== 'website') return null
    const page = { id: request.id, url: request.target.url, title: '', loading: true, back: true, forward: false }
    // Pushed under the id from the request, and before the handler returns its null: the page
    // state travels by this event, not in the answer.
    fake.push('vrd:browser-preview-state', { ...page, resourceFailures: [], resourceFailuresTruncated: false })
    return null
  })
}

export function WebsitePreview() {
  return (
    <Section heading="网站预览">
      <div className="gallery-frame">
        <EmbeddedWebPreview target={{ kind: 'website', url: 'https://example.org/protocols' }} onFile={() => {}} />
      </div>
    </Section>
  )
}
