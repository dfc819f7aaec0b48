/*
 * Keeps the browser tabs of each task and the recently visited sites in the desktop state. Tabs go
 * in and out as clones, so a caller that changes its record does not change the stored one.
 * Writers check the account first, then change the data and persist it.
 */
import {
  type BrowserRecent,
  type BrowserTaskRecord,
  browserRecentsLimit,
  countWebTabs,
} from '../../../common/browser/index.ts'
import { DesktopError, invalidInput } from '../../../common/errors/index.ts'
import { fieldsOf, isTextBetween } from '../../../lib/pure/records.ts'
import { cutText } from '../../../lib/pure/text/cut-text.ts'
import type { SessionContext } from '../session-context.ts'
import { OwnerFence } from './owner-fence.ts'
import { checkBrowserTask } from './task-checks.ts'

const recentLimits = { stored: 24, shown: browserRecentsLimit, url: 8192, givenTitle: 300, title: 120, icon: 400_000 }

export async function browserTask(context: SessionContext, taskId: string): Promise<BrowserTaskRecord> {
  // The owner is read on the next line, so the account has to be loaded by then.
  if (!context.owner) await context.ready()
  const accountKey = context.owner
  await new OwnerFence(context, accountKey).after(checkBrowserTask(context, { accountKey, taskId }))
  // Cloning a missing record gives undefined, so a task without tabs gets an empty record.
  return structuredClone(context.data.browserTasks[taskId]) ?? { tabs: [], activeId: null, closed: [] }
}

export async function saveBrowserTask(
  context: SessionContext,
  accountKey: string,
  taskId: string,
  record: BrowserTaskRecord,
): Promise<void> {
  const { drafts, browserTasks } = context.data
  // A record is accepted for a draft or for a task that has one already. Without this, a late save
  // could create tabs under an id that is no longer in use.
  const isKnown = Object.hasOwn(drafts, taskId) || Object.hasOwn(browserTasks, taskId)
  if (!context.serves(accountKey) || !isKnown) throw accountChanged()
  // Compared before the assignment, because afterwards both sides would be equal. A change of
  // title or address alone is saved without a change event.
  const countChanges = countWebTabs(browserTasks[taskId]) !== countWebTabs(record)
  browserTasks[taskId] = structuredClone(record)
  await context.persist()
  if (countChanges) context.events.emit('change')
}

export async function browserRecents(context: SessionContext, accountKey: string): Promise<BrowserRecent[]> {
  if (!context.serves(accountKey)) throw accountChanged()
  // Malformed entries are dropped before the slice, so they take no place among those shown.
  return structuredClone(context.data.browserRecents.filter(isRecent).slice(0, recentLimits.shown))
}

export async function recordBrowserRecent(context: SessionContext, accountKey: string, entry: unknown): Promise<void> {
  if (!context.serves(accountKey)) throw accountChanged()
  const { data, clock } = context
  const recent = checkRecent(entry, clock.now())
  // Drops the earlier visit to the same origin, and also stored entries whose origin cannot be
  // read.
  const others = data.browserRecents.filter(stored => ![undefined, originOf(recent)].includes(originOf(stored)))
  data.browserRecents = [recent, ...others].slice(0, recentLimits.stored)
  await context.persist()
}

function checkRecent(entry: unknown, now: number): BrowserRecent {
  const { url, title, icon, visitedAt } = fieldsOf(entry)
  if (
    !isTextBetween(url, 1, recentLimits.url) ||
    !originOf(entry) ||
    !isTextBetween(title, 0, recentLimits.givenTitle)
  ) {
    throw invalidInput('浏览记录无效。')
  }
  // An unusable icon is left out and an unusable time becomes now, whereas a bad address or title
  // has refused the entry above. A title of 300 characters passes that check and is cut to 120
  // here.
  return {
    url,
    title: cutText(title, recentLimits.title),
    ...(isTextBetween(icon, 0, recentLimits.icon) && { icon }),
    visitedAt: typeof visitedAt === 'number' && Number.isFinite(visitedAt) ? visitedAt : now,
  }
}

function originOf(entry: unknown): string | undefined {
  const { url } = fieldsOf(entry)
  const origin = typeof url === 'string' ? URL.parse(url)?.origin : undefined
  // Addresses such as about:blank have an opaque origin, which URL gives as the string 'null'.
  return origin === 'null' ? undefined : origin
}

function isRecent(stored: unknown): stored is BrowserRecent {
  const { url, title } = fieldsOf(stored)
  return typeof url === 'string' && typeof title === 'string'
}

const accountChanged = () => new DesktopError('ACCOUNT_CHANGED', '账号已切换。')
