import { leaseDurationMs, meansNoLeases, mediaLeasePath } from '../../../common/collaboration/index.ts'
import { inBatches } from '../../../lib/pure/in-batches.ts'
import { fieldsOf } from '../../../lib/pure/records.ts'
import { DesktopRequestClient, raiseWindowEvent, refusalStatus } from '../../base/index.ts'
import { imageStore } from './window-media.ts'

const pathsPerRequest = 12
const protectedPath = /^\/api\/v1\/collaboration\/(direct-file-grants|research-messages|conversation-features)\//

/** Until when each path may be shown; one that is refused is missing. Nothing, from a service that has no leases. */
export async function requestLeases(paths: string[], signal?: AbortSignal): Promise<Map<string, number> | undefined> {
  const askedAt = Date.now()
  try {
    const { items } = fieldsOf(await DesktopRequestClient.post(mediaLeasePath, { paths }, { signal }))
    if (!Array.isArray(items) || items.length !== paths.length) throw new Error('Invalid media lease')
    const granted = items.map(fieldsOf).filter(item => item.allowed === true && leaseDurationMs(item.lease_seconds) > 0)
    return new Map(granted.map(item => [String(item.path), askedAt + leaseDurationMs(item.lease_seconds)]))
  } catch (error) {
    if (meansNoLeases(refusalStatus(error))) return undefined
    throw error
  }
}

/** Keeps the pictures on screen for as long as the service allows it. One that it can't vouch for goes at once. */
export async function renewMediaLeases(): Promise<void> {
  const shown = imageStore.activePaths().filter(path => protectedPath.test(path))
  for (const paths of inBatches(shown, pathsPerRequest)) {
    const leases = await requestLeases(paths).catch(() => new Map<string, number>())
    if (!leases) return
    for (const path of paths) {
      if (leases.has(path)) imageStore.renew(path, leases.get(path))
      else withdraw(path)
    }
  }
}

function withdraw(path: string): void {
  imageStore.invalidate(path)
  raiseWindowEvent('vrd:media-invalidated', { path })
}
