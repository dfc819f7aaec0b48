export {
  type AgentEffort,
  type AgentPolicy,
  isAgentEffort,
  isSubagentLimit,
  makeAgentPolicy,
  mapAgentEffort,
  normalizeAgentEffort,
  normalizeSubagentLimit,
  subagentLimits,
  validateAgentPolicy,
} from './agent-policy.ts'
export {
  type AppSettingsPatch,
  type AppSettingsRecord,
  type AppSettingsResult,
  type AppSettingsUpdate,
  defaultAppSettings,
  type ExecutionPermission,
  type HitlWaitMode,
  hitlTimeoutLimits,
  isExecutionPermission,
  isHitlTimeout,
  isHitlWaitMode,
} from './app-settings.ts'
export { type NotificationPreferences, normalizeNotificationPreferences } from './notification-preferences.ts'
