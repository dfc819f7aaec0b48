import { Emitter, type Unsubscribe } from '../../../lib/pure/emitter.ts'
import { MemoryRouter, type NavigateOptions } from './memory-router.ts'
import { type Guard, NavigationSwitchGuard } from './switch-guard.ts'

/** `prepare` runs once the guards have agreed, just before the move. Returns whether the move happened. */
export type Navigate = (target: string | number, options?: NavigateOptions, prepare?: () => unknown) => Promise<boolean>

export type Navigation = ReturnType<typeof createNavigation>

/** The one gate for leaving a view. */
export function createNavigation(firstPath: string) {
  const router = new MemoryRouter(firstPath)
  const leaveGuards = new Set<Guard>()
  const events = new Emitter<{ failure: [text: string] }>()
  const switchGuard = new NavigationSwitchGuard(confirmLeaveGuards, text => events.emit('failure', text))
  let counter = 0
  let lastRevision: number | undefined

  router.subscribe(advanceNavigationCounter)

  function advanceNavigationCounter(): void {
    counter++
  }

  async function confirmLeaveGuards(): Promise<boolean> {
    for (const guard of [...leaveGuards]) {
      if (!(await guard())) return false
    }
    return true
  }

  function request(action: () => unknown): Promise<boolean> {
    advanceNavigationCounter()
    return switchGuard.request(action)
  }

  const navigate: Navigate = (target, options, prepare) =>
    request(async () => {
      await prepare?.()
      router.navigate(target, options)
    })

  return {
    router,
    navigate,
    confirmLeaveGuards,
    advanceNavigationCounter,
    /** An operation that opens something at its end does so only if this is what it was at its start. */
    readNavigationCounter: () => counter,
    requestLeave: () => request(() => {}),
    /** Switch guards are asked after the leave guards, and only by navigations. */
    registerSwitchGuard: (guard: Guard) => switchGuard.register(guard),
    onNavigationGuardFailure: (listener: (text: string) => void) => events.on('failure', listener),

    registerLeaveGuard(guard: Guard): Unsubscribe {
      leaveGuards.add(guard)
      return () => void leaveGuards.delete(guard)
    },

    /** No switch that was asked for under another account revision completes. */
    resetNavigationGuard(revision: number): void {
      if (revision === lastRevision) return
      lastRevision = revision
      switchGuard.invalidate()
    },
  }
}
