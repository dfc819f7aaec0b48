import type { DraftKind } from '../../../common/drafts/index.ts'
import { DesktopError, invalidInput } from '../../../common/errors/index.ts'
import { validateCloudSidebarOperation, validateSessionShortcuts } from '../../../common/projects/index.ts'
import { fieldsOf } from '../../../lib/pure/records.ts'
import { KiB, MiB } from '../../../lib/pure/sizes.ts'
import { isCloudOperation, isPlanOperation } from './stored-operations.ts'

/** Of the JSON text of any value, in characters, and of any staged file, in bytes. */
export const maxDraftSize = 128 * MiB

/** In characters. Who writes the plans makes them fit, since no run can be recorded otherwise. */
export const longestPlansWorkspace = 512 * KiB

/** The keys that have more rules than the table below can hold. */
export const draftKeys = {
  notifications: 'desktop-notifications-v1',
  cloudComputerPending: 'cloud-computer-pending-v1',
  cloudSidebarPending: 'cloud-sidebar-operation-v1',
  plansWorkspace: 'plans-workspace-v1',
  plansPending: 'plans-cloud-pending-v1',
  plansMigrationJournal: 'plans-cloud-migration-private-v1',
  projectOrganization: 'project-organization-v1',
} as const

/** Each key is open to one sort of caller. `store` is the store itself, on behalf of a method with rules of its own. */
export type DraftCaller = 'public' | 'internal' | 'store'

export interface KeyRule {
  key: string | RegExp
  caller?: Exclude<DraftCaller, 'public'>
  /** Whether files may be staged beside the value. */
  hasFiles?: true
  /** The value guards against doing something twice, so it must survive a power cut once the write has answered. */
  durable?: true
  limit?: { characters: number; refusal: string; accepts?(value: unknown): boolean }
  fileLimit?: { bytes: number; refusal: string }
  /**
   * For a key whose readers can do nothing before they have read it. A value that is damaged, or that this refuses, is
   * put aside when it is read, and the key starts anew.
   */
  isUsable?(stored: unknown): boolean
}

const anything = () => true

const smallState = { characters: 8 * KiB, refusal: '会话状态超过保存限制。' }

const keyRules: KeyRule[] = [
  { key: /^(direct|group)-conversation-list-preferences$/, isUsable: anything },
  { key: /^(direct|group)-[\w-]{1,150}$/, hasFiles: true },
  {
    key: /^answer-feedback-[a-f0-9]{64}$/,
    hasFiles: true,
    limit: { characters: MiB, refusal: '反馈草稿超过保存限制。' },
    isUsable: draft => Array.isArray(fieldsOf(draft).images),
  },
  {
    key: 'cloud-composer-v1',
    hasFiles: true,
    limit: { characters: 4 * MiB, refusal: '云端草稿超过保存限制。' },
    fileLimit: { bytes: 20 * MiB, refusal: '草稿附件超过 20 MiB。' },
    isUsable: anything,
  },
  { key: /^collaboration-(inbox-selection|expressions)$/, limit: smallState, isUsable: anything },
  { key: /^business-sync-(drive|collaboration)-user-[1-9]\d*$/, limit: smallState },
  { key: draftKeys.notifications, limit: { characters: 64 * KiB, refusal: '提醒状态超过保存限制。' } },
  {
    key: 'sidebar-session-shortcuts-v1',
    limit: { characters: MiB, refusal: '无效的快捷入口设置。', accepts: validateSessionShortcuts },
    isUsable: validateSessionShortcuts,
  },
  {
    key: 'cloud-session-reads-v1',
    limit: { characters: MiB, refusal: '云端已读记录超过保存限制。' },
    isUsable: anything,
  },
  {
    key: draftKeys.cloudComputerPending,
    durable: true,
    limit: { characters: 128 * KiB, refusal: '云端操作超过保存限制。' },
    isUsable: isCloudOperation,
  },
  {
    key: draftKeys.cloudSidebarPending,
    durable: true,
    limit: { characters: 4 * KiB, refusal: '无效的云端会话操作。', accepts: validateCloudSidebarOperation },
    isUsable: validateCloudSidebarOperation,
  },
  {
    key: draftKeys.plansWorkspace,
    durable: true,
    limit: { characters: longestPlansWorkspace, refusal: '计划数量或内容超过本机保存限制。' },
    isUsable: anything,
  },
  { key: /^plans-cloud-(cache|editor|migration-backup|migration-state)-v1$/, durable: true },
  { key: /^plans-cloud-history-(extra-)?[a-f0-9]{32}$/, durable: true },
  { key: draftKeys.plansPending, durable: true, isUsable: isPlanOperation },
  { key: draftKeys.plansMigrationJournal, caller: 'store', durable: true },
  { key: draftKeys.projectOrganization, caller: 'store' },
  { key: /^share-((copy|pending)-)?outbox$/, caller: 'internal', hasFiles: true, durable: true },
  { key: /^share-cloud-(folder-)?outbox$/, caller: 'internal', hasFiles: true },
]

export const invalidDraft = () => invalidInput('无效的草稿。')

/** A key becomes a file name, so nothing passes that the table doesn't name. */
export function ruleFor(key: unknown, kind: unknown, caller: DraftCaller): KeyRule {
  const rule = typeof key === 'string' ? keyRules.find(rule => namesKey(rule, key)) : undefined
  if (!rule || (rule.caller ?? 'public') !== caller) throw invalidDraft()
  const kinds: DraftKind[] = ['read', 'write', 'clear']
  if (rule.hasFiles) kinds.push('stage-file', 'read-file')
  if (caller === 'internal') kinds.push('discard-file')
  if (!kinds.some(allowed => allowed === kind)) throw invalidDraft()
  return rule
}

function namesKey({ key: pattern }: KeyRule, key: string): boolean {
  return typeof pattern === 'string' ? pattern === key : pattern.test(key)
}

/** The JSON text of a value that the key may hold. */
export function admitValue({ limit }: KeyRule, value: unknown): string {
  if (limit?.accepts && !limit.accepts(value)) throw invalidInput(limit.refusal)
  const text: string | undefined = JSON.stringify(value)
  if (limit && text && text.length > limit.characters) throw new DesktopError('DRAFT_LIMIT', limit.refusal)
  if (text === undefined || text.length > maxDraftSize) throw new DesktopError('DRAFT_LIMIT', '草稿超过保存限制。')
  return text
}
