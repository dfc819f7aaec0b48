export { LatestRun } from './latest-run.ts'
export { endAll, Store } from './store.ts'
export { useOwnedStore, useStore } from './use-store.ts'
export { type CancelTimer, ViewTimers } from './view-timers.ts'
