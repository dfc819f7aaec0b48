/*
 * Plays a scripted model and the user who talks to it. The answers keep no state of their own:
 * each request carries the whole conversation, and the next move is worked out from the user's
 * last "said-…" word and the number of tool results so far. The walk writes those words and waits
 * for the workbench to show each outcome, so script and walk have to be changed together.
 */
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect } from 'vitest'
import { aQuestion } from '../../../common/questions/questions.fixture.ts'
import { newId } from '../../../lib/pure/clock.ts'
import { callPiece, chunk, type EndpointAnswer, streaming } from '../../../tests/support/services/model-endpoint.ts'
import { hasEnded, type workbenchOf } from './workbench/workbench.fixture.ts'

const question = aQuestion()

/**
 * The position is the number of tool results already received: with none the first command is
 * called, with four comes `wait`, and with five no entry is left, so the model answers in text.
 */
const calls: [tool: string, input: object][] = [
  ['run_command', { command: 'echo 21 > ct.txt' }],
  ['run_command', { command: 'true', outside_sandbox: true }],
  ['request_user_input', { purpose: 'decision', questions: [question] }],
  ['spawn_agent', { task_name: 'reader', display_name: '阅读', message: 'said-child' }],
  ['wait', {}],
]

/** A Chat Completions model that knows the task below. It goes by the last words that it was told. */
export const wholeTaskAnswer: EndpointAnswer = (response, body) => {
  const { messages = [], tools = [] } = body as typeof body & { tools?: { function: { name: string } }[] }
  // Only user messages count, and the last match wins: after "said-hang" and "said-steer" the
  // result is "said-steer".
  const told = JSON.stringify(messages.filter(({ role }) => role === 'user'))
    .match(/said-\w+/g)
    ?.at(-1)
  // Sends the headers but no event and no end, so the turn stays open until it is stopped. That
  // gives the steer and the stop something to act on.
  if (told === 'said-hang') return response.writeHead(200, { 'content-type': 'text/event-stream' }).flushHeaders()
  const done = messages.filter(({ role }) => role === 'tool').length
  // The sub-agent is told "said-child", so it gets no tool here and answers "heard child" at once.
  const [tool, input] = (told === 'said-task' && calls[done]) || []
  // Compared by ending, so a tool offered under a prefixed name is found too. A tool that isn't
  // offered leaves the name undefined and leads to a text answer.
  const name = tool && tools.find(it => it.function.name.endsWith(tool))?.function.name
  const answer = name
    ? [callPiece(0, { name, arguments: JSON.stringify(input) }, `call-${done}`), chunk({}, 'tool_calls')]
    : [chunk({ content: `heard ${told?.slice('said-'.length)}` }, 'stop')]
  return streaming(...answer, '[DONE]')(response, body)
}

/** A command, an approval, a question, a steer, a sub-agent, a stop and a follow-up, in the open session. */
export async function walkWholeTask({ act, write, until }: ReturnType<typeof workbenchOf>, project: string) {
  await write('said-task')
  const asking = await until(({ state }) => state?.approvals.length)
  const sessionId = asking.sessionId ?? ''
  // The file exists while the approval is still open, so the first command ran without it and the
  // request belongs to the later one outside the sandbox.
  expect(await readFile(join(project, 'ct.txt'), 'utf8')).toBe('21\n')
  await act('approve', { sessionId, input: { id: asking.state?.approvals[0]?.id ?? '', decision: 'accept' } })

  const waiting = await until(({ sessions }) => sessions[0]?.statusInfo?.waitingReason === 'answer')
  const [key = ''] = Object.keys(waiting.state?.interactions?.hitl ?? {})
  await act('hitl', { sessionId, action: { key, operation: 'submit', answers: ['都可以'], submissionId: newId() } })
  const done = await until(view => hasEnded(view) && view.agentTree?.nodes[0]?.status === 'completed')
  expect(done.state?.items.at(-1)?.text).toBe('heard task')
  expect(done.agentTree?.nodes[0]?.preview).toBe('heard child')

  await write('said-hang')
  const steered = await write('said-steer', 'sendNow')
  expect(steered.composer.items).toEqual([])
  await act('stop', { sessionId })
  await write('said-more', 'sendNow')
  // The stopped turn has ended as well, so the text is needed to recognise the end of the
  // follow-up.
  await until(view => hasEnded(view) && view.state?.items.at(-1)?.text === 'heard more')
}

/** The same for a plan: it proposes this one for the project that it was told, and in its run reports a result. */
export function planningAnswer(wish: object): EndpointAnswer {
  return (response, body) => {
    const { messages = [], tools = [] } = body as typeof body & { tools?: { function: { name: string } }[] }
    // Both ids are found only in the message that starts a plan's run. Without them `plan_id` is
    // undefined and the model proposes the plan instead.
    const [, plan_id, execution_id] = JSON.stringify(messages).match(/计划 (plan-\S+)，本次执行 (\S+?)。/) ?? []
    const report = { plan_id, execution_id, status: 'success', summary: '正常' }
    const [, project_id] = JSON.stringify(messages).match(/project_id of this conversation is \W+([\w-]+)/) ?? []
    const [planTool, planInput] = plan_id
      ? ['vrd_local_plan_record_result', report]
      : ['vrd_local_plan_create', { ...wish, project_id }]
    // With no tool result the model looks up the plan tool, with one it calls it, and with two it
    // says its closing word.
    const done = messages.filter(({ role }) => role === 'tool').length
    const [tool, input] = done === 0 ? ['discover_tools', { query: planTool }] : [planTool, planInput]
    const name = done < 2 && tools.find(it => it.function.name.endsWith(tool))?.function.name
    const answer = name
      ? [callPiece(0, { name, arguments: JSON.stringify(input) }, `call-${done}`), chunk({}, 'tool_calls')]
      : [chunk({ content: '好' }, 'stop')]
    return streaming(...answer, '[DONE]')(response, body)
  }
}
