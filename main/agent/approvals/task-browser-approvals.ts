/*
 * Decides whether a call to the task browser may go ahead. `callStarted()` records what was
 * announced, and has to come before the runtime's question. `serve()` then matches the question
 * with that record, has the tool authorised, asks the user where needed, and answers 'accept' or
 * 'cancel'. The session is checked again after each wait, because the turn, the link or the
 * permission may have changed meanwhile.
 */
import type { ServerRequest } from '../../../common/runtime/index.ts'
import { fieldsOf } from '../../../lib/pure/records.ts'
import { isOfCurrentTurn, type RequestHost, respondIfWanted, turnFence } from '../request-host.ts'
import type { ApprovalOutcome } from '../tools/tool-ports.ts'

/**
 * These pass without a question to the user. `browser_tabs` isn't listed, as its arguments decide.
 */
const readOnlyTools = ['browser_snapshot', 'browser_take_screenshot', 'browser_wait_for']

type Elicitation = ServerRequest<'mcpServer/elicitation/request'>

export interface TaskBrowserLink {
  /** Fails for a tool that is unavailable or switched off, and for a file outside the workspace. */
  authorize(tool: string, args: unknown): Promise<void>
  started(callKey: string): void
  finished(callKey: string): void
}

export interface TaskBrowserHost {
  readonly playwright: TaskBrowserLink | undefined
}

interface StartedCall {
  tool: string
  /** As JSON. */
  args: string
  connection: TaskBrowserLink
  /**
   * Set by `claim()` and not taken back, so one announcement lets at most one question through,
   * even if a later check fails.
   */
  claimed: boolean
}

/** The runtime asks before every call to the task browser's server. Only a call that it has announced gets through. */
export class TaskBrowserApprovals {
  /** By `<turnId>:<itemId>`. */
  private readonly calls = new Map<string, StartedCall>()

  constructor(
    private readonly host: RequestHost & TaskBrowserHost,
    private readonly askUser: (id: string, detail: string) => Promise<ApprovalOutcome>,
  ) {}

  callStarted(key: string, tool: string, args: unknown): void {
    const connection = this.host.playwright
    // Without a link nothing is recorded, and a later question about this key is cancelled.
    if (connection) this.calls.set(key, { tool, args: JSON.stringify(args), connection, claimed: false })
  }

  callEnded(key: string): void {
    // Reported to the link that the call was announced on, even if the host has another by now.
    this.calls.get(key)?.connection.finished(key)
    this.calls.delete(key)
  }

  clear(): void {
    this.calls.clear()
  }

  async serve(request: Elicitation): Promise<void> {
    // Taken before the wait, so that the answer goes to the client that asked.
    const { client } = this.host
    // The protocol has no place for the reason of a refusal.
    const action = await this.admit(request).then(
      () => 'accept',
      () => 'cancel',
    )
    respondIfWanted(client, request.id, { action, content: null, _meta: null })
  }

  private async admit({ id, params }: Elicitation): Promise<void> {
    const { host } = this
    // The owner at the start, compared with a fresh answer of `host.authorize()` once the user has
    // decided.
    const { owner } = host
    const checkSession = this.sessionCheck(params)
    // Checked before claiming, so an expired session doesn't use up the call.
    checkSession()
    const { key, tool, args, connection } = this.claim(params)
    await connection.authorize(tool, args)
    checkSession()
    // 'browser_click' under 'workspace' asks the user; under 'full_control' it doesn't, and
    // 'browser_snapshot' doesn't under either.
    if (!isReadOnly(tool, args) && host.permission !== 'full_control') {
      const { status } = await this.askUser(`playwright:${id}`, params.message || tool)
      if (status !== 'approved') throw new Error('BROWSER_ACTION_DECLINED')
    }
    checkSession()
    if ((await host.authorize()) !== owner) throw new Error('OWNER_MISMATCH')
    // The setting, or a file, may have changed while the user was thinking.
    await connection.authorize(tool, args)
    checkSession()
    connection.started(key)
  }

  /**
   * Remembers the link, the permission revision and the turn as they are now. The returned check
   * throws once one of them differs, so it has to be created before the first wait.
   */
  private sessionCheck(params: Elicitation['params']): () => void {
    const { host } = this
    const { playwright, browserPermissionRevision } = host
    const fence = turnFence(host)
    return () => {
      const isSame =
        fence.holds && host.playwright === playwright && host.browserPermissionRevision === browserPermissionRevision
      if (!isSame || host.parentThreadId || host.state.status !== 'running' || !isOfCurrentTurn(host, params)) {
        throw new Error('BROWSER_SESSION_EXPIRED')
      }
    }
  }

  /**
   * Nothing is awaited between the check and the claim, so two questions about one call can't both
   * pass. Arguments are compared as JSON text, where the order of keys counts.
   */
  private claim({ serverName, turnId, _meta }: Elicitation['params']) {
    const { divur_approval_kind: kind, tool_name: tool, tool_params: args, tool_call_id: callId } = fieldsOf(_meta)
    if (serverName !== 'vrd_browser' || kind !== 'mcp_tool_call' || typeof tool !== 'string') {
      throw new Error('UNSUPPORTED_MCP_INTERACTION')
    }
    const key = `${turnId}:${callId}`
    // Without a string id the key would end in 'undefined', so it isn't looked up.
    const call = typeof callId === 'string' ? this.calls.get(key) : undefined
    if (
      !call ||
      call.claimed ||
      call.connection !== this.host.playwright ||
      call.tool !== tool ||
      call.args !== JSON.stringify(args)
    ) {
      throw new Error('BROWSER_CALL_EXPIRED')
    }
    call.claimed = true
    return { key, tool, args, connection: call.connection }
  }
}

function isReadOnly(tool: string, args: unknown): boolean {
  // Listing the tabs, or giving no arguments, only reads; `{ action: 'close' }` doesn't.
  if (tool !== 'browser_tabs') return readOnlyTools.includes(tool)
  const fields = fieldsOf(args)
  return fields.action === 'list' || Object.keys(fields).length === 0
}
