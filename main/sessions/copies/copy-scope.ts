import type { Fence } from '../../../common/fence.ts'
import type { RuntimeClient } from '../../agent/index.ts'
import type { SessionContext } from '../session-context.ts'

const timeoutMs = 60_000

/** One attempt at a copy. It belongs to one account and one run of the catalogue's runtime. */
export interface CopyScope {
  context: SessionContext
  fence: Fence
  rpc: RuntimeClient['request']
}

export function copyScope(context: SessionContext): CopyScope {
  const fence = context.fence('ACCOUNT_CHANGED', '账号已切换。', () => [context.catalog])
  return {
    context,
    fence,
    async rpc(method, params, limitMs = timeoutMs) {
      fence.check()
      return fence.after(context.request(method, params, limitMs))
    },
  }
}
