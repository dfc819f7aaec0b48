/*
 * Provides a fake desktop for tests, with builders for the account states, snapshot and settings
 * it answers with. The handlers read the fields of the instance at the time of each request, so a
 * test can replace the snapshot, settings or service answers midway and the next request sees
 * them. Settings are kept under a revision that has to match for an update to be taken.
 */
import type { AccountState, SettledAccountState } from '../../common/account/index.ts'
import type { AppSnapshot } from '../../common/app-snapshot.ts'
import { DesktopError } from '../../common/errors/index.ts'
import { type AppSettingsPatch, type AppSettingsResult, defaultAppSettings } from '../../common/settings/index.ts'
import { initialNoticeState, initialUpdateState } from '../../common/updates/index.ts'
import { FakeDesktop } from '../../tests/support/window/fake-desktop.ts'

const environment = 'test'

export const signedIn = (revision = 1): SettledAccountState => ({
  status: 'signed-in',
  environment,
  revision,
  nickname: '林知远',
})
/**
 * The default is one above that of the signed-in state, so that going from one to the other also
 * changes the revision.
 */
export const signedOut = (revision = 2): SettledAccountState => ({ status: 'signed-out', environment, revision })
export const restoring: AccountState = { status: 'restoring', environment }

export function aSnapshot(facts: Partial<AppSnapshot> = {}): AppSnapshot {
  return {
    edition: 'standard',
    localStoragePreparing: false,
    version: '2.4.0',
    channel: 'beta',
    platform: 'linux',
    architecture: 'x64',
    candidate: true,
    libraryAvailable: false,
    update: initialUpdateState,
    notices: initialNoticeState,
    account: signedIn(),
    runtime: { available: true, verified: true, message: '', version: '1.18.2' },
    ...facts,
  }
}

export function aSettingsResult(
  revision: number,
  patch: AppSettingsPatch = {},
  accountRevision = 1,
): AppSettingsResult {
  // The revision comes last, so that neither the defaults nor the patch can override it.
  return { accountRevision, settings: { ...defaultAppSettings(), ...patch, revision } }
}

/** A desktop with a snapshot, settings and service answers that a test may change at any time. */
export class StandingDesktop extends FakeDesktop {
  snapshot: AppSnapshot
  settings = aSettingsResult(0)
  /** JSON by the end of its path. */
  readonly service: Record<string, unknown> = {}

  constructor(facts: Partial<AppSnapshot> = {}) {
    super()
    this.snapshot = aSnapshot(facts)
    // Read inside the function, so a snapshot that was replaced later is the one returned.
    this.answer('vrd:snapshot', () => this.snapshot)
    this.answer('vrd:desktop-presence', () => ({
      phase: 'running' as const,
      visible: true,
      minimized: false,
      focused: true,
    }))
    this.keepSettings()
    this.answer('vrd:business-request', ({ path }) => {
      // The first key that the path ends with wins, in the order the keys were added. A key
      // "/jobs" answers "/v1/jobs", and a path that no key fits gets status 404 with an empty
      // object.
      const body = Object.entries(this.service).find(([end]) => path.endsWith(end))?.[1]
      const bytes = new TextEncoder().encode(JSON.stringify(body ?? {}))
      return { status: body ? 200 : 404, contentType: 'application/json', bytes, requestId: 'request-1' }
    })
  }

  keepSettings(): void {
    this.answer('vrd:app-settings', update => {
      if (!update) return this.settings
      const { settings } = this.settings
      // An update has to name the revision it was based on. With the settings at 1, an update made
      // from 0 throws and changes nothing.
      if (update.revision !== settings.revision) {
        throw new DesktopError('SETTINGS_CONFLICT', '设置已更新，请刷新后重新确认。')
      }
      // The patch is laid over the current settings, so untouched fields keep their values, and
      // the revision goes up by one, from 0 to 1 at the first update.
      this.settings = aSettingsResult(settings.revision + 1, { ...settings, ...update.patch })
      return this.settings
    })
  }

  changeAccount(account: AccountState): void {
    // The new account has to be in place before the event is pushed, so that a page which asks for
    // the snapshot in response gets it.
    this.snapshot = { ...this.snapshot, account }
    this.push('vrd:account-restored')
  }
}
