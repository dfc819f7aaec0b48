import { hasCode } from '../../../common/errors/index.ts'
import type { Unsubscribe } from '../../../lib/pure/emitter.ts'
import { type CancelTimer, keepUnchanged, LatestRun, onWindowEvent, refusalStatus, Store } from '../../base/index.ts'
import { CloudComputerClient, type CloudWorkspace } from '../client/index.ts'
import {
  type CloudPicture,
  emptyPicture,
  type Reading,
  withFailedRound,
  withRound,
  withWorkspace,
} from './cloud-picture.ts'

export interface CloudComputersState extends CloudPicture {
  /** A round is running. */
  loading: boolean
}

const intervalMs = { hidden: 60_000, usual: 15_000, fast: 5000 }

/** The one picture of an account revision. It is polled while any view watches it, as fast as the keenest asks. */
export class CloudComputersStore extends Store<CloudComputersState> {
  private readonly rounds = new LatestRun()
  private readonly watchers = new Set<{ fast: boolean }>()
  /** The computers of which a workspace was accepted since the running round began. */
  private touched = new Set<string>()
  private cancelNextRound?: CancelTimer
  private stopListening?: Unsubscribe

  constructor(readonly revision: number) {
    super({ ...emptyPicture, loading: false })
  }

  watch(fast: boolean): Unsubscribe {
    const watcher = { fast }
    if (this.watchers.size === 0) this.stopListening = onWindowEvent('focus', this.refresh)
    this.watchers.add(watcher)
    this.refresh()
    return () => {
      this.watchers.delete(watcher)
      if (this.watchers.size === 0) this.rest()
    }
  }

  readonly refresh = (): void => {
    this.cancelNextRound?.()
    this.touched = new Set()
    this.set({ loading: true })
    this.rounds
      .run(
        signal => readAll(new CloudComputerClient(this.revision, signal)),
        readings =>
          this.endRound(readings ? withRound(this.state, readings, this.touched) : { ...emptyPicture, loaded: true }),
      )
      .catch(failure => this.endRound(withFailedRound(this.state, isWithoutComputers(failure))))
  }

  /** For a workspace that was read elsewhere. A round that began earlier doesn't undo it. */
  readonly accept = (workspace: CloudWorkspace): void => {
    this.touched.add(workspace.computer.id)
    this.show(withWorkspace(this.state, workspace), this.state.loading)
  }

  private endRound(picture: CloudPicture): void {
    this.show(picture, false)
    if (this.watchers.size === 0) return
    const pace = document.hidden ? 'hidden' : [...this.watchers].some(({ fast }) => fast) ? 'fast' : 'usual'
    this.cancelNextRound = this.timers.after(intervalMs[pace], this.refresh)
  }

  private show(picture: CloudPicture, loading: boolean): void {
    this.set(keepUnchanged(this.state, { ...picture, loading }))
  }

  private rest(): void {
    this.stopListening?.()
    this.cancelNextRound?.()
    this.rounds.abort()
    this.set({ loading: false })
  }
}

/** A service that has none answers 404, and nobody has any without an account, as in the enterprise edition. */
const isWithoutComputers = (failure: unknown) => refusalStatus(failure) === 404 || hasCode(failure, 'LOGIN_REQUIRED')

/** Returns nothing when cloud computers aren't open to the account. */
async function readAll(client: CloudComputerClient): Promise<Reading[] | undefined> {
  const { enabled } = await client.catalog()
  if (!enabled) return undefined
  const { items } = await client.computers()
  const reads = await Promise.allSettled(items.map(({ id }) => client.workspace(id)))
  return items.map((computer, index) => {
    const read = reads[index]
    return { computer, workspace: read?.status === 'fulfilled' ? read.value : undefined }
  })
}
