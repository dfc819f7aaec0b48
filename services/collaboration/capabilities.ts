/*
 * Records which features are switched off and answers questions about them. The table holds the
 * names that are off, so an empty table means that everything is on. The name lists feed both the
 * Capability type and the flags sent to clients.
 */
import { HttpRefusal } from '../http/http-refusal.ts'
import type { RecordDependencies } from '../store/record-dependencies.ts'

/**
 * A name added to one of these lists becomes a valid capability and appears in the bootstrap
 * answer, in the object that its list fills.
 */
export const features = [
  'groups_enabled',
  'notifications_enabled',
  'message_pagination',
  'official_stickers',
  'composed_messages',
  'unread_available',
] as const

export const conversationTools = [
  'message_recall',
  'message_pins',
  'preferences',
  'files',
  'history_search',
  'delete_friend',
] as const

export const sharingCapabilities = [
  'publication',
  'permanent_shares',
  'single_file_attachment',
  'local_files_snapshot',
  'direct_merged',
  'direct_forward',
  'library_objects_snapshot',
  'agent_record_snapshot',
  'agent_text_snapshot',
  'save_copy',
  'agent_source_context',
] as const

/**
 * The two names outside the lists can be set and asked for, but don't appear among the flags built
 * from the lists.
 */
export type Capability =
  | (typeof features | typeof conversationTools | typeof sharingCapabilities)[number]
  | 'media_leases'
  | 'feedback_contact'

export const capabilityTables = 'CREATE TABLE capabilities_off (name TEXT PRIMARY KEY)'

/** What the messenger offers: everything, until a test plays an older service. */
export class Capabilities {
  constructor(private readonly dependencies: RecordDependencies) {}

  set(name: Capability, on: boolean): void {
    // Both statements may be repeated: deleting a missing name does nothing, and a second insert
    // of the same name is ignored.
    const sql = on ? 'DELETE FROM capabilities_off WHERE name = ?' : 'INSERT OR IGNORE INTO capabilities_off VALUES (?)'
    this.dependencies.database.run(sql, name)
  }

  has(name: Capability): boolean {
    return !this.dependencies.database.find('SELECT 1 FROM capabilities_off WHERE name = ?', name)
  }

  require(name: Capability): void {
    // Meant for the start of an operation, since it throws instead of returning an answer.
    if (!this.has(name)) throw new HttpRefusal(404, 'CAPABILITY_OFF', '当前协作服务尚未开放此功能。')
  }

  flags(names: readonly Capability[]): Record<string, boolean> {
    return Object.fromEntries(names.map(name => [name, this.has(name)]))
  }
}
