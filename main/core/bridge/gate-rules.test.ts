/*
 * Pins down which channels the gate rules close under each condition, and which reason wins when
 * several apply. The lists are compared as whole sets over all gated channels, so a channel that
 * opens or closes unexpectedly fails the test.
 */
import { expect, test } from 'vitest'
import { type GatedChannel, gatedRequests } from '../../../common/bridge/index.ts'
import type { Edition } from '../../../common/build.ts'
import { toDesktopError } from '../../../common/errors/index.ts'
import { checkChannelOpen, type GateConditions } from './gate-rules.ts'

/**
 * Taken from the same table that the gate registers, so a new channel takes part in these tests by
 * itself.
 */
const channels = Object.keys(gatedRequests) as GatedChannel[]

/**
 * Starts from a state in which nothing is closed and changes only the given conditions. It returns
 * the code of the refusal, or undefined if the channel is open.
 */
function refusal(channel: GatedChannel, conditions: Partial<GateConditions>, payload?: unknown): string | undefined {
  const open = { localStoragePreparing: false, restoringAccount: false, releaseBlocked: false }
  try {
    checkChannelOpen(channel, { edition: 'standard', ...open, ...conditions }, payload)
  } catch (error) {
    return toDesktopError(error).code
  }
}

/**
 * Splits at any white space, so that the lists may run over several lines, and adds the prefix:
 * `login` becomes `vrd:login`.
 */
const named = (names: string) => new Set(names.split(/\s+/).map(name => `vrd:${name}`))

// The families that the rules match by pattern are written out here, channel by channel. A new
// `cloud-` channel is refused without a change to the rules, but must be added to this list.
test('the standard edition refuses nothing, and the enterprise edition what needs the maker’s services', () => {
  const refusedBy = (edition: Edition) => new Set(channels.filter(channel => refusal(channel, { edition })))
  expect(refusedBy('standard')).toEqual(new Set())
  expect(refusedBy('enterprise')).toEqual(
    named(`login logout register password-recovery recover-account
      registration-code registration-agreements registration-document
      business-request business-sync share answer-feedback device research-directory
      check-updates select-update-channel install-update open-download-page
      avatar-library avatar-read avatar-subscribe library-list library-preview
      cloud-transfer cloud-transfer-tasks cloud-drop cloud-preview cloud-plan-migration
      collaboration-view collaboration-query collaboration-draft collaboration-send
      collaboration-image collaboration-images-warm
      sandbox-query sandbox-submit sandbox-cancel sandbox-preview`),
  )
})

const alwaysOpen =
  'snapshot desktop-presence window-preferences notice-state check-updates open-download-page diagnostic-status'
/**
 * Builds on the shorter list as the rules do: whatever is open while storage is prepared stays
 * open under the other two conditions.
 */
const waysOut = `${alwaysOpen} diagnostic-export install-update recover-account notice-refresh notice-event`

test.each<[Partial<GateConditions>, string]>([
  [{ localStoragePreparing: true }, alwaysOpen],
  [{ restoringAccount: true }, `${waysOut} runtime-check`],
  [
    { releaseBlocked: true },
    `${waysOut} diagnostic-create login logout register password-recovery avatar-library business-draft
      registration-code registration-agreements registration-document`,
  ],
])('under %j, only the named channels are open', (conditions, open) => {
  expect(new Set(channels.filter(channel => !refusal(channel, conditions)))).toEqual(named(open))
})

// The rows with two conditions fix the order of the checks: edition, storage, account, release.
// `vrd:runtime-check` passes the account check, so the blocked release is what refuses it in the
// fourth row.
test.each<[GatedChannel, Partial<GateConditions>, string | undefined]>([
  ['vrd:login', { edition: 'enterprise', localStoragePreparing: true }, 'FEATURE_UNAVAILABLE'],
  ['vrd:runtime-check', { localStoragePreparing: true, restoringAccount: true }, 'LOCAL_STORAGE_PREPARING'],
  ['vrd:workbench', { restoringAccount: true, releaseBlocked: true }, 'ACCOUNT_RESTORING'],
  ['vrd:runtime-check', { restoringAccount: true, releaseBlocked: true }, 'UPDATE_REQUIRED'],
  ['vrd:login', { releaseBlocked: true }, undefined],
  ['vrd:business-draft', { edition: 'enterprise' }, undefined],
])('%s under %j: %s', (channel, conditions, code) => {
  expect(refusal(channel, conditions)).toBe(code)
})

// Both channels are closed as such under a blocked release, and only the kind in the payload opens
// them.
test.each<[GatedChannel, string, string | undefined]>([
  ['vrd:workbench', 'draft', undefined],
  ['vrd:workbench', 'send', 'UPDATE_REQUIRED'],
  ['vrd:file-action', 'save', undefined],
  ['vrd:file-action', 'read', 'UPDATE_REQUIRED'],
])('under a blocked release, %s with the kind %s: %s', (channel, kind, code) => {
  expect(refusal(channel, { releaseBlocked: true }, { kind })).toBe(code)
})
