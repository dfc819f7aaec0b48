/*
 * Recognises a used-up quota in an error text and turns it into a code, the exhausted windows and,
 * from a service body, a request id. A JSON body is tried first, and the plain text is read only
 * when there is none, so a body with a foreign code is final even if a known title stands before
 * it. The titles serve both as the wording of notices and as the marks by which a notice is
 * recognised, so changing one changes both.
 */
import { isRecord } from '../../lib/pure/records.ts'
import { extractJsonObject } from './json-in-text.ts'
import { isServiceRequestId } from './request-id.ts'

export const quotaWindows = {
  '5h': { code: 'QUOTA_5H_EXCEEDED', label: '五小时额度', title: '五小时额度已用完' },
  week: { code: 'QUOTA_WEEK_EXCEEDED', label: '周额度', title: '周额度已用完' },
} as const
export const bothWindowsTitle = '五小时额度和周额度均已用完'
export const cloudQuota = { code: 'CLOUD_QUOTA_AUTHORIZED', title: '额度已用于云电脑运行' } as const

type WindowKind = keyof typeof quotaWindows
export type QuotaCode = (typeof quotaWindows)[WindowKind]['code'] | typeof cloudQuota.code

export interface QuotaWindow {
  kind: WindowKind
  /** ISO 8601, with a zone. */
  resetAt?: string
}

export interface QuotaErrorInfo {
  code: QuotaCode
  /** The exhausted ones, at most one of each kind. */
  windows: QuotaWindow[]
  requestId?: string
}

const maxTextLength = 65_536
/**
 * This order decides the code when a plain text names both windows: the 5h one comes first.
 */
const windowKinds: WindowKind[] = ['5h', 'week']
const zonedDateTime = /^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d(\.\d+)?(Z|[+-]\d\d:\d\d)$/

function isQuotaCode(value: unknown): value is QuotaCode {
  return value === cloudQuota.code || windowKinds.some(kind => quotaWindows[kind].code === value)
}

export function isQuotaError(text: unknown): boolean {
  return parseQuotaError(text) !== undefined
}

/** Knows the service's error body inside a text, and also the notices that we have made of one before. */
export function parseQuotaError(text: unknown): QuotaErrorInfo | undefined {
  if (typeof text !== 'string' || text.length > maxTextLength) return undefined
  const body = extractJsonObject(text)
  return body ? fromServiceBody(body, text) : fromPlainText(text)
}

function fromServiceBody(body: Record<string, unknown>, text: string): QuotaErrorInfo | undefined {
  const { code } = body
  if (!isQuotaCode(code)) return undefined
  const ownKind = windowKinds.find(kind => quotaWindows[kind].code === code)
  // The cloud code names no window, so its list stays empty and quota_windows isn't read.
  const windows = ownKind ? withOwnWindow(listedWindows(body.quota_windows), ownKind, body.reset_at) : []
  const idInText = /request id: *([\w-]+)/i.exec(text)?.[1]
  // A malformed id in the body, such as 'short', gives way to the one written in the text.
  const requestId = [body.request_id, idInText].find(isServiceRequestId)
  return { code, windows, requestId }
}

/**
 * An entry needs a kind and a code that belong together. The first one of a kind wins, even if
 * only a later one has a reset time.
 */
function listedWindows(entries: unknown): QuotaWindow[] {
  const windows = new Map<WindowKind, QuotaWindow>()
  for (const entry of Array.isArray(entries) ? entries.filter(isRecord) : []) {
    const kind = windowKinds.find(kind => kind === entry.kind && quotaWindows[kind].code === entry.code)
    if (kind && !windows.has(kind)) windows.set(kind, { kind, resetAt: parseResetTime(entry.reset_at) })
  }
  return [...windows.values()]
}

/** The window that the code names is exhausted whether the list mentions it or not. */
function withOwnWindow(windows: QuotaWindow[], kind: WindowKind, resetTime: unknown): QuotaWindow[] {
  const resetAt = parseResetTime(resetTime)
  // An unlisted own window is put first. A listed one keeps its time and borrows the body's only
  // when it has none.
  if (!windows.some(window => window.kind === kind)) return [{ kind, resetAt }, ...windows]
  return windows.map(window => (window.kind === kind && !window.resetAt ? { kind, resetAt } : window))
}

/**
 * The pattern demands a zone, so '2026-05-24 09:05' is refused, and Date.parse then refuses
 * impossible values such as month 13.
 */
function parseResetTime(value: unknown): string | undefined {
  return typeof value === 'string' && zonedDateTime.test(value) && !Number.isNaN(Date.parse(value)) ? value : undefined
}

function fromPlainText(text: string): QuotaErrorInfo | undefined {
  // A title counts only at the start, a code anywhere as a whole word, so 'XQUOTA_5H_EXCEEDED'
  // doesn't match.
  const tellsOf = ({ code, title }: { code: string; title: string }) =>
    text.startsWith(title) || new RegExp(`\\b${code}\\b`).test(text)
  // The joint title begins with neither single title, so it needs a check of its own.
  const kinds = text.startsWith(bothWindowsTitle)
    ? windowKinds
    : windowKinds.filter(kind => tellsOf(quotaWindows[kind]))
  if (kinds[0]) return { code: quotaWindows[kinds[0]].code, windows: kinds.map(kind => ({ kind })) }
  return tellsOf(cloudQuota) ? { code: cloudQuota.code, windows: [] } : undefined
}
