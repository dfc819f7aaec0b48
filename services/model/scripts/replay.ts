import { type InputItem, isCall, isResult, type ModelRequest, textOf, toolsOf } from '../model-request.ts'
import type { Answer, Script } from './language.ts'

/** The runtime sends its own remarks in the user's role, too. */
const runtimeNote = '<runtime_note>'

/** Runs a script past the tool results that the request already holds, to the answer that is due now. */
export function answerDue(script: Script, request: ModelRequest, servicesOrigin: string): Answer {
  const taskIndex = request.input.findLastIndex(isUsersOwn)
  const task = request.input[taskIndex]
  const offered = new Set(toolsOf(request).map(({ namespace, name }) => (namespace ? `${namespace}.${name}` : name)))
  const results = resultsIn(request.input.slice(taskIndex + 1))

  const work = script({ text: task ? textOf(task) : '', offers: tool => offered.has(tool), request, servicesOrigin })
  for (let next = work.next(); ; ) {
    const callCount = next.value.filter(({ kind }) => kind === 'call').length
    if (next.done || callCount === 0 || callCount > results.length) return next.value
    next = work.next(results.splice(0, callCount))
  }
}

export function isUsersOwn(item: InputItem): boolean {
  return item.type === 'message' && item.role === 'user' && !textOf(item).startsWith(runtimeNote)
}

/** In the order of their calls, which need not be the order in which the tools finished. */
function resultsIn(items: InputItem[]): string[] {
  const results = new Map(items.filter(isResult).map(result => [result.call_id, textOf(result)]))
  return items.filter(isCall).map(({ call_id }) => results.get(call_id) ?? '')
}
