/*
 * Gives views one shared `TaskStatusStore` per window, through hooks that observe it and functions
 * that refresh it or send a command. A view with a scope first makes the store adopt it, then
 * observes, and sees the empty state for as long as the two scopes differ.
 */
import { useEffect, useLayoutEffect } from 'react'
import type { BrowserTaskControlRequest, TaskOverview } from '../../../common/workbench/index.ts'
import { useStore } from '../store/index.ts'
import { noTaskStatus, type TaskStatusState, TaskStatusStore } from './task-status-store.ts'

/**
 * Made on first use, so importing the module doesn't touch `window.desktop` yet.
 */
let windowStore: TaskStatusStore | undefined

function taskStatus(): TaskStatusStore {
  windowStore ??= new TaskStatusStore(window.desktop)
  return windowStore
}

/** With a `scope`, the account revision, the view never sees the tasks of another account. */
export function useTaskStatus(scope?: number): TaskOverview {
  return useObserved(scope, state => state.overview)
}

export function useTaskStatusFreshness(scope: number): { loaded: boolean; stale: boolean } {
  return useObserved(scope, ({ loaded, stale }) => ({ loaded, stale }))
}

export function refreshTaskStatus(): Promise<void> {
  return taskStatus().refresh()
}

export function sendBrowserTaskControl(request: BrowserTaskControlRequest): Promise<TaskOverview> {
  return taskStatus().send(request)
}

function useObserved<Selected>(scope: number | undefined, select: (state: TaskStatusState) => Selected): Selected {
  const store = taskStatus()
  // Layout effects run before the effect below, so the scope is set by the time the first observer
  // starts the feed, and one read is enough.
  useLayoutEffect(() => {
    if (scope !== undefined) store.adopt(scope)
  }, [store, scope])
  useEffect(() => store.observe(), [store])
  return useStore(store, state => select(scope === undefined || scope === state.scope ? state : noTaskStatus))
}
