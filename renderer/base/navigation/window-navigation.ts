/*
 * Creates the window's navigation once, when the module loads, so that its users share one router
 * and one set of guards.
 */
import { useStore } from '../store/index.ts'
import type { RouteLocation } from './memory-router.ts'
import { createNavigation, type Navigate } from './navigation.ts'

export const windowNavigation = createNavigation('/home')

export const { registerLeaveGuard } = windowNavigation

export function useGuardedNavigate(): Navigate {
  return windowNavigation.navigate
}

export function useLocation(): RouteLocation {
  return useStore(windowNavigation.router).location
}
