/*
 * Gives the agent the account's memory settings together with a request function that stays bound
 * to the account and catalogue it was made for.
 */
import { DesktopError } from '../../../common/errors/index.ts'
import type { MemoryContext } from '../../agent/index.ts'
import type { SessionContext } from '../session-context.ts'

const timeoutMs = 45_000
const refusal = ['ACCOUNT_CHANGED', '账号已变更。'] as const

export async function memoryContext(context: SessionContext): Promise<MemoryContext> {
  // `ready` waits for a close, and that may be waiting for the connection that asks here.
  if (context.loader.isClosing) throw new DesktopError(...refusal)
  await context.ready()
  // The catalogue is a mark too, so a context kept from before it was replaced is refused.
  const fence = context.fence(...refusal, () => [context.catalog])
  const { accountRevision, settings } = await context.dependencies.appSettings.read()
  await fence.checkAccount(accountRevision)
  return {
    accountRevision,
    settingsRevision: settings.revision,
    enabled: settings.longTermMemoryEnabled,
    available: context.memoryAvailable,
    async rpc(method, params) {
      // Checked before sending, and again by `after` before the answer is handed over.
      await fence.checkAccount()
      return fence.after(context.request(method, params, timeoutMs))
    },
  }
}
