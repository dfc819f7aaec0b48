import * as v from 'valibot'
import { DesktopRequestClient, raiseWindowEvent, refusalStatus, Store } from '../../base/index.ts'
import { checkedAnswer } from '../service-answer.ts'
import { previewToken } from './records.ts'
import { rewardsErrorText } from './texts.ts'
import type { Bilingual } from './wording.ts'

export const storedId = v.pipe(v.string(), v.regex(/^[0-9a-f-]{36}$/i))
export const storedOperation = v.object({ operation_id: storedId, preview_token: previewToken })

type Operation = v.InferOutput<typeof storedOperation>

/** What tells a redemption from a claim. */
export interface OperationKind<Pending, Receipt> {
  /** The user's id follows it. */
  storageKey: string
  pendingSchema: v.GenericSchema<unknown, Pending>
  receiptSchema: v.GenericSchema<unknown, Receipt>
  /** The operation is looked up under its id below this path. */
  request(pending: Pending): { path: string; body: object }
  texts: Record<'pending' | 'check' | 'retry' | 'lookupFailed' | 'unconfirmed' | 'notFound', Bilingual>
}

export interface SectionDependencies {
  revision: number
  userId: string | number
  /** Reloads the dialog. */
  reload: () => void
}

export interface SettlingState<Pending, Preview, Receipt> {
  pending?: Pending
  preview?: Preview
  receipt?: Receipt
  error?: Bilingual
  busy: boolean
}

/**
 * Spends or collects a reward at most once. The operation is stored before it is sent, and removed only when the
 * service has confirmed or refused it. Until then it can be looked up or sent again unchanged, and no other begun.
 */
export class SettlingStore<Pending extends Operation, Preview, Receipt> extends Store<
  SettlingState<Pending, Preview, Receipt>
> {
  private readonly storageKey: string

  constructor(
    readonly kind: OperationKind<Pending, Receipt>,
    protected readonly dependencies: SectionDependencies,
  ) {
    const storageKey = kind.storageKey + dependencies.userId
    super({ pending: readPending(storageKey, kind.pendingSchema), busy: false })
    this.storageKey = storageKey
  }

  check(): Promise<void> {
    return this.run(async () => {
      const { pending } = this.state
      if (!pending) return
      const receipt = await this.lookUp(pending)
      if (receipt) this.finish(receipt)
      else this.set({ error: this.kind.texts.notFound })
    })
  }

  retry(): Promise<void> {
    return this.run(async () => this.state.pending && this.settle(this.state.pending))
  }

  readonly dropPreview = (): void => this.set({ preview: undefined })

  /** One action at a time: another is dropped. */
  protected async run(action: () => Promise<unknown>): Promise<void> {
    if (this.state.busy) return
    this.set({ busy: true, error: undefined })
    try {
      await action()
    } catch (error) {
      this.set({ error: rewardsErrorText(error) })
    } finally {
      this.set({ busy: false })
    }
  }

  protected post<Answer>(path: string, schema: v.GenericSchema<unknown, Answer>, body: object): Promise<Answer> {
    return checkedAnswer(schema, DesktopRequestClient.post(path, body, this.requestOptions))
  }

  protected async settle(pending: Pending): Promise<void> {
    // This throws when the storage is full, and then nothing is sent.
    localStorage.setItem(this.storageKey, JSON.stringify(pending))
    this.set({ pending })
    const { path, body } = this.kind.request(pending)
    await this.post(path, this.kind.receiptSchema, body).then(
      receipt => this.finish(receipt),
      failure => this.investigate(pending, failure),
    )
  }

  protected finish(receipt: Receipt): void {
    this.forget()
    this.set({ receipt })
    notifyMembershipChanged()
    this.dependencies.reload()
  }

  /** The service has refused the operation, and hasn't carried it out. */
  protected refuse(failure: unknown): void {
    this.forget()
    this.set({ error: rewardsErrorText(failure) })
  }

  /** A request that failed may still have been carried out. Once the section has closed, the look-up isn't sent. */
  private async investigate(pending: Pending, failure: unknown): Promise<void> {
    const { texts } = this.kind
    let receipt: Receipt | undefined
    try {
      receipt = await this.lookUp(pending)
    } catch {
      return this.set({ error: texts.lookupFailed })
    }
    if (receipt) this.finish(receipt)
    else if (isRefusal(failure)) this.refuse(failure)
    else this.set({ error: texts.unconfirmed })
  }

  /** Returns nothing when the service says that it has no such operation. */
  private async lookUp(pending: Pending): Promise<Receipt | undefined> {
    const path = `${this.kind.request(pending).path}/${pending.operation_id}`
    try {
      return await checkedAnswer(this.kind.receiptSchema, DesktopRequestClient.get(path, this.requestOptions))
    } catch (error) {
      if (refusalStatus(error) === 404) return undefined
      throw error
    }
  }

  private forget(): void {
    localStorage.removeItem(this.storageKey)
    this.set({ pending: undefined, preview: undefined })
  }

  private get requestOptions() {
    return { revision: this.dependencies.revision, signal: this.signal }
  }
}

function readPending<Pending>(key: string, schema: v.GenericSchema<unknown, Pending>): Pending | undefined {
  const stored = v.safeParse(v.pipe(v.string(), v.parseJson(), schema), localStorage.getItem(key))
  return stored.success ? stored.output : undefined
}

function isRefusal(failure: unknown): boolean {
  const status = refusalStatus(failure)
  return status >= 400 && status < 500 && status !== 429
}

function notifyMembershipChanged(): void {
  raiseWindowEvent('vrd:membership-changed')
  raiseWindowEvent('vrd:rewards-changed')
}
