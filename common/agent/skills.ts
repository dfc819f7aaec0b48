/*
 * These types cover listing skills and reading one of them. A `list` request yields a snapshot,
 * and a later `detail` request sends back that snapshot's `generation` with the id of one of its
 * entries. The request's `kind` picks the result from `SkillsResults`.
 */
import type { SkillListing, SkillRecord } from '../runtime/index.ts'

interface SkillsScope {
  projectId?: string
  sessionId?: string
}

/**
 * Since an entry's id holds for one listing only, `detail` must name the listing's `generation`
 * beside it. Both kinds take the same optional scope.
 */
export type SkillsRequest =
  | ({ kind: 'list'; forceReload?: boolean } & SkillsScope)
  | ({ kind: 'detail'; id: string; generation: string } & SkillsScope)

export interface SkillEntry {
  /** Holds for one listing only. */
  id: string
  metadata: SkillRecord
}

export interface SkillsSnapshot {
  /** Names this listing. */
  generation: string
  cwd: string
  /** The request named no project. */
  userContext: boolean
  skills: SkillEntry[]
  errors: SkillListing['errors']
}

export interface SkillDetail {
  generation: string
  entry: SkillEntry
  markdown: string
  truncated: boolean
}

/**
 * The keys are the `kind`s of `SkillsRequest`. The bridge contract passes this type to
 * `answersByKind`, so a new kind without a result here doesn't compile.
 */
export interface SkillsResults {
  list: SkillsSnapshot
  detail: SkillDetail
}
