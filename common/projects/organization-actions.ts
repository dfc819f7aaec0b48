/*
 * Applies one requested change to the sidebar's spaces and project placements and returns a new
 * organization, or throws. The revision is compared first, then an `OrganizationEditor` works on a
 * clone, and the finished result is validated as a whole before it is handed back. A refusal at
 * any point therefore leaves `current` untouched. Order lives in the `position` numbers, so edits
 * either renumber a list or give out new positions at its end.
 */
import * as v from 'valibot'
import { fieldsOf } from '../../lib/pure/records.ts'
import { DesktopError, invalidInput } from '../errors/index.ts'
import { projectNameSchema } from './project-fields.ts'
import {
  isProjectPlacementKey,
  maxPlacements,
  type ProjectOrganization,
  type ProjectPlacement,
  type ProjectSpace,
  spaceIdSchema,
  validateProjectOrganization,
} from './project-organization.ts'

const maxMovedProjects = 100

export function applyProjectOrganizationAction(current: ProjectOrganization, request: unknown): ProjectOrganization {
  const action = fieldsOf(request)
  if (action.kind === 'read') return current
  // Comes before any check of the other fields, so a stale request is told to refresh even if it
  // is malformed as well. A read needs no revision.
  if (action.expectedRevision !== current.revision) {
    throw new DesktopError('PROJECT_ORGANIZATION_CONFLICT', '项目分组已更新，请刷新后重试。')
  }
  // The editor sorts and changes its objects in place, so without the clone a refused action could
  // leave `current` half changed.
  const editor = new OrganizationEditor(structuredClone(current))
  editor.apply(action)
  const next = { ...editor.result(), revision: current.revision + 1 }
  // Limits on the whole, such as 100 spaces, are enforced only here: creating the 101st succeeds
  // in the editor and fails at this point.
  return validateProjectOrganization(next) ? next : refuse('项目分组超过限制或数据无效。')
}

/** Changes a copy. An action comes from the window, so each of its fields is checked here. */
class OrganizationEditor {
  private spaces: ProjectSpace[]
  private readonly placements: Map<string, ProjectPlacement>

  constructor({ spaces, placements }: ProjectOrganization) {
    // From here on the array order is the order of the spaces, which `moveSpace` and `result` rely
    // on.
    this.spaces = spaces.sort((a, b) => a.position - b.position)
    this.placements = new Map(placements.map(placement => [placement.key, placement]))
  }

  apply(change: Record<string, unknown>): void {
    switch (change.kind) {
      case 'space.create':
        this.createSpace(change.id, change.name)
        break
      case 'space.rename':
        this.renameSpace(change.id, change.name)
        break
      case 'space.remove':
        this.removeSpace(change.id)
        break
      case 'space.move':
        this.moveSpace(change.id, change.beforeId)
        break
      case 'projects.move':
        this.moveProjectsToSpace(change.keys, change.spaceId)
        break
      case 'project.move':
        this.moveProject(change.key, change.orderedKeys, change.beforeKey)
        break
      case 'project.pin':
        if (typeof change.pinned !== 'boolean') refuse('置顶状态无效。')
        this.placement(change.key).pinned = change.pinned
        break
      default:
        refuse('不支持的项目分组操作。')
    }
  }

  /**
   * Closes the gaps that a removal leaves and turns a moved space's place in the array into its
   * position. Placements keep theirs as they are.
   */
  result(): Omit<ProjectOrganization, 'revision'> {
    renumber(this.spaces)
    return { spaces: this.spaces, placements: [...this.placements.values()] }
  }

  private createSpace(id: unknown, name: unknown): void {
    const isNew = !this.spaces.some(space => space.id === id)
    if (!isNew || !v.is(spaceIdSchema, id) || !v.is(projectNameSchema, name)) refuse('工作区名称或标识无效。')
    this.spaces.push({ id, name: name.trim(), position: this.spaces.length })
  }

  private renameSpace(id: unknown, name: unknown): void {
    if (!v.is(projectNameSchema, name)) refuse('工作区名称须为 1–100 字。')
    this.space(id).name = name.trim()
  }

  private removeSpace(id: unknown): void {
    // `space` refuses an unknown id, so `indexOf` can't give -1, which would make `splice` drop
    // the last space.
    this.spaces.splice(this.spaces.indexOf(this.space(id)), 1)
    // Projects outlive their space. A placement that still named it would fail the final
    // validation.
    for (const placement of this.placements.values()) {
      if (placement.spaceId === id) placement.spaceId = null
    }
  }

  private moveSpace(id: unknown, beforeId: unknown): void {
    // Only null means the end. An undefined `beforeId` is looked up like any other id and refused.
    this.spaces = movedBefore(this.spaces, this.space(id), beforeId === null ? null : this.space(beforeId))
  }

  private moveProjectsToSpace(keys: unknown, spaceId: unknown): void {
    if (!isDistinctList(keys, maxMovedProjects)) refuse('每次请选择 1–100 个项目。')
    const newSpaceId = spaceId === null ? null : this.space(spaceId).id
    // Looking the keys up also creates missing placements, so it has to come before `end` is
    // computed from them.
    const moved = keys.map(key => this.placement(key))
    // Earlier moves have left positions beyond the number of placements, and these projects must follow those too.
    const end = Math.max(this.placements.size, ...[...this.placements.values()].map(({ position }) => position + 1))
    for (const [index, placement] of moved.entries()) {
      placement.spaceId = newSpaceId
      placement.position = end + index
    }
  }

  /**
   * The window sends the order that it shows, and the listed projects are numbered from 0 in the
   * new order. Moving p before null in [p, q, r] gives q 0, r 1 and p 2. Projects that aren't
   * listed keep their positions.
   */
  private moveProject(key: unknown, orderedKeys: unknown, beforeKey: unknown): void {
    if (
      !isDistinctList(orderedKeys, maxPlacements) ||
      !orderedKeys.includes(key) ||
      (beforeKey !== null && !orderedKeys.includes(beforeKey))
    ) {
      refuse('项目排序列表无效。')
    }
    const listed = orderedKeys.map(listedKey => this.placement(listedKey))
    // Both lookups return the very objects in `listed`, because the map holds one per key.
    // `movedBefore` compares by identity and depends on that.
    renumber(movedBefore(listed, this.placement(key), beforeKey === null ? null : this.placement(beforeKey)))
  }

  private space(id: unknown): ProjectSpace {
    return this.spaces.find(space => space.id === id) ?? refuse('工作区不存在。')
  }

  /**
   * A project without a placement gets one on first use, outside any space, so pinning or moving
   * needs no earlier step. Callers may change the returned object directly, since it is the one in
   * the map.
   */
  private placement(key: unknown): ProjectPlacement {
    if (!isProjectPlacementKey(key)) refuse('项目标识无效。')
    const placement = this.placements.get(key) ?? { key, spaceId: null, position: this.placements.size }
    this.placements.set(key, placement)
    return placement
  }
}

/** Before nothing is at the end. */
function movedBefore<Item>(items: Item[], item: Item, before: Item | null): Item[] {
  // Without this, `before` would be missing from `others` and the index would be -1: p before
  // itself in [p, q, r] would give [q, p, r].
  if (item === before) return items
  const others = items.filter(other => other !== item)
  return others.toSpliced(before === null ? others.length : others.indexOf(before), 0, item)
}

function renumber(items: { position: number }[]): void {
  for (const [index, item] of items.entries()) item.position = index
}

function isDistinctList(list: unknown, maxLength: number): list is unknown[] {
  return Array.isArray(list) && list.length > 0 && list.length <= maxLength && new Set(list).size === list.length
}

/**
 * The declared `never` lets the compiler narrow the checked values after an `if` that ends in this
 * call.
 */
function refuse(message: string): never {
  throw invalidInput(message)
}
