export { isDeliverablesCall, reconcileDeliverables } from './reconcile-deliverables.ts'
export { reconcileHitl } from './reconcile-hitl.ts'
