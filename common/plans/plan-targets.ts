/*
 * Matches a plan's reference to a computer with the catalogue of computers, and words both for
 * display. A computer is identified by its kind together with its id, either as a joined key or by
 * comparing the two. The list of choices is deduplicated by that key before labels tell namesakes
 * apart.
 */
import type { CloudPlanConfig, PlanExecutionTarget } from './cloud-plan-config.ts'
import type { PlanTarget } from './cloud-records.ts'

type TargetReference = Pick<PlanExecutionTarget, 'kind' | 'target_id'>

const stateTexts = new Map(Object.entries({ ready: '在线', offline: '离线', stopped: '已停止', starting: '启动中' }))

const placeOf = (kind: PlanTarget['kind']) => (kind === 'desktop' ? '本地' : '云端')

/** The same for a computer of the catalogue and for a plan's reference to it. */
export function planTargetKey(target: Pick<PlanTarget, 'kind' | 'id'> | TargetReference): string {
  // A reference is recognized by having `target_id`; a catalogue entry carries `id` instead.
  return `${target.kind}:${'target_id' in target ? target.target_id : target.id}`
}

export function findPlanTarget(targets: readonly PlanTarget[], reference: TargetReference | null | undefined) {
  // With no reference the kind is compared with undefined, which matches nothing and also guards
  // the access after it.
  return targets.find(({ kind, id }) => kind === reference?.kind && id === reference.target_id)
}

/** A session that was empty when it was chosen has got another id with its first message. */
export function isSameSession({ id, former_ids }: PlanTarget['sessions'][number], sessionId: string | null): boolean {
  return id === sessionId || Boolean(former_ids?.some(it => it === sessionId))
}

export function planExecutionLabel(config: CloudPlanConfig, targets: readonly PlanTarget[]): string {
  if (config.type === 'human') return '个人待办'
  const chosen = config.execution_target
  if (!chosen) return '待选择执行位置'
  // The computer or its project may be gone from the catalogue. The place still comes from the
  // reference, and each missing name gets its own placeholder.
  const computer = findPlanTarget(targets, chosen)
  const project = computer?.projects.find(({ id }) => id === chosen.project_id)
  return `${placeOf(chosen.kind)} · ${computer?.name || '电脑暂不可用'} / ${project?.name || '项目暂不可用'}`
}

/** The computers to choose from. An absent desktop without projects is offered only while a plan names it. */
export function dedupeRunTargets(
  targets: readonly PlanTarget[],
  references: readonly (TargetReference | null | undefined)[] = [],
): PlanTarget[] {
  const byKey = new Map<string, PlanTarget>()
  for (const target of targets) {
    const kept = byKey.get(planTargetKey(target))
    // The first entry of a key stays unless a ready one follows one that isn't. Setting an
    // existing key of a Map keeps its position, so the order doesn't change.
    if (!kept || (kept.state !== 'ready' && target.state === 'ready')) byKey.set(planTargetKey(target), target)
  }
  const named = new Set(references.map(reference => reference && planTargetKey(reference)))
  return [...byKey.values()].filter(
    target =>
      target.kind !== 'desktop' ||
      target.state === 'ready' ||
      target.projects.some(project => !project.archived) ||
      named.has(planTargetKey(target)),
  )
}

export function planTargetLabel(target: PlanTarget, choices: readonly PlanTarget[]): string {
  const { kind, id, name, state } = target
  const parts = [placeOf(kind), name]
  // Namesakes share kind and name but not id. Their labels then add the state and the first eight
  // characters of the id.
  const hasNamesake = choices.some(other => other.kind === kind && other.name === name && other.id !== id)
  if (hasNamesake) parts.push(stateTexts.get(state) ?? state, id.slice(0, 8))
  else if (kind === 'desktop' && state === 'offline') parts.push('离线')
  // Only an explicit false counts; an entry that doesn't say gets no note.
  if (target.plans_v1 === false) parts.push('需更新')
  return parts.join(' · ')
}
