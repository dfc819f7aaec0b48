import { expect, test } from 'vitest'
import { type GatedChannel, gatedRequests } from '../../../common/bridge/index.ts'
import { toDesktopError } from '../../../common/errors/index.ts'
import { checkChannelOpen, type GateConditions } from './gate-rules.ts'

const channels = Object.keys(gatedRequests) as GatedChannel[]

function refusal(channel: GatedChannel, conditions: Partial<GateConditions>): string | undefined {
  const open = { localStoragePreparing: false, restoringAccount: false, releaseBlocked: false }
  try {
    checkChannelOpen(channel, { edition: 'standard', ...open, ...conditions })
  } catch (error) {
    return toDesktopError(error).code
  }
}

test.each<[Partial<GateConditions>, number]>([
  [{}, 114],
  [{ edition: 'enterprise' }, 114 - 38],
  [{ localStoragePreparing: true }, 7],
  [{ restoringAccount: true }, 13],
  [{ releaseBlocked: true }, 21],
])('under %j, %i channels are open', (conditions, count) => {
  expect(channels.filter(channel => !refusal(channel, conditions))).toHaveLength(count)
})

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
