import type { ConversationState } from '../../../common/conversation/index.ts'
import type { GatewayFailure } from '../../../common/turn-failures/index.ts'
import { newId } from '../../../lib/pure/clock.ts'
import type { AgentErrorReport } from './events.ts'

/** What is known about the error that the state shows. */
export interface ErrorEvidence {
  message: string
  code: string
  module: string
  stage: string
  turnId: string | null
  gateway?: GatewayFailure
  requestId?: string
}

/** The error over which the connection itself stopped a turn. The turn then counts as failed, not as interrupted. */
export interface ExecutionFailure extends Partial<Pick<ErrorEvidence, 'code' | 'gateway' | 'requestId'>> {
  threadId: string | null
  turnId: string | null
  message: string
}

/** Makes one report of each error text that the state comes to show. */
export class ErrorTracker {
  private evidence: ErrorEvidence | undefined
  private reported: string | undefined
  private failure: ExecutionFailure | undefined

  show(state: ConversationState, evidence: ErrorEvidence): void {
    state.error = evidence.message
    this.evidence = evidence
  }

  /** Returns the report for an error that is new. */
  review(state: ConversationState): AgentErrorReport | undefined {
    const { error: message } = state
    if (!message) {
      this.evidence = undefined
      this.reported = undefined
      state.errorRecordId = undefined
      state.modelFailure = undefined
      return undefined
    }
    if (message === this.reported) return undefined
    this.reported = message
    state.errorRecordId = newId()
    const evidence = this.findEvidence(message)
    return {
      id: state.errorRecordId,
      message,
      errorCode: evidence?.code,
      module: evidence?.module ?? 'agent',
      stage: evidence?.stage ?? 'unknown',
      conversationId: state.threadId ?? undefined,
      turnId: state.turnId ?? evidence?.turnId ?? undefined,
      requestId: evidence?.gateway?.httpRequestId ?? evidence?.requestId,
      serviceRequestId: evidence?.gateway?.requestId,
      reasonCode: evidence?.gateway?.reasonCode,
    }
  }

  recordFailure({ threadId, turnId }: ConversationState, message: string): void {
    const { code, gateway, requestId } = this.findEvidence(message) ?? {}
    this.failure = { threadId, turnId, message, code, gateway, requestId }
  }

  findFailure(threadId: string | null, turnId: string | null): ExecutionFailure | undefined {
    return this.failure?.threadId === threadId && this.failure.turnId === turnId ? this.failure : undefined
  }

  forgetFailure(): void {
    this.failure = undefined
  }

  private findEvidence(message: string): ErrorEvidence | undefined {
    return this.evidence?.message === message ? this.evidence : undefined
  }
}
