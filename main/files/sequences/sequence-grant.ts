import { Worker } from 'node:worker_threads'
import { DesktopError } from '../../../common/errors/index.ts'
import type {
  SequencePreviewReply,
  SequencePreviewRequest,
  SequenceWorkerData,
  SequenceWorkerMessage,
} from '../../../common/files/index.ts'
import { type Deferred, deferred } from '../../../lib/pure/waiting/deferred.ts'

const requestBudgetMs = 30_000
const resourceLimits = { maxOldGenerationSizeMb: 64, maxYoungGenerationSizeMb: 8 }

export const cancelledError = () => new DesktopError('CANCELLED', '序列读取已取消。')

/** One granted file, and its worker while it has one. */
export class SequenceGrant {
  /** Moves with every stop, so that a request which was waiting can tell. */
  epoch = 0
  private worker: Worker | undefined
  private pending: Deferred<SequenceWorkerMessage> | undefined

  constructor(
    readonly file: SequenceWorkerData,
    readonly generation: unknown,
    private readonly workerPath: string,
  ) {}

  get hasWorker(): boolean {
    return this.worker !== undefined
  }

  get isBusy(): boolean {
    return this.pending !== undefined
  }

  /** One at a time. `check` runs when the worker has answered, well or badly. */
  async ask(request: SequencePreviewRequest, check: () => void): Promise<SequencePreviewReply> {
    this.worker ??= this.startWorker()
    this.worker.postMessage(request)
    this.pending = deferred()
    const overBudget = () =>
      this.stop(new DesktopError('SEQUENCE_TIMEOUT', '解析超过 30 秒预算，可重试或用默认应用打开。'))
    const timer = setTimeout(overBudget, requestBudgetMs)
    const message = await this.pending.promise.finally(() => clearTimeout(timer))
    check()
    if ('error' in message) throw new DesktopError('SEQUENCE_PARSE', message.error)
    return message.value
  }

  /** The worker only reads, so it can be ended anywhere. The next request starts a new one. */
  stop(reason = cancelledError()): void {
    this.epoch++
    void this.worker?.terminate()
    this.pending?.reject(reason)
    this.worker = undefined
    this.pending = undefined
  }

  private startWorker(): Worker {
    const worker = new Worker(this.workerPath, { workerData: this.file, resourceLimits })
    const stopIfCurrent = () => this.worker === worker && this.stop()
    worker.on('error', error => console.error('A sequence could not be read:', error))
    worker.on('error', stopIfCurrent).on('exit', stopIfCurrent)
    worker.on('message', message => {
      if (this.worker !== worker) return
      this.pending?.resolve(message)
      this.pending = undefined
    })
    return worker
  }
}
