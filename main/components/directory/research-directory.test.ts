/*
 * Covers the directory from validation through the agent's pages to the stored copy. The entries
 * come from the service's own `directoryIn`, with single values changed to provoke a refusal. The
 * store runs on a temporary folder with a counted fetch and an identity that the test can change
 * midway.
 */
import { expect, test, vi } from 'vitest'
import { validateResearchDirectory } from '../../../common/components/index.ts'
import { systemClock } from '../../../lib/pure/clock.ts'
import { directoryIn } from '../../../services/directory/routes.ts'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { directoryPage } from '../../agent/workspace-show/directory-page.ts'
import { createDevelopmentSealer } from '../../core/storage/development-sealer.ts'
import { ResearchDirectoryStore } from './research-directory-store.ts'

/**
 * `entry` overrides fields of the first entry only, and `root` those of the directory itself.
 */
function aDirectory(entry: object, root: object = {}) {
  const directory = directoryIn('en-US')
  Object.assign(directory.categories[0]?.entries[0] ?? {}, entry)
  return { ...directory, ...root }
}

// Each row spoils one value of a directory that is otherwise accepted. The first claims 59 entries
// where there are 60.
test.each<[object, object?]>([
  [{}, { total: 59 }],
  [{ code: 'uniprot' }],
  [{ id: 60 }],
  [{ code: 'gen--bank' }],
  [{ official_name: ' ' }],
  [{ description: 'a\x07' }],
  [{ url: 'ftp://example.org/' }],
  [{ url: 'https://user@example.org/' }],
  [{ url: 'https://example.org/a b' }],
  [{ last_verified_at: 'soon' }],
])('a directory with %j %j is refused whole', (entry, root) => {
  expect(() => validateResearchDirectory(aDirectory(entry, root))).toThrow('Invalid research directory')
})

test('the agent gets pages of fifty, searches every word of an entry, and opens one by its code', () => {
  const directory = validateResearchDirectory(aDirectory({ url: 'HTTPS://EXAMPLE.ORG' }))
  const page = (asked: object) => directoryPage(directory, { action: 'search', locale: 'en-US', ...asked })
  expect(page({})).toMatchObject({ total: 60, entries: { length: 50 }, next_offset: 50 })
  // The second page holds the remaining 60 - 50 = 10 entries, and null says that no page follows.
  expect(page({ offset: 50 })).toMatchObject({ entries: { length: 10 }, next_offset: null })
  // The name InterPro doesn't contain the query, so the match comes from another field. Spaces
  // around the query and its case don't matter.
  expect(page({ query: ' PFAM ' }).entries).toMatchObject([{ name: 'InterPro' }])
  expect(page({ action: 'open', code: 'genbank' }).entries).toMatchObject([{ url: 'https://example.org/' }])
})

test('a refresh is shared and leaves a copy, which only the same account and service can read', async () => {
  const root = await temporaryFolder()
  const identity = { owner: 'anna', revision: 1 }
  const fetch = vi.fn(async () => directoryIn('zh-CN'))
  // Each call makes a store with an empty memory, so what it reads can only come from the folder.
  const aStore = (environment = 'develop', clock = systemClock) =>
    new ResearchDirectoryStore({
      root,
      identity: () => ({ ...identity }),
      fetch,
      sealer: createDevelopmentSealer(root),
      environment,
      clock,
    })
  const ask = (kind: string, store = aStore()) => store.action({ kind, locale: 'zh-CN', revision: 1 })

  const store = aStore()
  // Both requests are made before either has finished, so they share one fetch.
  const [fresh] = await Promise.all([ask('refresh', store), ask('refresh', store)])
  expect(fetch).toHaveBeenCalledOnce()
  expect(await ask('read')).toEqual(fresh)
  expect(await ask('read', aStore('production'))).toBeNull()
  // With the clock at 0 the copy seems to come from the far future, and is refused.
  expect(await ask('read', aStore('develop', { now: () => 0 }))).toBeNull()

  // `action` reads the identity before it first waits, so this refresh starts as anna's and finds
  // boris when its fetch returns. The revision stays 1: the owner alone is enough to stop it.
  const late = ask('refresh')
  identity.owner = 'boris'
  await expect(late).rejects.toMatchObject({ code: 'SESSION_CHANGED' })
  // This store still has anna's answer in memory, but under the path of her copy, which boris's
  // request doesn't look up.
  expect(await ask('read', store)).toBeNull()
})
