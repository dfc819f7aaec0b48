/*
 * Keeps the open approvals in `host.state.approvals` and takes each decision back to whoever
 * asked. Requests of the runtime wait in `host.pending` and are answered through the client;
 * questions of the desktop's own tools wait as promises in `waiters`. Both kinds are put up by
 * `show()`, and `decide()` looks for a waiter before it turns to the runtime. On a host with a
 * `parentThreadId` the user is asked nothing: the request is refused or the promise rejected.
 */
import type { ApprovalInput, ApprovalRequest } from '../../../common/conversation/index.ts'
import { DesktopError, invalidInput } from '../../../common/errors/index.ts'
import { rpcErrorCodes, type ServerRequest } from '../../../common/runtime/index.ts'
import { fieldsOf } from '../../../lib/pure/records.ts'
import { Timers } from '../../../lib/waiting/timers.ts'
import { isOfCurrentTurn, type RequestHost, respondIfWanted } from '../request-host.ts'
import type { ApprovalOutcome } from '../tools/tool-ports.ts'
import { parentInteractionAnswer, parentInteractionError } from './parent-interaction.ts'
import { describeApproval, isRuntimeApproval, resultOfDecision } from './runtime-approval.ts'
import { TaskBrowserApprovals, type TaskBrowserHost } from './task-browser-approvals.ts'

/**
 * Two minutes. Sandbox approvals have no such limit and wait until they are settled.
 */
const browserLimitMs = 120_000

interface Waiter {
  /** A browser approval: it was asked under one permission, and ends with it. */
  isForBrowser: boolean
  /**
   * Ends the wait in one go: the timer, the waiter, the promise and the shown approval.
   */
  settle(outcome: ApprovalOutcome): void
}

/** The decisions that the user owes: those that the runtime asks for, and those of the desktop's own tools. */
export class Approvals {
  readonly taskBrowser: TaskBrowserApprovals
  private readonly waiters = new Map<ApprovalRequest['id'], Waiter>()
  private readonly timers = new Timers()

  constructor(private readonly host: RequestHost & TaskBrowserHost) {
    this.taskBrowser = new TaskBrowserApprovals(host, (id, detail) => this.askAboutBrowser(id, detail))
  }

  /** Takes every request of the runtime but a tool call. */
  receive(request: ServerRequest): void {
    const { host } = this
    if (request.method === 'mcpServer/elicitation/request') {
      void this.taskBrowser.serve(request)
    } else if (!isRuntimeApproval(request) || !isOfCurrentTurn(host, fieldsOf(request.params))) {
      const message = 'Unsupported or inactive desktop interaction; permission not granted'
      respondIfWanted(host.client, request.id, undefined, { code: rpcErrorCodes.methodNotFound, message })
    } else if (host.parentThreadId) {
      const message = JSON.stringify(parentInteractionAnswer(host.parentThreadId))
      respondIfWanted(host.client, request.id, undefined, { code: rpcErrorCodes.refused, message })
    } else {
      const { turnId, itemId } = request.params
      // Display items carry their turn in the id: item 'i' of turn 't1' is 't1:i'. If none
      // matches, the approval is described from the request alone.
      const item = host.state.items.findLast(({ id }) => id === `${turnId}:${itemId}`)
      // Kept so that `answerRuntime()` can check the turn again when the user decides.
      host.pending.set(request.id, request.params)
      this.show(describeApproval(request, item))
    }
  }

  /** For the connection, once it has made sure that it is a root and still serves the signed-in account. */
  decide(input: ApprovalInput): void {
    const waiter = this.waiters.get(input.id)
    if (!waiter) this.answerRuntime(input)
    else if (input.decision === 'accept') waiter.settle({ status: 'approved' })
    else if (input.decision === 'decline') waiter.settle({ status: 'declined' })
    else throw invalidInput('无效决定。')
  }

  askAboutBrowser(id: string, detail: string): Promise<ApprovalOutcome> {
    return this.ask({ id, method: 'vrd/browser/approval', title: '网页操作确认', detail })
  }

  /**
   * Reduces the outcome to yes or no, so whatever isn't an approval counts as a refusal.
   */
  async askAboutSandbox(id: string, detail: string): Promise<boolean> {
    const { status } = await this.ask({ id, method: 'vrd/sandbox/approval', title: 'VL 沙盒操作确认', detail })
    return status === 'approved'
  }

  /** The turn has ended or is being stopped. */
  declineWaiting(): void {
    // Loops over a copy, because each `settle()` deletes its waiter from the map.
    for (const waiter of [...this.waiters.values()]) waiter.settle({ status: 'declined' })
  }

  permissionChanged(): void {
    for (const waiter of [...this.waiters.values()]) {
      if (waiter.isForBrowser) waiter.settle({ status: 'cancelled', permissionChanged: true })
    }
  }

  private ask(approval: Omit<ApprovalRequest, 'decisions'>): Promise<ApprovalOutcome> {
    if (this.host.parentThreadId) return Promise.reject(parentInteractionError())
    const isForBrowser = approval.method === 'vrd/browser/approval'
    return new Promise(resolve => {
      const settle = (outcome: ApprovalOutcome) => {
        // A timer left running would settle again later, and could then remove a newer waiter and
        // approval with the same id.
        cancelTimeout?.()
        this.waiters.delete(approval.id)
        resolve(outcome)
        this.remove(approval.id)
      }
      const cancelTimeout = isForBrowser
        ? this.timers.after(browserLimitMs, () => settle({ status: 'timed_out' }))
        : undefined
      this.waiters.set(approval.id, { isForBrowser, settle })
      this.show({ ...approval, decisions: ['accept', 'decline'] })
    })
  }

  /**
   * Needs a client, params that still belong to the current turn, and a shown approval that offers
   * this very decision. An id that is unknown or already answered fails the same way.
   */
  private answerRuntime(input: ApprovalInput): void {
    const { client, pending, state } = this.host
    const approval = state.approvals.find(({ id }) => id === input.id)
    const isCurrent = isOfCurrentTurn(this.host, fieldsOf(pending.get(input.id)))
    if (!client || !isCurrent || !approval?.decisions.includes(input.decision)) {
      throw new DesktopError('STALE_APPROVAL', '审批已失效，请查看当前任务状态。')
    }
    // The result is built first. If an answer is missing, `resultOfDecision()` throws before
    // anything is sent or removed, and the approval stays open.
    client.respond(approval.id, resultOfDecision(approval, input))
    pending.delete(approval.id)
    this.remove(approval.id)
  }

  /** The runtime repeats its open requests when a thread is resumed. */
  private show(approval: ApprovalRequest): void {
    const { state } = this.host
    // A repeated request moves to the end: 1, 2 followed by 1 again becomes 2, 1.
    state.approvals = [...state.approvals.filter(({ id }) => id !== approval.id), approval]
    this.host.changed()
  }

  private remove(approvalId: ApprovalRequest['id']): void {
    const { state } = this.host
    state.approvals = state.approvals.filter(({ id }) => id !== approvalId)
    this.host.changed()
  }
}
