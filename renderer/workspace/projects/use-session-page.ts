import { useEffect, useMemo } from 'react'
import { useStore } from '../../base/index.ts'
import type { PageScope } from './read-session-page.ts'
import type { SessionCatalog } from './session-catalog.ts'

export type SessionPage = ReturnType<typeof useSessionPage>

/** One list of the catalog. While it is `wanted`, it is read whenever it is out of date. */
export function useSessionPage(catalog: SessionCatalog, { projectId, archived, search }: PageScope, wanted: boolean) {
  const scope = useMemo(() => ({ projectId, archived, search }), [projectId, archived, search])
  const page = useStore(catalog, () => catalog.page(scope))
  const { data, error, loading, stale, statusFreshness } = page
  const isIdle = !loading && !error

  useEffect(() => {
    if (wanted && stale && isIdle) catalog.read(scope)
  }, [catalog, scope, wanted, stale, isIdle])

  return {
    data,
    error,
    loading,
    sessions: data?.sessions ?? [],
    hasStaleStatuses: statusFreshness === 'stale',
    hasMore: Boolean(data?.nextCursor),
    mayReadMore: Boolean(data?.nextCursor) && isIdle && !stale,
    readMore: () => catalog.read(scope, { append: true }),
    retry: () => catalog.read(scope, { force: true }),
  }
}
