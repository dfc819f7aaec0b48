/*
 * Holds the read marks for one account revision and mirrors them to a stored draft. New workspace
 * lists and acknowledged tickets both pass through `change`, which publishes the new map and then
 * saves it. Until a read has succeeded changes are dropped, but the latest workspace list is
 * remembered and reconciled as soon as the marks are in.
 */
import type { DesktopApi } from '../../../common/bridge/index.ts'
import { askDesktop } from '../ask-desktop.ts'
import { SaveLoop, Store } from '../store/index.ts'
import {
  acknowledgeCloudRead,
  type CloudReadMarks,
  type CloudReadTicket,
  type CloudSessionTarget,
  type CloudWorkspace,
  cloudReadTicket,
  parseCloudReadMarks,
  reconcileCloudReadMarks,
} from './cloud-read-marks.ts'

interface ReadMarksState {
  records: CloudReadMarks
  /** Nothing changes before, so that a record that couldn't be read is never written over. */
  loaded: boolean
  error: string
}

const key = 'cloud-session-reads-v1'

/** Cloud sessions carry no unread mark that the window could clear, so it keeps its own. */
export class CloudReadMarksStore extends Store<ReadMarksState> {
  private readonly saves: SaveLoop
  private workspaces: CloudWorkspace[] = []
  private loading = false

  constructor(
    private readonly desktop: DesktopApi,
    private readonly revision: number,
  ) {
    super({ records: {}, loaded: false, error: '' })
    // Reads the state when it is called, not when it is built, so a later save carries the marks
    // of that moment.
    const write = () =>
      desktop.businessDraft({ kind: 'write', key, revision, value: { version: 1, records: this.state.records } })
    this.saves = new SaveLoop({
      write: () => askDesktop(write),
      onSettled: ({ ok }) => this.set({ error: ok ? '' : '云端已读记录暂未保存' }),
    })
  }

  follow(workspaces: CloudWorkspace[]): void {
    this.workspaces = workspaces
    this.change(records => reconcileCloudReadMarks(records, workspaces))
  }

  ticket(target: CloudSessionTarget): CloudReadTicket | undefined {
    return cloudReadTicket(this.state.records, target)
  }

  acknowledge(ticket: CloudReadTicket): void {
    this.change(records => acknowledgeCloudRead(records, ticket))
  }

  /** Also the first read. */
  retry(): Promise<void> {
    return this.state.loaded ? this.saves.save() : this.load()
  }

  private async load(): Promise<void> {
    // A second call during a read returns at once and doesn't wait for the first.
    if (this.loading) return
    this.loading = true
    const result = await askDesktop(() => this.desktop.businessDraft({ kind: 'read', key, revision: this.revision }))
    this.loading = false
    if (!result.ok) return this.set({ error: '云端已读记录暂未读取' })
    this.set({ records: parseCloudReadMarks(result.value), loaded: true, error: '' })
    // Must come after `loaded` is set, or `change` would drop it.
    this.follow(this.workspaces)
  }

  private change(apply: (records: CloudReadMarks) => CloudReadMarks): void {
    if (!this.state.loaded) return
    const records = apply(this.state.records)
    // Compares identity, not content: `apply` has to return the same map when nothing changed, or
    // each new list would cause a write.
    if (records === this.state.records) return
    this.set({ records })
    this.saves.markChanged()
    void this.saves.save()
  }
}
