import type { SessionStatusInfo } from '../../../common/workbench/index.ts'

/** Numbers the status records of each session, so that the window can tell a late one from a new one. */
export class StatusVersions {
  private readonly last = new Map<string, { signature: string; version: number }>()

  /** The numbers start anew with the application, and the id tells the two counts apart. */
  constructor(private readonly sourceId: string) {}

  stamp(accountKey: string, sessionId: string, info: SessionStatusInfo): SessionStatusInfo {
    const key = `${accountKey}\0${sessionId}`
    const signature = JSON.stringify(info)
    const last = this.last.get(key)
    const version = last?.signature === signature ? last.version : (last?.version ?? 0) + 1
    this.last.set(key, { signature, version })
    return { ...info, source: `local:${this.sourceId}`, version }
  }
}
