import type { DesktopApi } from '../../../common/bridge/index.ts'
import type { SequenceAnswers, SequencePreviewGrant, SequenceRead } from '../../../common/files/index.ts'
import { newId } from '../../../lib/pure/clock.ts'
import { askDesktop } from '../../base/index.ts'

interface SequenceRequestsDependencies {
  desktop: Pick<DesktopApi, 'sequencePreview'>
  grant: SequencePreviewGrant
  onStatus(status: { loading: boolean; error: string }): void
}

/** One screen's requests. The host takes one at a time, so a new one cancels the one before, and only the last counts. */
export class SequenceRequests {
  private latest = 0
  private inFlight = false

  constructor(private readonly dependencies: SequenceRequestsDependencies) {}

  /** Returns nothing for a request that failed or was overtaken. */
  async send<Read extends SequenceRead>(read: Read): Promise<SequenceAnswers[Read['kind']] | undefined> {
    const { grant, onStatus } = this.dependencies
    const number = ++this.latest
    onStatus({ loading: true, error: '' })
    if (this.inFlight) await this.post({ kind: 'cancel' })
    if (number !== this.latest) return undefined

    this.inFlight = true
    const requestId = newId()
    const result = await this.post(read, requestId)
    if (number !== this.latest) return undefined
    this.inFlight = false
    onStatus({ loading: false, error: result.ok ? '' : result.message })
    if (!result.ok) return undefined

    const reply = result.value
    const isOtherRecord = 'recordId' in read && reply.recordId !== read.recordId
    if (reply.requestId !== requestId || reply.version !== grant.version || isOtherRecord) return undefined
    return reply[read.kind] as SequenceAnswers[Read['kind']]
  }

  /** Ends the grant's worker, and drops whatever is still to come. */
  stop(kind: 'cancel' | 'release'): void {
    this.latest++
    this.inFlight = false
    void this.post({ kind })
  }

  private post(request: SequenceRead | { kind: 'cancel' | 'release' }, requestId = newId()) {
    const { desktop, grant } = this.dependencies
    return askDesktop(() => desktop.sequencePreview({ ...request, token: grant.token, requestId }), '读取失败。')
  }
}
