/*
 * Gives tests a running page store over a fake desktop and a drive held in memory. The real
 * DriveApi object is used, but its `list`, `node` and `usage` are replaced by spies. The first two
 * read the caller's `nodes` array at each call, so a change made between two calls shows in the
 * next answer. The remembered view has to be in session storage before the page store is built on
 * it.
 */
import { onTestFinished, vi } from 'vitest'
import type { DriveNode } from '../../../common/drive/index.ts'
import { FakeDesktop } from '../../../tests/support/window/fake-desktop.ts'
import { DesktopRequestError } from '../../base/index.ts'
import { aPageOn, pass } from '../../base/page.fixture.ts'
import { DriveApi } from '../nodes/drive-api.ts'
import type { DriveView } from '../view/drive-view.ts'
import { DrivePageStore } from './drive-page-store.ts'

const pageSize = 2

export function aNode(id: string, more: Partial<DriveNode> = {}): DriveNode {
  const rights = { effective_permission: 'manage', acl_revision: '1' } as const
  return { id, name: id, kind: 'file', parent_id: null, size_bytes: 1, updated_at: '', ...rights, ...more }
}

export const aRefusal = (code: string) =>
  new DesktopRequestError(code, 'HTTP_409', { status: 409, data: { detail: { code } } })

interface PageOptions {
  nodes?: DriveNode[]
  view?: Partial<DriveView>
}

/** The page's stores, started, over a drive that lists two nodes a page. Tests change `nodes` in place. */
export async function aDrivePage({ nodes = [], view }: PageOptions = {}) {
  const fake = new FakeDesktop().answer('vrd:cloud-preview', ({ nodeId }) => aPreview(nodeId))
  aPageOn(fake)
  sessionStorage.setItem('vrd:library-view', JSON.stringify({ accountRevision: 1, ...view }))

  const api = new DriveApi(1)
  // `before` is the offset at which the page starts, as text. With seven nodes the first call
  // gives items 0 and 1 and the cursor "2"; a call with "6" gives the last one and null, which
  // ends the listing.
  const list = vi.spyOn(api, 'list').mockImplementation(async ({ parent_id = null, q = '', before }) => {
    const found = nodes.filter(node => node.parent_id === parent_id && node.name.includes(q))
    const end = Number(before ?? 0) + pageSize
    return { items: found.slice(end - pageSize, end), next_cursor: end < found.length ? String(end) : null }
  })
  const readNode = vi.spyOn(api, 'node').mockImplementation(async nodeId => {
    // An unknown id is refused with the code that the preview tabs take for a withheld file, so
    // removing a node from the array plays a lost right.
    return nodes.find(({ id }) => id === nodeId) ?? Promise.reject(aRefusal('CLOUD_NODE_NOT_FOUND'))
  })
  vi.spyOn(api, 'usage').mockResolvedValue({ stored_bytes: 0, reserved_bytes: 0, limit_bytes: 1 })

  const page = new DrivePageStore({ accountRevision: 1, api, desktop: fake.desktop, navigate: async () => true })
  onTestFinished(page.start())
  await pass()
  return { page, fake, api, list, readNode, rows: () => page.listing.state.items.map(({ id }) => id).join('') }
}

export function aPreview(text: string) {
  return { path: `cloud://${text}`, name: text, kind: 'text', text, size: text.length } as const
}
