import { call, type Step, type Work } from './language.ts'
import { ToolRefused } from './tools.ts'

const succeeded = /^###|^\(no text\)/

export const browserCall = (tool: string, input: object = {}): Step => call(`mcp__vrd_browser__browser_${tool}`, input)

export const hasSucceeded = (result: string) => succeeded.test(result)

/** Calls a browser tool after the given steps, and returns its result. */
export function* browse(tool: string, input: object = {}, before: Step[] = []): Work<string> {
  const result = (yield [...before, browserCall(tool, input)]).at(-1) ?? ''
  if (!hasSucceeded(result)) throw new ToolRefused(result)
  return result
}

/** The arguments that name the first element of a snapshot which has this role, and a name that begins so. */
export function elementIn(snapshot: string, role: string, name: string): { element: string; target: string } {
  const line = snapshot.split('\n').find(line => line.includes(`${role} "${name}`))
  const [, element, target] = line?.match(/"(.*)".*\[ref=(\w+)\]/) ?? []
  if (!element || !target) throw new ToolRefused(`页面上没有 ${role} “${name}”。`)
  return { element, target }
}

/** Clicks an element that starts a download, and returns where the file lies. Its end may be told only by a later call. */
export function* download(element: object, before: Step[] = []): Work<string> {
  let result = yield* browse('click', element, before)
  for (let waitedSeconds = 0; waitedSeconds < 10; waitedSeconds++) {
    const path = result.match(/Downloaded file .* to "(.*)"/)?.[1]
    if (path) return path
    result = yield* browse('wait_for', { time: 1 })
  }
  throw new ToolRefused(result)
}
