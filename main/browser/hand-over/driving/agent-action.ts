/*
 * Carries out one request of the agent against its task. checkRequest runs both before and after
 * the awaited hook, because the lease or the browser's owner may change while an approval is open.
 * Requests that claim a tab go through takeTab, which does the work first and takes the lease
 * last; the others are carried out directly, apart from agent control, which pauses.
 */
import type { BrowserTaskState } from '../../../../common/browser/index.ts'
import { invalidInput } from '../../../../common/errors/index.ts'
import type { AccountBrowser } from '../../account-browser.ts'
import { ownerMismatch, requireAddress } from '../../browser-errors.ts'
import { carryOut } from '../../requests/carry-out.ts'
import type { BrowserTask } from '../../tabs/browser-task.ts'
import type { BrowserExecutionControl } from '../control/browser-execution-control.ts'

type Fields = Record<string, unknown>

export interface AgentHooks {
  /** Awaited inside the queue, as for an approval. */
  before?(): Promise<unknown>
  /** The request has passed its last check. */
  after?(): void
}

interface AgentActionDependencies {
  browser: AccountBrowser
  control: BrowserExecutionControl
}

const claimingKinds: unknown[] = ['create', 'navigate', 'activate']

/** Carries out a request as the agent. It takes the tab that it works in, and leaves the user's view as it is. */
export async function performAsAgent(
  dependencies: AgentActionDependencies,
  task: BrowserTask,
  request: Fields,
  { before, after }: AgentHooks,
): Promise<BrowserTaskState> {
  const { browser, control } = dependencies
  const { kind } = request
  // Reading the state needs neither the lease nor the checks below.
  if (kind === 'state') return browser.state(task)
  checkRequest(dependencies, task, request)
  await before?.()
  checkRequest(dependencies, task, request)
  // For a new tab takeTab calls the hook instead, once the tab exists.
  if (kind !== 'create') after?.()

  if (kind === 'menu') throw invalidInput('不支持的网页操作。')
  if (kind === 'agentControl' && request.operation === 'resume') throw new Error('RESUME_TRANSACTION_REQUIRED')
  // Without a reason this counts as the user's pause, so it puts a hold on the lease and the agent
  // can't resume by itself.
  if (kind === 'agentControl') await control.of(task.id).pause()
  else if (claimingKinds.includes(kind)) await takeTab(dependencies, task, request, after)
  else await carryOut(browser, task, request)
  browser.changed(task)
  return browser.state(task)
}

function checkRequest({ browser, control }: AgentActionDependencies, task: BrowserTask, request: Fields): void {
  const { kind, tabId, url, ownerEpoch } = request
  browser.dependencies.assertAgentToolsEnabled()
  if (kind === 'agentControl') return
  if (!browser.isValid() || ownerEpoch !== browser.epoch) throw ownerMismatch()
  if (tabId !== undefined) task.requireTab(tabId)
  // An idle lease has no holder to assert, so these kinds may start from it. Any other kind fails
  // there with BROWSER_NOT_ACTIVE.
  const mayBegin = control.get(task.id)?.phase === 'idle' && (claimingKinds.includes(kind) || kind === 'close')
  if (!mayBegin) control.of(task.id).assert()
  // Tested here too, so that a bad address fails before anybody is asked for approval.
  if (kind === 'navigate' || (kind === 'create' && url !== undefined)) requireAddress(url)
  if (kind === 'create' && url !== undefined) browser.tabs.checkCapacity(task)
}

async function takeTab(
  dependencies: AgentActionDependencies,
  task: BrowserTask,
  request: Fields,
  created?: () => void,
) {
  const { browser, control } = dependencies
  const { kind, url, tabId } = request
  if (kind === 'create') {
    const tab = browser.tabs.create(task, url === undefined ? undefined : requireAddress(url), { background: true })
    created?.()
    control.of(task.id).claim(tab.id)
    return
  }
  const tab = task.requireTab(tabId)
  if (kind === 'activate') browser.tabs.materialize(tab)
  else await carryOut(browser, task, request)
  // Claimed last, so a navigation that fails leaves the lease on its former tab. If the user has
  // taken control meanwhile, the claim throws.
  control.of(task.id).claim(tab.id)
}
