import type { BusinessChangesEvent } from '../../common/account/index.ts'
import type { Unsubscribe } from '../../lib/pure/emitter.ts'

/** What views that don't know each other tell one another, with the detail of each. */
interface WindowEvents {
  'vrd:account-changed': []
  'vrd:membership-changed': []
  'vrd:rewards-changed': []
  'vrd:add-to-plan': [detail?: { association?: unknown }]
  /** `null` once the upload has ended. */
  'vrd:resource-progress': [detail: { name: string; phase: string; percent: number } | null]
  'vir:collaboration-unread-changed': [detail?: { total?: number }]
  'vrd:file-draft-navigation': []
  /** A push of the change feed that may have changed something on screen. */
  'vrd:business-changes': [detail: BusinessChangesEvent]
  'vrd:native-window-change': []
  'vrd:collaboration-retry': []
  /** An operation for a cloud computer has been stored. */
  'vrd:cloud-pending-changed': [detail: { revision: number; operationId: string }]
  /** A context menu of the messenger opens, so any other closes. */
  'vrd:image-menu-open': []
  /** Without a path, every picture of the messenger. */
  'vrd:media-invalidated': [detail?: { path: string }]
  'vrd:share-outbox-changed': []
  /** A share has been saved into the drive. */
  'vrd:library-updated': []
  online: []
  offline: []
  focus: []
}

export function raiseWindowEvent<Name extends keyof WindowEvents>(name: Name, ...[detail]: WindowEvents[Name]): void {
  window.dispatchEvent(new CustomEvent(name, { detail }))
}

export function onWindowEvent<Name extends keyof WindowEvents>(
  name: Name,
  listener: (detail: WindowEvents[Name][0]) => void,
): Unsubscribe {
  const hear = (event: Event) => listener(event instanceof CustomEvent ? (event.detail ?? undefined) : undefined)
  window.addEventListener(name, hear)
  return () => window.removeEventListener(name, hear)
}
