/*
 * Tells whether what the user picked still matches the source, and turns a sound selection into
 * the candidates to share. A selection holds only ids and revisions; the content is looked up in
 * the source. Most functions go through orderedCandidates, which checks a source once and
 * remembers its order. A stale or wrong selection is reported as sentences by selectionProblems,
 * while a malformed source throws.
 */
import type { Revised, ShareCandidate, ShareSource } from './share-source.ts'

export interface SelectionEntry extends Revised {
  parts: Revised[]
}

type Selection = readonly SelectionEntry[]

const wholeOnly = '请完整选择这段对话'

/**
 * Values are compared as a Set does it, so two equal objects count as distinct. Callers pass ids,
 * numbers or string keys.
 */
export const areDistinct = (values: readonly unknown[]): boolean => new Set(values).size === values.length

const idsOf = (things: readonly Revised[]) => things.map(({ id }) => id)
const areIdentified = (things: readonly Revised[]) =>
  things.every(({ id, revision }) => id && revision) && areDistinct(idsOf(things))

/**
 * Held weakly by the source object itself, so an entry can go when its source does. Changing a
 * source in place would leave a stale order here.
 */
const ordered = new WeakMap<ShareSource, readonly ShareCandidate[]>()

/** A source never changes, and the dialog asks at every keystroke. */
export function orderedCandidates(source: ShareSource): readonly ShareCandidate[] {
  // When the check throws, nothing is stored, so a malformed source throws again at the next call.
  const candidates = ordered.get(source) ?? checkedCandidates(source)
  ordered.set(source, candidates)
  return candidates
}

function checkedCandidates({ candidates }: ShareSource): ShareCandidate[] {
  const orders = candidates.map(({ order }) => order)
  if (!areIdentified(candidates) || !orders.every(Number.isInteger) || !areDistinct(orders)) {
    throw new Error('来源条目身份或顺序无效')
  }
  if (!candidates.every(({ parts }) => areIdentified(parts))) throw new Error('来源内容身份无效')
  // Sorts a copy and leaves the source's own list as it was.
  return candidates.toSorted((one, other) => one.order - other.order)
}

export function selectCandidateParts(candidate: ShareCandidate, partIds: readonly string[]): SelectionEntry {
  if (candidate.unavailable) throw new Error(candidate.unavailable)
  const parts = candidate.parts.filter(({ id }) => partIds.includes(id))
  // Catches unknown ids and also repeated ones: asking for `a` twice finds one part for two ids.
  // The parts keep the candidate's order, not that of the ids.
  if (parts.length !== partIds.length) throw new Error('所选内容不存在')
  if (candidate.atomic && parts.length !== candidate.parts.length) throw new Error(wholeOnly)
  return { id: candidate.id, revision: candidate.revision, parts: parts.map(({ id, revision }) => ({ id, revision })) }
}

export function selectWholeCandidate(candidate: ShareCandidate): SelectionEntry {
  return selectCandidateParts(candidate, idsOf(candidate.parts))
}

/** Each text once. None for a sound selection. */
export function selectionProblems(source: ShareSource, selection: Selection): string[] {
  const candidates = new Map(orderedCandidates(source).map(candidate => [candidate.id, candidate]))
  const ids = idsOf(selection)
  // Only a repeat is called a duplicate. With the ids a, b, a the third entry is reported, and the
  // first two are checked in the usual way.
  const problems = selection.flatMap((entry, index) =>
    ids.indexOf(entry.id) < index ? ['存在重复选择'] : entryProblems(entry, candidates.get(entry.id)),
  )
  return [...new Set(problems)]
}

function entryProblems({ revision, parts }: SelectionEntry, candidate?: ShareCandidate): string[] {
  if (!candidate) return ['所选条目已移除，请重新选择']
  // Nothing more is said about an entry that is gone or unavailable, since choosing other parts
  // wouldn't help.
  if (candidate.unavailable) return [candidate.unavailable]
  const isCurrent = (part: Revised) => candidate.parts.some(own => own.id === part.id && own.revision === part.revision)
  const problems: string[] = []
  if (candidate.atomic && parts.length !== candidate.parts.length) problems.push(wholeOnly)
  // A part that has vanished and one with a new revision give the same sentence, as does a new
  // revision of the candidate.
  if (revision !== candidate.revision || !parts.every(isCurrent)) problems.push('所选内容已变更，请重新选择并确认')
  if (parts.length === 0 || !areDistinct(idsOf(parts))) problems.push('选择内容为空或重复')
  return problems
}

/** In the source's order, with only their chosen parts. None while the selection has a problem. */
export function selectedCandidates(source: ShareSource, selection: Selection): ShareCandidate[] {
  // An empty result therefore means either a problem or an empty selection; selectionProblems
  // tells them apart.
  if (selectionProblems(source, selection).length > 0) return []
  const chosen = new Map(selection.map(({ id, parts }) => [id, idsOf(parts)]))
  return orderedCandidates(source).flatMap(({ id, revision, order, author, time, relativePath, parts }) => {
    const partIds = chosen.get(id)
    if (!partIds) return []
    // The candidate is rebuilt without `atomic` and `unavailable`, which the checks have already
    // dealt with. The parts come from the source with their content.
    return { id, revision, order, author, time, relativePath, parts: parts.filter(part => partIds.includes(part.id)) }
  })
}

export const holdsFiles = ({ kind }: Pick<ShareSource, 'kind'>): boolean =>
  kind === 'local_files' || kind === 'library_objects'

export function isSingleFileAttachment(source: ShareSource, selection: Selection): boolean {
  if (!source.singleFileAttachment || !holdsFiles(source)) return false
  // The source itself must hold a single candidate; choosing one of several doesn't count.
  if (selection.length !== 1 || source.candidates.length !== 1) return false
  const parts = selectedCandidates(source, selection)[0]?.parts
  return parts?.length === 1 && parts[0]?.kind === 'file'
}
