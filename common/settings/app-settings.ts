/*
 * Defines the record of user settings, the shape of a change to it, and the values it starts from.
 * The guards take unknown values, so stored or received data can be tested before it is typed as a
 * setting. An update names the revisions it was based on, and a result brings the current ones
 * back for the next update.
 */
import { isIntegerBetween } from '../../lib/pure/records.ts'
import { type AgentEffort, subagentLimits } from './agent-policy.ts'
import { type NotificationPreferences, normalizeNotificationPreferences } from './notification-preferences.ts'

export const executionPermissions = ['workspace', 'full', 'full_control'] as const
export type ExecutionPermission = (typeof executionPermissions)[number]

/** Whether a question to the user times out, or blocks until it is answered. */
export type HitlWaitMode = 'timed' | 'manual'

/**
 * The guard below and the defaults both read these numbers, so the default has to stay between the
 * two bounds.
 */
export const hitlTimeoutLimits = { minSeconds: 10, maxSeconds: 3600, defaultSeconds: 60 } as const

export interface AppSettingsRecord extends NotificationPreferences {
  schemaVersion: 2
  /** Rises by one with every saved change. */
  revision: number
  maxConcurrentSubagents: number
  longTermMemoryEnabled: boolean
  showReasoning: boolean
  showContextUsage: boolean
  defaultAgentEffort: AgentEffort
  defaultModel: string | null
  webSearchEnabled: boolean
  agentBrowserToolsEnabled: boolean
  defaultExecutionPermission: ExecutionPermission
  hitlWaitMode: HitlWaitMode
  /**
   * Present in both wait modes; the type doesn't drop it under `manual`.
   */
  hitlTimeoutSeconds: number
}

/**
 * Each setting is optional, so a patch can name just what changed. The schema version and revision
 * are left out, since a caller may not set them this way.
 */
export type AppSettingsPatch = Partial<Omit<AppSettingsRecord, 'schemaVersion' | 'revision'>>

/** Both revisions are those of the result that the user was looking at. */
export interface AppSettingsUpdate {
  accountRevision: number
  revision: number
  patch: AppSettingsPatch
}

export interface AppSettingsResult {
  accountRevision: number
  settings: AppSettingsRecord
  /** For the user, when safe values stand in for what was stored. */
  warning?: string
}

/**
 * Builds a new object on each call, so a caller may change its copy without altering the defaults
 * for others. The notification switches come from their own normalizer, which turns all three on
 * when called without a source.
 */
export function defaultAppSettings(): AppSettingsRecord {
  return {
    schemaVersion: 2,
    revision: 0,
    maxConcurrentSubagents: subagentLimits.default,
    longTermMemoryEnabled: true,
    showReasoning: false,
    showContextUsage: false,
    defaultAgentEffort: 'medium',
    defaultModel: null,
    ...normalizeNotificationPreferences(),
    webSearchEnabled: true,
    agentBrowserToolsEnabled: true,
    defaultExecutionPermission: 'workspace',
    hitlWaitMode: 'timed',
    hitlTimeoutSeconds: hitlTimeoutLimits.defaultSeconds,
  }
}

export function isExecutionPermission(value: unknown): value is ExecutionPermission {
  // `some` with `===` accepts an unknown value, where `includes` on this typed list would demand a
  // permission already.
  return executionPermissions.some(permission => permission === value)
}

export function isHitlWaitMode(value: unknown): value is HitlWaitMode {
  return value === 'timed' || value === 'manual'
}

export function isHitlTimeout(value: unknown): value is number {
  return isIntegerBetween(value, hitlTimeoutLimits.minSeconds, hitlTimeoutLimits.maxSeconds)
}
