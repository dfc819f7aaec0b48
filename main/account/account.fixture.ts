/*
 * Builds the real account services over a credential store in memory and a scripted service, and
 * hands both back so that a test can script answers and inspect what was stored. Further helpers
 * move fake time, collect observations and turn failures into comparable text. The clock and the
 * observation sink are global, so their helpers register the undoing with the running test and
 * must be called inside one.
 */
import { onTestFinished, vi } from 'vitest'
import type { DesktopError } from '../../common/errors/index.ts'
import type { ObservationEvent } from '../../common/observation.ts'
import { systemClock } from '../../lib/pure/clock.ts'
import { setObservationSink } from '../core/index.ts'
import type { AccountDrafts } from './account-drafts.ts'
import { type AccountServicesDependencies, createAccountServices } from './account-services.ts'
import { ScriptedService } from './scripted-service.fixture.ts'
import type { AccountCredentialStore } from './session/credential-store.ts'

export const origin = 'https://services.example'
export const anna = { phone: '13800000001', password: 'annas-password' }
export const boris = { phone: '13800000002', password: 'boris-password' }
export const hex32 = 'a'.repeat(32)

/**
 * Differs by phone number, so a comparison shows whose session is held.
 */
export const tokenOf = ({ phone }: { phone: string }) => `token-${phone}`

class MemoryCredentials implements AccountCredentialStore {
  constructor(public held?: unknown) {}

  read = async () => this.held
  write: AccountCredentialStore['write'] = async credential => {
    this.held = credential
  }
  clear = async () => {
    this.held = undefined
  }
  accountNamespace: AccountCredentialStore['accountNamespace'] = async identity => identity.legacy
}

export class MemoryDrafts implements AccountDrafts {
  readonly values = new Map<string, unknown>()

  action: AccountDrafts['action'] = async request => {
    // Copies on the way in and out, so neither side can alter a stored value through an object it
    // still holds.
    if (request.kind === 'write') this.values.set(request.key, structuredClone(request.value))
    // A key that was never written reads as `null`, which is also the answer to a write.
    return request.kind === 'read' ? (structuredClone(this.values.get(request.key)) ?? null) : null
  }
}

/** Nobody is signed in yet, and the services are scripted. */
export function anAccount(given: Partial<AccountServicesDependencies> & { stored?: unknown } = {}) {
  const service = new ScriptedService()
  const store = new MemoryCredentials(given.stored)
  // `given` comes last and can replace each default. The returned `service` and `store` are still
  // the ones made here: a test that passes its own `network` must keep hold of the service behind
  // it.
  const services = createAccountServices({
    store,
    service: { environment: 'develop', origin },
    version: '0.1.0',
    clock: systemClock,
    network: service,
    ...given,
  })
  return { ...services, service, store }
}

/** Anna has signed in, and the record of requests starts after that. */
export async function aSignedInAccount(given: Partial<AccountServicesDependencies> = {}) {
  const made = anAccount(given)
  await made.signInDesk.login(anna)
  made.service.sent.length = 0
  return made
}

export type TestAccount = ReturnType<typeof anAccount>

/** Timers and the date stand still until the test moves them. */
export function ownTheClock(): (ms: number) => Promise<unknown> {
  // Only these three are faked. Intervals, for instance, run in real time and don't follow the
  // returned function.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'], now: Date.UTC(2030, 0, 1) })
  onTestFinished(() => void vi.useRealTimers())
  // The async variant also lets promise callbacks run between timers, so that work can set its
  // next timer within the same step.
  return ms => vi.advanceTimersByTimeAsync(ms)
}

/** By a day, for a test that owns the clock. Timers go on as they were. */
export function setTheClockBack(): void {
  // Right after `ownTheClock`, this leads from 1 January 2030 to 31 December 2029.
  vi.setSystemTime(Date.now() - 86_400_000)
}

export function collectObservations(): ObservationEvent[] {
  const events: ObservationEvent[] = []
  // Fills the array that the caller already holds, until the test ends.
  setObservationSink(event => void events.push(event))
  onTestFinished(() => setObservationSink(undefined))
  return events
}

/** `CODE message`, with `#` for a diagnostic number, or `no failure`. */
export function failureOf(work: Promise<unknown> | (() => unknown)): Promise<string> {
  // A function is called inside the async wrapper, so that a synchronous throw becomes a rejection
  // too. The number is cut off together with the space and label before it: code `X` with the
  // message `Failed 诊断编号：` and 36 characters of id gives `X Failed#`.
  return (async () => (typeof work === 'function' ? work() : work))().then(
    () => 'no failure',
    ({ code, message }: DesktopError) => `${code} ${message.replace(/ 诊断编号：[0-9a-f-]{36}$/, '#')}`,
  )
}
