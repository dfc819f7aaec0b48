/*
 * Takes a cloud project from the user's choices to an opened session, and survives the dialog
 * being closed on the way. On start it looks for a stored operation and takes it up if it is a
 * project, while the catalog and computers load beside it. `create` fixes a request with its id,
 * and `post` sends it while a loop started by `follow` polls the receipt. The outcome is read from
 * that receipt, not from the answer to the post. The `request` in the state guards all of this:
 * while it is set, choices are frozen and no second project can be made.
 */
import { newId } from '../../../lib/pure/clock.ts'
import { messageOf } from '../../../lib/pure/text/message-of.ts'
import { LatestRun, pause, Store } from '../../base/index.ts'
import {
  CloudComputerClient,
  type CloudReceipt,
  type CloudSessionTarget,
  cloudErrorText,
  isCloudOperationNotFound,
  isRefusal,
} from '../client/index.ts'
import {
  type CloudPendingOperation,
  clearCloudPendingOperation,
  postCloudOperation,
  readCloudPendingOperation,
} from '../operations/pending-operation.ts'
import { settleStoredOperation } from '../sending/settle-stored-operation.ts'
import { type CloudProjectState, createRequestOf, mayGoLocal } from './cloud-project-rules.ts'

interface CloudProjectDependencies {
  revision: number
  initialView: CloudProjectState['view']
  initialComputerId?: string
  onCreated(target: CloudSessionTarget): void
}

const path = '/tasks'
const pollMs = 1500
/** Until then the request itself may still be on its way. */
const arrivalMs = 4000

/** Makes a project on a cloud computer. The request is stored first, so a later dialog takes it up where this one left. */
export class CloudProjectStore extends Store<CloudProjectState> {
  private readonly client: CloudComputerClient
  private readonly loops = new LatestRun(this.signal)

  constructor(private readonly dependencies: CloudProjectDependencies) {
    const { initialView: view, initialComputerId: computerId = '' } = dependencies
    super({
      view,
      computerId,
      offerId: '',
      name: '',
      computers: [],
      restoring: true,
      blocked: '',
      isUncertain: false,
      progress: '',
      error: '',
    })
    this.client = new CloudComputerClient(dependencies.revision, this.signal)
  }

  protected override onStart(): void {
    void this.restore()
    this.readChoices().catch(failure => this.set({ error: cloudErrorText(failure) }))
  }

  change(choices: Partial<Pick<CloudProjectState, 'computerId' | 'offerId' | 'name'>>): void {
    // A held request must match the form, so edits are dropped until it is given up.
    if (!this.state.request) this.set(choices)
  }

  goLocal(): void {
    if (mayGoLocal(this.state)) this.set({ view: 'local' })
  }

  async create(): Promise<void> {
    const fields = createRequestOf(this.state)
    if (!fields) return
    // The id is made once, here. `post` reads the request back from the state, so a retry repeats
    // the same id and body.
    const request = { path, body: { operation_id: newId(), ...fields } }
    // Set before the first await, so a second call finds a request in the state and returns.
    this.set({ request, progress: '正在提交…', error: '' })
    await this.post()
  }

  /** Also for a retry: the drafts store and the service both take the same request again. */
  async post(): Promise<void> {
    const { request } = this.state
    if (!request) return
    // Polling starts before the post, so the outcome is found even if the answer to the post gets
    // lost.
    this.follow(request)
    try {
      await postCloudOperation(this.dependencies.revision, request, true)
    } catch (failure) {
      this.set({ error: cloudErrorText(failure) })
      // If it can't be cleared, the receipt loop goes on and offers to post it again.
      if (isRefusal(failure)) await this.giveUp(request, cloudErrorText(failure)).catch(() => {})
    }
  }

  private async readChoices(): Promise<void> {
    const catalog = await this.client.catalog()
    // Shown before the computers are asked for, so the offers can be used even if that second call
    // fails.
    this.set({ catalog })
    if (catalog.enabled) this.set({ computers: (await this.client.computers()).items })
  }

  private async restore(): Promise<void> {
    const { revision } = this.dependencies
    try {
      let request = await readCloudPendingOperation(revision)
      // An operation of another kind may be over already. It is settled first and the store read
      // again; if something is still there, it either is a project to take up or blocks a new one.
      if (request && request.path !== path) {
        await settleStoredOperation(revision)
        request = await readCloudPendingOperation(revision)
      }
      if (request?.path === path) this.takeUp(request)
      else if (request) this.set({ blocked: '有待确认的云端操作，请从项目列表打开原会话查看。' })
    } catch (failure) {
      this.set({ blocked: messageOf(failure) })
    }
    // Comes after `request` or `blocked` is set. The other way round, there would be a moment in
    // which a new project could be made over the stored one.
    this.set({ restoring: false })
  }

  private takeUp(request: CloudPendingOperation): void {
    // A request names either a computer or an offer. With `offer_id` alone, `computerId` becomes
    // empty, which the form shows as a new computer.
    const { computer_id = '', offer_id = '', name = '' } = request.body
    const choices = { computerId: String(computer_id), offerId: String(offer_id), name: String(name) }
    this.set({ ...choices, request, view: 'cloud', progress: '正在恢复原操作进度…' })
    this.follow(request)
  }

  private follow(request: CloudPendingOperation): void {
    this.set({ isUncertain: false })
    void this.loops.run(
      signal => this.awaitOutcome(request, signal),
      target => target && this.dependencies.onCreated(target),
    )
  }

  private async awaitOutcome(request: CloudPendingOperation, signal: AbortSignal) {
    // Bound to the loop's signal, not the store's, so ending the loop also cancels a receipt read
    // under way.
    const client = new CloudComputerClient(this.dependencies.revision, signal)
    // The first read is immediate and the pause follows each round. `begunAt` belongs to this
    // loop, so a retry gets its own 4000 ms of patience.
    for (const begunAt = performance.now(); ; await pause(pollMs, signal)) {
      try {
        // `take` is inside the try on purpose: if clearing the stored request fails, the next
        // round reads the receipt and tries again.
        const outcome = await this.take(request, await client.receipt(request.body.operation_id))
        if (outcome !== 'open') return outcome
      } catch (failure) {
        // An aborted read also lands here. Without this line it would write a connection error
        // over the reason `giveUp` has set.
        signal.throwIfAborted()
        if (!isCloudOperationNotFound(failure)) this.set({ error: '连接中断，正在查询原操作进度。' })
        else if (performance.now() - begunAt >= arrivalMs)
          this.set({ error: '暂未收到操作回执，可以查询并重试原操作。' })
      }
    }
  }

  private async take(
    request: CloudPendingOperation,
    { status, computer_id: computerId, result }: CloudReceipt,
  ): Promise<CloudSessionTarget | 'open' | undefined> {
    // An applied receipt that lacks either id falls through to the last branch and is polled
    // further, since there is nothing to open yet.
    if (status === 'applied' && result.project_id && result.session_id) {
      await clearCloudPendingOperation(this.dependencies.revision, request.body.operation_id)
      return { computerId, projectId: result.project_id, sessionId: result.session_id }
    }
    if (status === 'uncertain') {
      // The stored request is left alone, as the project may exist. Returning undefined ends the
      // loop, and `isUncertain` lets the user go local.
      this.set({ isUncertain: true, error: '操作结果待确认，可关闭后从项目列表查看，避免重复创建。' })
    } else if (status === 'rejected') {
      await this.giveUp(request, '云端电脑启动或项目初始化未完成。输入已保留，请查看绑定电脑的状态后重试。')
    } else {
      this.set({ progress: status === 'pending' ? '正在等待资源并准备项目…' : '正在创建项目和会话…', error: '' })
      return 'open'
    }
    return undefined
  }

  private async giveUp({ body }: CloudPendingOperation, error: string): Promise<void> {
    // Clearing comes first: if it throws, the request stays in the state and the loop keeps
    // running, so state and store still agree.
    await clearCloudPendingOperation(this.dependencies.revision, body.operation_id)
    this.loops.abort()
    this.set({ request: undefined, progress: '', error })
  }
}
