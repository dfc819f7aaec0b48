import type { AppId, AppTabId } from './app-catalog.ts'

export interface AppTabsState {
  tabs: AppId[]
  active: AppTabId
  /** In the order of their last activation, the latest last. */
  recent: AppTabId[]
}

export function activateTab(state: AppTabsState, id: AppTabId): AppTabsState {
  if (id !== 'navigation' && !state.tabs.includes(id)) return state
  return { tabs: state.tabs, active: id, recent: [...state.recent.filter(other => other !== id), id] }
}

/** A new tab comes right after the active one; the navigation tab stands before all. */
export function openTab(state: AppTabsState, appId: AppId): AppTabsState {
  const { tabs, active } = state
  if (tabs.includes(appId)) return activateTab(state, appId)
  const place = active === 'navigation' ? 0 : tabs.indexOf(active) + 1
  return activateTab({ ...state, tabs: tabs.toSpliced(place, 0, appId) }, appId)
}

export function closeTabs({ tabs, active, recent }: AppTabsState, closed: readonly AppTabId[]): AppTabsState {
  const stays = (id: AppTabId) => !closed.includes(id)
  return {
    tabs: tabs.filter(stays),
    active: stays(active) ? active : (recent.findLast(stays) ?? 'navigation'),
    recent: recent.filter(stays),
  }
}

/** Returns the same list when nothing is to be moved. */
export function moveTab(tabs: AppId[], moved: AppId, target: AppId, side: 'before' | 'after'): AppId[] {
  const others = tabs.filter(id => id !== moved)
  const place = others.indexOf(target)
  if (place < 0 || !tabs.includes(moved)) return tabs
  return others.toSpliced(side === 'after' ? place + 1 : place, 0, moved)
}

/** Where a key moves the focus, if it does. */
export function tabForKey(tabs: AppId[], from: AppTabId, key: string): AppTabId | undefined {
  const order: AppTabId[] = ['navigation', ...tabs]
  const place = order.indexOf(from)
  const places: Record<string, number> = {
    ArrowRight: (place + 1) % order.length,
    ArrowLeft: place - 1,
    Home: 0,
    End: -1,
  }
  const next = places[key]
  return next === undefined ? undefined : order.at(next)
}
