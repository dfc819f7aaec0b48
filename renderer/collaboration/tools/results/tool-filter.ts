const dayMs = 86_400_000

/** What the user has asked a tool for. */
export interface FilterFields {
  q: string
  category: string
  /** A principal id; empty for everyone. */
  sender: string
  /** Empty for any time, a number of days, or `custom` for `from` and `to`. */
  range: string
  from: string
  /** This day is included. */
  to: string
}

/** With the place where the user was reading when they left. */
export interface ConversationToolFilter extends FilterFields {
  resumeQuery?: string
  /** Of the page that brought `anchorRow`; null for the first. */
  resumeCursor?: string | null
  anchorRow?: string
  /** From the top of the list to the top of that row, in pixels. */
  anchorOffset?: number
}

export const emptyFilter: FilterFields = { q: '', category: 'all', sender: '', range: '', from: '', to: '' }

export function fieldsOfFilter({ q, category, sender, range, from, to }: ConversationToolFilter): FilterFields {
  return { q, category, sender, range, from, to }
}

export function isFiltered({ q, category, sender, range }: FilterFields): boolean {
  return Boolean(q || sender || range) || category !== 'all'
}

export function conversationToolQuery({ q, category, sender, range, from, to }: FilterFields, now: number): string {
  const isCustom = range === 'custom'
  const days = Number(range)
  const optional = {
    sender,
    after: isCustom ? localMidnight(from, 0) : days > 0 && new Date(now - days * dayMs).toISOString(),
    before: isCustom && localMidnight(to, 1),
  }
  const query = new URLSearchParams({ q, category, page_size: '50' })
  for (const [name, value] of Object.entries(optional)) {
    if (value) query.set(name, value)
  }
  return String(query)
}

/** Empty for a field that holds no date. */
function localMidnight(date: string, daysLater: number): string {
  const time = new Date(`${date}T00:00`)
  time.setDate(time.getDate() + daysLater)
  return Number.isNaN(time.getTime()) ? '' : time.toISOString()
}
