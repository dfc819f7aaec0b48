/*
 * Listens to a runtime client and passes on its requests and notifications while that client is
 * the current one. Requests go by thread: the connection's own are served here, those of other
 * threads go to the sub-agents or are refused. Serving can be put on hold for a piece of work, and
 * the waiting requests then follow in the order in which they came. Notifications reach the reader
 * first and then the sub-agents.
 */
import { type RuntimeNotification, rpcErrorCodes, type ServerRequest } from '../../../../common/runtime/index.ts'
import type { ModelSettings } from '../../launch/model-settings.ts'
import { respondIfWanted, type ServerRequestId } from '../../request-host.ts'
import type { RuntimeClient } from '../../runtime-client.ts'
import { serveToolCall, type ToolHost } from '../../tools/index.ts'
import type { ConnectionContext } from '../context.ts'
import type { NotificationReader } from '../notifications/notification-reader.ts'
import { ImageReferenceRequests } from './image-reference-requests.ts'

interface RuntimeRouterDependencies {
  context: ConnectionContext
  toolHost: ToolHost
  reader: NotificationReader
}

/** Leads what the runtime says unasked to whoever it concerns: the state, a tool, an approval or a sub-agent. */
export class RuntimeRouter {
  /**
   * Defined only while `holdingRequests` runs its work; its presence is what makes `serve` queue.
   */
  private held: ServerRequest[] | undefined

  constructor(private readonly dependencies: RuntimeRouterDependencies) {}

  listenTo(client: RuntimeClient, settings: ModelSettings): void {
    const { context } = this.dependencies
    const images = new ImageReferenceRequests(context, client, settings)
    client.events.on('disconnected', () => images.release())
    // Remembers which thread a request came from, because the notice that it is resolved may lack
    // the thread. The entry is dropped with that notice.
    const threadOfRequest = new Map<ServerRequestId, string>()
    client.events.on('request', request => {
      // Handled before the check for the current client, so these requests reach `images` even
      // when the context holds another client.
      if (request.method === 'imageReference/coordinate') return images.serve(request)
      if (context.client !== client) return
      threadOfRequest.set(request.id, request.params.threadId)
      this.route(client, request)
    })
    client.events.on('notification', message => {
      if (context.client !== client) return
      if (message.method === 'turn/completed') images.release(message.params.threadId)
      if (message.method === 'serverRequest/resolved') {
        // A thread id that the notice brings is kept. For an unknown request the id becomes an
        // empty string, so later readers still find a string.
        message.params.threadId ??= threadOfRequest.get(message.params.requestId) ?? ''
        threadOfRequest.delete(message.params.requestId)
      }
      this.read(message)
    })
  }

  /** A thread's open requests are repeated before it is known which turn runs, so they wait until `work` has ended. */
  async holdingRequests<T>(work: () => Promise<T>): Promise<T> {
    const held: ServerRequest[] = []
    this.held = held
    try {
      return await work()
    } finally {
      // Must come before the loop: with `held` still set, `serve` would push each request back
      // onto the list being walked, and the loop would never end.
      this.held = undefined
      for (const request of held) this.serve(request)
    }
  }

  /** For a request that names this connection's own thread. */
  serve(request: ServerRequest): void {
    const { context, toolHost } = this.dependencies
    if (this.held) this.held.push(request)
    else if (request.method !== 'item/tool/call') context.approvals.receive(request)
    else serveToolCall(toolHost, request).catch(error => context.diagnostic(error))
  }

  private route(client: RuntimeClient, request: ServerRequest): void {
    const { context } = this.dependencies
    const refuse = () =>
      respondIfWanted(client, request.id, undefined, { code: rpcErrorCodes.refused, message: 'AGENT_NOT_IN_TREE' })
    // Without multi-agent mode a request is served whatever thread it names. With it, a foreign
    // thread goes to the sub-agents, and the runtime gets a refusal if they fail or do not exist.
    if (!context.isMultiAgent || request.params.threadId === context.state.threadId) this.serve(request)
    else if (context.subAgents) context.subAgents.request(request).catch(refuse)
    else refuse()
  }

  private read(message: RuntimeNotification): void {
    const { context, reader } = this.dependencies
    reader.notification(message)
    context.subAgents?.notification(message)
  }
}
