/*
 * Stands in for a connection whose turn is running, so that tools, approvals and questions can be
 * tested without a runtime process. The real approvals and question broker are wired to it and
 * read its fields, which a test changes directly to play a switch of account, epoch or permission.
 * What they send back ends up in a list of responses or in mocks that the test inspects.
 */
import { onTestFinished, vi } from 'vitest'
import { aConversation } from '../../common/conversation/conversation.fixture.ts'
import type { HitlRecords } from '../../common/questions/index.ts'
import type { ExecutionPermission } from '../../common/settings/index.ts'
import { Approvals } from './approvals/index.ts'
import type { TaskBrowserLink } from './approvals/task-browser-approvals.ts'
import { displayItem } from './display/display-item.ts'
import { HitlBroker } from './questions/index.ts'
import type { RuntimeLink, ServerRequestId } from './request-host.ts'
import { BrowserCalls, type SummaryReader, type ToolHost, type ToolPorts } from './tools/index.ts'

export const ofTurn = { threadId: 'thread', turnId: 't1' }

/** A connection in the middle of a turn, whose thread has registered every tool. Its runtime only records. */
export class FakeHost implements ToolHost {
  /**
   * Declared before `state` and `hitl`: fields are set in the order they are written, and the
   * initializer of `state` reads this one.
   */
  readonly records: HitlRecords = {}
  readonly state = aConversation({
    ...ofTurn,
    status: 'running',
    items: [],
    interactions: { plans: {}, searches: {}, answers: {}, hitl: this.records },
  })
  readonly responses: { id: ServerRequestId; result?: unknown; error?: { code: number; message: string } }[] = []
  readonly client = {
    request: vi.fn<RuntimeLink['request']>(),
    respond: ((id, result, error) => void this.responses.push({ id, result, error })) as RuntimeLink['respond'],
  }
  readonly registered = {
    sandboxRegistered: true,
    browserRegistered: true,
    workspaceShowRegistered: true,
    browserResumeRegistered: true,
    browserStructuredRegistered: true,
    browserAutonomousResumeRegistered: true,
    cloudDriveRegistered: true,
    webSearchRegistered: true,
    localPlanRegistered: true,
    subagentSummaryRegistered: true,
  }
  readonly pending = new Map<ServerRequestId, unknown>()
  readonly owner = 'anna'
  /**
   * Starts equal to `owner`. A test that assigns another name plays a change of account, since
   * `authorize` reads this field at the time of the call.
   */
  signedIn = 'anna'
  epoch = 0
  parentThreadId: string | undefined
  permission: ExecutionPermission = 'workspace'
  browserPermissionRevision = 0
  playwright: TaskBrowserLink | undefined
  subagentSummary: SummaryReader | undefined
  projectId = 'project'
  serverRouted = false
  webSearchAvailable = true
  hasTaskBrowser = false
  waitingHitl = false
  userMessageDispatch = Promise.resolve()

  readonly authorize = async () => this.signedIn
  readonly changed = vi.fn()
  readonly diagnostic = vi.fn()
  readonly persist = vi.fn(async () => {})
  readonly failTurn = vi.fn()
  readonly keepScreenshot = vi.fn(async () => {})
  readonly projectItem = (item: object, id: string) => displayItem({ ...item, id })
  readonly approvals: Approvals = new Approvals(this)
  readonly browserCalls = new BrowserCalls(() => {})
  readonly hitl = new HitlBroker({
    records: () => this.records,
    persist: this.persist,
    changed: this.changed,
    policy: async () => ({ hitlWaitMode: 'manual', hitlTimeoutSeconds: 60 }),
    diagnostic: () => {},
  })

  /**
   * Must run inside a test, because `onTestFinished` needs a current one. The cleanup ends
   * questions and approvals that are still waiting when the test is over.
   */
  constructor(readonly ports: ToolPorts = {}) {
    onTestFinished(() => {
      this.hitl.interrupt()
      this.approvals.declineWaiting()
    })
  }

  /**
   * The new permission and its revision are in place before the approvals are told, so whatever
   * they read from this host in response is already current.
   */
  setPermission(permission: ExecutionPermission): void {
    this.permission = permission
    this.browserPermissionRevision++
    this.approvals.permissionChanged()
  }
}

/** Lets everything run that waits only for promises. */
export const settled = () => new Promise(resolve => setImmediate(resolve))
