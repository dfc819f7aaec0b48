import type { Page, RequestMethod, RequestParams, RequestResult } from '../../../common/runtime/index.ts'
import { runtimePages } from '../runtime-pages.ts'

/** The way to the runtime that serves one root thread. */
export interface RootLink {
  rootThreadId: string
  rpc<Method extends RequestMethod>(method: Method, params: RequestParams<Method>): Promise<RequestResult<Method>>
  /** Fails once the runtime, the thread or the account is another. */
  check(): Promise<void>
  changed(): void
}

/** Fails with `<subject>_HISTORY_UNAVAILABLE` for a page without entries, and `<subject>_HISTORY_CURSOR` for a loop. */
export async function readAllPages<Entry>(
  subject: 'AGENT' | 'SUMMARY',
  readPage: (paging: { limit: number; cursor: string | null }) => Promise<Page<Entry>>,
): Promise<Entry[]> {
  const entries: Entry[] = []
  const repeatedCursor = () => new Error(`${subject}_HISTORY_CURSOR`)
  for await (const page of runtimePages(cursor => readPage({ limit: 100, cursor }), repeatedCursor)) {
    if (!Array.isArray(page)) throw new Error(`${subject}_HISTORY_UNAVAILABLE`)
    entries.push(...page)
  }
  return entries
}

/** The link as one service uses it: checked around every request, and failing with `code` once that is disposed. */
export function checkedLink(link: RootLink, isDisposed: () => boolean, code: string): RootLink {
  async function check(): Promise<void> {
    if (!isDisposed()) await link.check()
    if (isDisposed()) throw new Error(code)
  }
  return {
    rootThreadId: link.rootThreadId,
    changed: link.changed,
    check,
    async rpc(method, params) {
      await check()
      const result = await link.rpc(method, params)
      await check()
      return result
    },
  }
}
