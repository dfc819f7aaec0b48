/*
 * Puts one signed-in person through rounds of overlapping work and then checks the traces it left.
 * `start` makes the accounts and the download; a round is then `beginEverything`, `seeThrough` and
 * `checkOnce`, in that order. The first raises `round` and sets `share` and `planId`, and the
 * others find their work again through these. `seeThrough` mends what an interruption stopped, so
 * `checkOnce` may count only after it. `tidyUp` can close a round when more are to follow.
 */
import assert from 'node:assert/strict'
import { createHash, randomBytes } from 'node:crypto'
import { rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { BridgeResult } from '../../common/bridge/index.ts'
import { type ComponentAction, type ComponentStatus, isBusyPhase } from '../../common/components/index.ts'
import { isActiveStatus } from '../../common/conversation/index.ts'
import { isPlanRunActive } from '../../common/plans/index.ts'
import { aPlanConfig } from '../../common/plans/plans.fixture.ts'
import type { ShareDraft } from '../../common/sharing/index.ts'
import { newId } from '../../lib/pure/clock.ts'
import { act } from '../bench/measuring/workbench-calls.ts'
import { Sender } from '../share-kills/sender.ts'
import { until } from '../support/journeys/colleague.ts'
import { publishOffice } from '../support/samples/small-components.ts'
import { driveContents } from '../support/services/drive-contents.ts'
import { type Conversation, TestMessenger } from '../support/services/messenger.ts'
import type { TestAccount, TestServices } from '../support/services.ts'
import { assignments } from './slow-world.ts'

/** Somebody who has a task, a plan, an upload, a message, a share and an installation under way at the same time. */
export class BusyScientist {
  /**
   * Random content, so that a piece lost, repeated or misplaced by a resumed upload changes the
   * digest in `checkOnce`. The same bytes serve every round, under another file name.
   */
  private readonly bytes = randomBytes(3_000_000)
  private round = 0
  /**
   * Set by `beginEverything`, as is `planId`; `seeThrough` needs both.
   */
  private share!: ShareDraft
  private planId = ''

  private constructor(
    private readonly services: TestServices,
    readonly sender: Sender,
    private readonly friend: TestAccount,
    private readonly chat: Conversation,
  ) {}

  static async start(services: TestServices): Promise<BusyScientist> {
    const friend = services.addAccount({ nickname: '苏禾' })
    const chat = new TestMessenger(services).direct(services.trial, friend)
    // Each round installs this component, so it has to be on offer before the first one begins.
    await publishOffice(services)
    return new BusyScientist(services, await Sender.start(services, services.trial, '条带清楚。'), friend, chat)
  }

  get person() {
    return this.sender.person
  }

  /** What this round writes, sends and saves, so that each can be counted afterwards. */
  private get names() {
    // Worked out on each read from the current round: the second one gives `测序 2.bin` and `胶图 2`.
    // The names stay the same until `beginEverything` runs again.
    const { round } = this
    return { file: `测序 ${round}.bin`, message: `样本 ${round} 到了`, share: `胶图 ${round}` }
  }

  async beginEverything(): Promise<void> {
    // Comes before `names` is read. Otherwise a round would reuse the texts of the one before, and
    // `checkOnce` would count them twice.
    this.round++
    const { names, sender, person } = this
    await writeFile(join(sender.project, names.file), this.bytes)
    const { projectId } = sender
    await this.startTask()
    await this.addDuePlan(projectId)
    const upload = { kind: 'save-local', projectId, sourcePath: names.file, parentId: null } as const
    // The function runs inside the page and can't see variables of this process, so the request
    // goes in as an argument.
    unwrap(await person.page.evaluate(request => window.desktop.cloudTransfer(request), upload))
    // A component that is ready from an earlier round would leave nothing to download, and so
    // nothing to interrupt.
    if ((await this.officeComponent('status')).phase === 'ready') await this.removeComponent()
    await this.officeComponent('install')
    const recipients = [{ kind: 'friend' as const, id: this.friendshipId }]
    this.share = await sender.draftOf(await sender.fileSource('gel.png'), { title: names.share, recipients })
    await sender.ask({ kind: 'enqueue', draft: this.share })
    await person.open(this.friend.nickname)
    await person.write(names.message)
  }

  /** Does what the screen offers for whatever has stopped, until nothing is left to do. */
  async seeThrough(): Promise<void> {
    const { sender, person, names } = this
    await sender.revision()
    await person.open(this.friend.nickname)
    await person.seeThrough(names.message, { mayBeLost: true })
    await until('the upload', () => this.seeUploadThrough())
    await until('the component', () => this.seeInstallationThrough())
    await this.seeShareThrough()
    // Two sources have to agree: the window's snapshot for the sessions, the plans service for the
    // run. A plan without any run passes an undefined state.
    await until('the end of the tasks', async () => {
      const { sessions } = await act(person.page, { kind: 'snapshot' })
      return !sessions.some(it => isActiveStatus(it.status)) && !isPlanRunActive(await this.planRunState())
    })
  }

  /** Throws unless each has happened once, whatever came between. */
  async checkOnce(): Promise<void> {
    const { names, services, chat } = this
    const said = new TestMessenger(services).texts(chat)
    // A count of 0 means lost and 2 means repeated. The share is looked for by its title, among
    // the texts of the same conversation as the message.
    for (const text of [names.message, names.share]) assert.equal(said.filter(it => it === text).length, 1, text)
    // The upload is judged by its content: the drive must hold this digest under the round's file
    // name. A missing file gives undefined and fails as well.
    const digest = createHash('md5').update(this.bytes).digest('base64')
    assert.equal(driveContents(services.office, services.trial.id)[names.file], digest)
  }

  /** A session that was opened keeps a runtime and its tool servers until it lies in the bin. */
  async tidyUp(): Promise<void> {
    const { projectId, sessionId, person } = this.sender
    const { sessions } = await act(person.page, { kind: 'snapshot' })
    for (const { id } of sessions) {
      // `sender` outlives the round and goes on naming its own session, so that one is spared.
      if (id !== sessionId) await act(person.page, { kind: 'sessionArchive', id, projectId, archived: true })
    }
  }

  private get friendshipId(): string {
    return new TestMessenger(this.services).befriend(this.services.trial, this.friend)
  }

  /** Past the approval of its first web page. */
  private async startTask() {
    const { projectId, person } = this.sender
    const { page } = person
    const sessionId = (await act(page, { kind: 'sessionNew', projectId })).sessionId ?? ''
    // `send` carries no text, so the draft must be in place first. The model's script compares
    // this text by equality; any addition would get the short default answer instead of the helper
    // and the web page.
    await act(page, { kind: 'draft', sessionId, text: assignments.task })
    await act(page, { kind: 'send', sessionId })
    return until('the approval', async () => {
      // Only now does the session have its lasting id.
      const { sessionId, state } = await act(page, { kind: 'snapshot' })
      // While no approval waits, `input` is undefined and `until` looks again. The answer goes to
      // the session named in the same snapshot as the approval.
      const [approval] = state?.approvals ?? []
      const input = approval && { id: approval.id, decision: 'accept' as const }
      return input && act(page, { kind: 'approve', sessionId: sessionId ?? '', input })
    })
  }

  /** Its time is this minute, so it falls due as it is made. */
  private async addDuePlan(projectId: string): Promise<void> {
    const { targets } = this.services.office.planner
    // The plan must name the target that carries this project, and the catalogue may not list it
    // yet, hence the wait.
    const targetId = await until('the project in the catalogue', async () => {
      return targets.list(this.services.trial.id).find(it => it.projects.some(({ id }) => id === projectId))?.id
    })
    // The first 16 characters hold the date and the time to the minute: an ending of
    // `T09:07:31.250Z` gives `09:07`. Both parts are in UTC, which `time_zone` below has to match.
    const [start_date, local_time] = new Date().toISOString().slice(0, 16).split('T')
    const config = aPlanConfig({
      type: 'agent',
      status: 'active',
      note: assignments.plan,
      schedule: { start_date, local_time, time_zone: 'UTC' },
      execution_target: { kind: 'desktop', target_id: targetId, project_id: projectId },
    })
    const { result } = await this.plansService('POST plans', { operation_id: newId(), expected_revision: 0, config })
    this.planId = result.id
  }

  /**
   * Undefined as long as the plan has had no run. Needs the `planId` that `addDuePlan` stored.
   */
  private async planRunState(): Promise<string | undefined> {
    return (await this.plansService(`GET plans/${this.planId}`)).latest_run?.state
  }

  private async plansService(address: string, body?: object) {
    const token = this.services.tokenFor()
    // Only the first space is replaced, so `POST plans` becomes `POST /api/plans/v1/plans`, the
    // method and path in one string.
    const answer = await this.services.request(address.replace(' ', ' /api/plans/v1/'), { token, body })
    if (!answer.ok) throw new Error(await answer.text())
    return answer.json()
  }

  /**
   * One look, made to be repeated by `until`. A paused task is resumed and a partial one retried,
   * but the result still tells the phase read before that, so it takes a later look to see
   * `completed`. A task that isn't listed counts as unfinished.
   */
  private async seeUploadThrough(): Promise<boolean> {
    const { page } = this.person
    const { tasks } = unwrap(await page.evaluate(() => window.desktop.cloudTransferTasks({ kind: 'list' })))
    const task = tasks.find(({ name }) => name === this.names.file)
    if (task?.phase === 'paused' || task?.phase === 'partial') {
      const action = task.phase === 'paused' ? 'resume' : 'retry'
      const control = { kind: 'control', taskId: task.id, action, all: true } as const
      unwrap(await page.evaluate(request => window.desktop.cloudTransferTasks(request), control))
    }
    return task?.phase === 'completed'
  }

  private async seeInstallationThrough(): Promise<boolean> {
    const status = await this.officeComponent('status')
    // A busy installation is left alone. Any other state short of `ready` starts it anew, and the
    // status read before that makes `until` come back.
    if (!isBusyPhase(status) && status.phase !== 'ready') await this.officeComponent('install')
    return status.phase === 'ready'
  }

  private async seeShareThrough(): Promise<void> {
    const { sender, share } = this
    // A completed job needs nothing, and an unfinished one is resumed a single time. The second
    // outcome must then be `completed`; a job that is still absent fails there too.
    const { job } = await sender.outcomeOf(share.id)
    if (job?.status === 'completed') return
    if (job) await sender.ask({ kind: 'enqueue-resume', id: share.id })
    assert.equal((await sender.outcomeOf(share.id)).job?.status, 'completed')
  }

  /** Not by its button: Chromium keeps about 2 MB of every message box until it ends, which would hide other leaks. */
  private async removeComponent(): Promise<void> {
    // Without `force` this throws when the folder is missing, so it is called only for a component
    // that is ready. `verify` follows to have the application look at the folder again.
    await rm(join(this.person.installation.userData, 'components/office-preview'), { recursive: true })
    await this.officeComponent('verify')
  }

  private async officeComponent(action: ComponentAction): Promise<ComponentStatus> {
    return unwrap(await this.person.page.evaluate(action => window.desktop.officeComponent(action), action))
  }
}

/**
 * The bridge reports a failure as a value. Turning it into an error stops the round at the call
 * that failed.
 */
function unwrap<Value>(result: BridgeResult<Value>): Value {
  if (!result.ok) throw new Error(`${result.code} ${result.message}`)
  return result.value
}
