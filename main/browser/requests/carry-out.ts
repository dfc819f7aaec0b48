/*
 * Sends a request to the function that its `kind` names, first among those for a whole task, then
 * among those for a tab, where the tab must be found first. The function's promise is returned, so
 * its failure reaches the caller. It also reduces the loose fields of an answer to a typed one.
 */
import type { BrowserAction, SiteAnswer } from '../../../common/browser/index.ts'
import { invalidInput } from '../../../common/errors/index.ts'
import { isKeyOf, textOf } from '../../../lib/pure/records.ts'
import type { AccountBrowser } from '../account-browser.ts'
import type { BrowserTask } from '../tabs/browser-task.ts'
import { tabRequests } from './tab-requests.ts'
import { taskRequests } from './task-requests.ts'

type Fields = Record<string, unknown>
type TaskKind = keyof typeof taskRequests
type TabKind = Exclude<BrowserAction['kind'], TaskKind | 'state' | 'answer'>

/** Carries out a queued request on a task that is open. Only its `kind` has to be right: each checks its own fields. */
export async function carryOut(browser: AccountBrowser, task: BrowserTask, request: Fields): Promise<void> {
  const { kind } = request
  if (kind !== 'present') browser.dependencies.events.emit('used', task.id)
  if (isKeyOf<TaskKind>(taskRequests, kind)) return taskRequests[kind](browser, task, request)
  if (isKeyOf<TabKind>(tabRequests, kind)) return tabRequests[kind](browser, task.requireTab(request.tabId), request)
  throw invalidInput('不支持的网页操作。')
}

/**
 * Only a literal `true` accepts: a missing field, 1 or the text "true" counts as a refusal.
 */
export function readSiteAnswer({ accepted, value, username, password, choice }: Fields): SiteAnswer {
  return {
    accepted: accepted === true,
    value: textOf(value),
    username: textOf(username),
    password: textOf(password),
    choice: typeof choice === 'number' ? choice : undefined,
  }
}
