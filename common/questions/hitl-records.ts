export interface HitlQuestion {
  id: string
  title: string
  /** The user may also type an answer of their own. */
  options: { id: string; label: string }[]
  recommendedOptionId: string
  /** Its answer is never shown again, never given to a remote reader and never filled in by a default. */
  secret?: boolean
}

/** Asked together and answered together. */
export interface HitlQuestionSet {
  purpose: 'decision' | 'information' | 'human_action'
  questions: HitlQuestion[]
}

export type HitlStatus =
  | 'waiting_manual'
  | 'waiting_timed'
  /** Only in stored records: nothing sets it. */
  | 'awaiting_presentation'
  | 'submitting'
  /** The reply may have reached the runtime, so it is never sent again. */
  | 'uncertain'
  | 'answered'
  | 'cancelled'
  /** The connection ended before a reply was sent. The same call, made again, reopens the question. */
  | 'interrupted'

export type HitlResolutionSource = 'user' | 'plan_default' | 'timeout_recommended' | 'user_cancelled'

/** A question that the agent waits on. Times are milliseconds since the epoch. */
export interface HitlQuestionRecord {
  /** `<turnId>:<callId>`, which is also the id of the call's display item. */
  key: string
  turnId: string
  callId: string
  input: HitlQuestionSet
  revision: number
  status: HitlStatus
  /** One for each question: first the recommended labels, then the user's drafts, at last what was sent. */
  answers: string[]
  /** The user, a failure or a restart has taken the question out of automatic handling. */
  interacted: boolean
  timeoutSeconds: number
  mode: 'timed' | 'manual'
  /** 0 in a record that was rebuilt from the conversation. */
  createdAt: number
  /** Only while `waiting_timed`. */
  deadline?: number
  /** Names the one reply that is sent. */
  submissionId?: string
  resolutionSource?: HitlResolutionSource
  answeredAt?: number
  error?: string
}

/** By `key`. */
export type HitlRecords = Record<string, HitlQuestionRecord>

/** A question stays open until the conversation shows its reply, so also while it is `submitting` or `uncertain`. */
export function isHitlOpen({ status }: Pick<HitlQuestionRecord, 'status'>): boolean {
  return status !== 'answered' && status !== 'interrupted' && status !== 'cancelled'
}

/** The conversation shows its reply. */
export function isHitlSettled({ status }: HitlQuestionRecord): boolean {
  return status === 'answered' || status === 'cancelled'
}

export function recommendedHitlLabels({ questions }: HitlQuestionSet): string[] {
  return questions.map(
    ({ options, recommendedOptionId }) => options.find(({ id }) => id === recommendedOptionId)?.label ?? '',
  )
}

/** Views may overtake each other on their way to the window. No question disappears or goes back for that. */
export function mergeHitlRecords(previous: HitlRecords | undefined, next: HitlRecords | undefined): HitlRecords {
  const kept = Object.entries(previous ?? {}).filter(([key, record]) => isAhead(record, next?.[key]))
  return { ...next, ...Object.fromEntries(kept) }
}

function isAhead(record: HitlQuestionRecord, other: HitlQuestionRecord | undefined): boolean {
  return !other || record.revision > other.revision || (isHitlSettled(record) && !isHitlSettled(other))
}
