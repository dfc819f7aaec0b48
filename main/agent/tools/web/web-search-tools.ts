/*
 * Sends a search or a page read to the service as one POST and turns the reply into its JSON body
 * or an error. `execute` validates the arguments, confirms turn, account, session and setting,
 * sends the request, and checks turn, account and setting again before `readReply` looks at the
 * bytes. Errors are thrown, and the caller makes results of them.
 */
import type { BusinessReply, BusinessRequest } from '../../../../common/account/index.ts'
import { isWebToolErrorCode } from '../../../../common/conversation/index.ts'
import { DesktopError } from '../../../../common/errors/index.ts'
import { fieldsOf, parseJson } from '../../../../lib/pure/records.ts'
import { sha256Hex } from '../../../../lib/sha256.ts'
import type { ToolAdapter, ToolCallContext } from '../tool-ports.ts'
import { maxResultLength } from '../tool-result.ts'
import { validateWebToolArgs } from './web-arguments.ts'
import { accountChanged, webToolError } from './web-tool-error.ts'

export interface WebSearchToolsDependencies {
  account: { accountKey(): string; state(): { revision?: number }; requireSession(): Promise<void> }
  businessRequests: { businessRequest(request: BusinessRequest): Promise<BusinessReply> }
  /** `false` while the user has switched web search off; otherwise a text that differs after any change of settings. */
  access(owner: string): Promise<string | false>
}

/** Searches and reads the web through the maker's service. Nothing is retried here. */
export class WebSearchTools implements ToolAdapter {
  constructor(private readonly dependencies: WebSearchToolsDependencies) {}

  async execute(tool: string, args: unknown, context: ToolCallContext): Promise<unknown> {
    const { account, businessRequests, access } = this.dependencies
    const { owner, threadId, turnId, callId } = context
    const input = validateWebToolArgs(tool, args)
    const isSearch = 'query' in input
    // Runs after each wait, since the turn may end or the account change during any of them.
    const guard = () => {
      context.check()
      if (account.accountKey() !== owner) throw accountChanged()
    }

    guard()
    await account.requireSession()
    guard()
    const accessBefore = await access(owner)
    if (!accessBefore) throw webToolError('WEB_SEARCH_DISABLED')
    guard()
    const reply = await businessRequests.businessRequest({
      method: 'POST',
      path: isSearch ? '/model/v1/tools/search' : '/model/v1/tools/fetch',
      // The runtime may repeat a call after a recovery. The service then knows it, and doesn't charge twice.
      key: sha256Hex(JSON.stringify([owner, threadId, turnId, callId])),
      revision: account.state().revision,
      body: { ...input, thread_id: threadId, turn_id: turnId },
    })
    guard()
    // Compares the texts and not just on or off: going from `1:4` to `1:6` voids the answer even
    // if search is switched on again by then.
    if ((await access(owner)) !== accessBefore) throw webToolError('WEB_SEARCH_DISABLED')
    guard()
    return readReply(reply, isSearch)
  }
}

function readReply({ status, bytes }: BusinessReply, isSearch: boolean): unknown {
  const body = parseJson(new TextDecoder().decode(bytes))
  const { detail, code, request_id: requestId, sources, content } = fieldsOf(body)
  // A body that is `undefined` skips this branch whatever its status, and ends as an invalid reply
  // below.
  if (body !== undefined && status !== 200) {
    // A code inside `detail` wins over one at the top level. Only known codes are passed on;
    // others give the general message.
    const refusal = fieldsOf(detail).code ?? code
    if (isWebToolErrorCode(refusal)) throw webToolError(refusal)
    throw new DesktopError('WEB_SEARCH_FAILED', '联网搜索暂不可用，请稍后再试。')
  }
  const isComplete = typeof requestId === 'string' && (isSearch ? Array.isArray(sources) : typeof content === 'string')
  // Measured as JSON, the form in which `toolResult` hands it on. Exactly 60,000 characters still
  // pass, and a longer body is refused, not cut.
  if (isComplete && JSON.stringify(body).length <= maxResultLength) return body
  throw new DesktopError('WEB_SEARCH_FAILED', '搜索响应无效。')
}
