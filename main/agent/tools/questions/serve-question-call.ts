/*
 * Opens a question to the user on behalf of the agent. Success leaves the call unanswered, and the
 * reply callback given to the broker completes it later. A failure either goes back to the model,
 * if the request itself was at fault, or ends the turn.
 */
import { messageOf } from '../../../../lib/pure/text/message-of.ts'
import { validateHitlQuestions } from '../../questions/index.ts'
import type { ToolCall } from '../tool-call.ts'
import { toolResult } from '../tool-result.ts'

/** Returns once the question is open. The call stays pending until the broker has answered it. */
export async function serveQuestionCall(call: ToolCall): Promise<void> {
  try {
    await openQuestion(call)
  } catch (error) {
    const message = messageOf(error)
    // `HITL_INVALID_QUESTIONS` matches and is answered, so the model can react; `HITL_STALE` or a
    // storage error does not match and falls through.
    if (/^HITL_(INVALID_|ALREADY_PENDING)/.test(message)) {
      call.finish(toolResult(false, { code: 'HITL_UNAVAILABLE', message }))
      return
    }
    // Without a result this closes the call and sends no answer.
    call.finish()
    // Any answer would let the agent go on past a decision that nobody was asked for.
    if (call.fence.holds && call.host.state.status === 'running') {
      call.host.failTurn('HITL_UNAVAILABLE', '提问未能建立，已停止本轮以避免越过决策。')
    }
  }
}

async function openQuestion(call: ToolCall): Promise<void> {
  const { host, params, context } = call
  const check = () => checkQuestion(call)
  const isAsync = params.tool === 'request_user_input_async'
  await check()
  const { purpose } = validateHitlQuestions(params.arguments, isAsync)
  // A question that asks for action by the user may need the browser made ready first. `check`
  // goes along because this can take time.
  if (purpose === 'human_action' && !host.hasTaskBrowser) {
    await host.ports.browserAdapter?.prepareHumanAction?.(context.threadId, check)
  }
  await host.hitl.open({
    key: call.itemId,
    turnId: context.turnId,
    callId: context.callId,
    arguments: params.arguments,
    isAsync,
    reply: result => call.reply(result),
    check,
  })
}

async function checkQuestion(call: ToolCall): Promise<void> {
  call.fence.check()
  const isWaiting = call.host.state.status === 'running' && call.matchesPlainTool && call.isPending
  if (!isWaiting || !(await call.isOwnerSignedIn())) throw new Error('HITL_STALE')
  // Repeated because the sign-in lookup above is awaited and the turn can be stopped meanwhile.
  call.fence.check()
}
