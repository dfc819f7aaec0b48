import { useEffect } from 'react'
import { useStore } from '../../base/index.ts'
import type { PageScope } from './read-session-page.ts'
import type { SessionCatalog } from './session-catalog.ts'

export type SessionPage = ReturnType<typeof useSessionPage>

/** While a list is `wanted`, it is read whenever it is out of date. That alone redraws nothing. */
export function useWantedPage(catalog: SessionCatalog, given: PageScope, isWanted: boolean) {
  const { projectId, archived, search } = given
  const wanted = isWanted && !given.computerId
  useEffect(() => {
    if (!wanted) return
    const scope = { projectId, archived, search }
    const readIfStale = () => {
      const { stale, loading, error } = catalog.page(scope)
      if (stale && !loading && !error) catalog.read(scope)
    }
    readIfStale()
    return catalog.subscribe(readIfStale)
  }, [catalog, projectId, archived, search, wanted])
}

export function useSessionPage(catalog: SessionCatalog, scope: PageScope) {
  const { data, error, loading, stale, statusFreshness } = useStore(catalog, () => catalog.page(scope))
  return {
    data,
    error,
    loading,
    sessions: data?.sessions ?? [],
    hasStaleStatuses: statusFreshness === 'stale',
    hasMore: Boolean(data?.nextCursor),
    mayReadMore: Boolean(data?.nextCursor) && !loading && !error && !stale,
    readMore: () => catalog.read(scope, { append: true }),
    retry: () => catalog.read(scope, { force: true }),
  }
}

/** All that is needed of a list that isn't drawn. It stays empty while it is read again, so that nothing flashes. */
export function usePageOutline(catalog: SessionCatalog, scope: PageScope) {
  return useStore(catalog, () => {
    const { data, error } = catalog.page(scope)
    return {
      isKnown: data !== undefined,
      count: data?.sessions.length ?? 0,
      isEmpty: data?.sessions.length === 0 && !error,
    }
  })
}
