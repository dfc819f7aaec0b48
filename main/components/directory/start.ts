/*
 * Puts the directory store together with the account, the service and the disk. The window reaches
 * it through one channel and chooses between read and refresh itself. Code in this process gets
 * `readDirectory`, which tries a refresh first and falls back to the copy.
 */
import { join } from 'node:path'
import type { ServiceEnvironment } from '../../../common/build.ts'
import type { DirectoryRequest } from '../../../common/components/index.ts'
import { DesktopError } from '../../../common/errors/index.ts'
import type { Sealer } from '../../../lib/files/sealed-store.ts'
import { MiB } from '../../../lib/pure/sizes.ts'
import type { AccountServices } from '../../account/index.ts'
import type { DesktopCore } from '../../core/index.ts'
import { ResearchDirectoryStore } from './research-directory-store.ts'

interface StartDependencies
  extends Pick<DesktopCore, 'paths' | 'clock' | 'registerHandler'>,
    Pick<AccountServices, 'account' | 'businessRequests'> {
  service: ServiceEnvironment
  sealer: Sealer
}

export function startResearchDirectory(dependencies: StartDependencies) {
  const { paths, clock, registerHandler, account, businessRequests, service, sealer } = dependencies

  async function fetch(locale: string, revision: number): Promise<unknown> {
    const path = `/v1/journal-directory?locale=${locale}`
    const { status, bytes } = await businessRequests.businessRequest({ method: 'GET', path, revision })
    // Throwing here leaves the stored copy untouched, because the store writes only after a fetch
    // has succeeded. A body of exactly 8 MiB still passes.
    if (status < 200 || status > 299 || bytes.length > 8 * MiB) {
      throw new DesktopError('DIRECTORY_UNAVAILABLE', '目录暂时不可用。')
    }
    return JSON.parse(new TextDecoder().decode(bytes))
  }

  const store = new ResearchDirectoryStore({
    root: join(paths.userData, 'research-directory'),
    // Called again at every check of a fence, so it has to report the present account and not one
    // remembered from the start.
    identity: () => ({ owner: account.accountKey(), revision: account.state().revision }),
    environment: `${service.environment}|${service.origin}`,
    fetch,
    sealer,
    clock,
  })
  registerHandler('vrd:research-directory', request => store.action(request))

  /** The service's directory, or else the last one that was seen. */
  function readDirectory(locale: DirectoryRequest['locale']) {
    // Read once for both requests. If the account changes while the refresh runs, the fallback
    // fails as well, instead of returning another account's directory. Without any copy it gives
    // null.
    const { revision } = account.state()
    return store
      .action({ kind: 'refresh', locale, revision })
      .catch(() => store.action({ kind: 'read', locale, revision }))
  }
  return { readDirectory }
}
