/*
 * Holds the view settings of the skills page and the pure functions that filter skill records and
 * turn them into the texts shown. The store filters through it, and the list and the detail view
 * take their labels from it.
 */
import type { SkillEntry } from '../../../common/agent/index.ts'
import type { SkillRecord } from '../../../common/runtime/index.ts'
import { fieldsOf } from '../../../lib/pure/records.ts'

export interface SkillsViewState {
  /** The chosen skill's path, which outlasts a listing where its id doesn't. */
  selected: string | null
  query: string
  filter: 'all' | 'enabled' | 'disabled'
  source: 'all' | SkillRecord['scope']
}

export const scopeLabels: Record<SkillRecord['scope'], string> = {
  user: '用户',
  repo: '项目',
  system: '系统',
  admin: '管理员',
}

/**
 * An empty display name falls back to the name as well, not just a missing one.
 */
export const titleOf = (skill: SkillRecord) => skill.interface?.displayName || skill.name

export const stateLabelOf = (skill: SkillRecord) => (skill.enabled ? '已启用' : '已禁用')

export function joinPresent(...parts: unknown[]): string {
  // Takes unknown values and drops whatever isn't a non-empty string: `('用户', undefined)` gives
  // `用户` with no separator.
  return parts.filter(part => typeof part === 'string' && part).join(' · ')
}

export function filterSkills(skills: SkillEntry[], { query, filter, source }: SkillsViewState): SkillEntry[] {
  // A blank query becomes the empty string, which every text includes, so it filters nothing out.
  const wanted = query.trim().toLowerCase()
  return skills.filter(({ metadata: skill }) => {
    // `join` writes an absent field as nothing, so "undefined" can't be matched.
    const text = [skill.name, skill.interface?.displayName, skill.description, skill.pluginId].join(' ')
    return (
      (filter === 'all' || skill.enabled === (filter === 'enabled')) &&
      (source === 'all' || skill.scope === source) &&
      text.toLowerCase().includes(wanted)
    )
  })
}

/** The runtime hands dependencies on as the skill's author wrote them. */
export function dependencyLines({ dependencies }: SkillRecord): string[] {
  const { tools } = fieldsOf(dependencies)
  // The field is unchecked, so anything but an array counts as no dependencies.
  if (!Array.isArray(tools)) return []
  return tools
    .map(fieldsOf)
    .map(tool => joinPresent(tool.type, tool.value, tool.description, tool.transport, tool.command, tool.url))
}
