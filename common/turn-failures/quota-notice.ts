/*
 * Writes the user's notice for a quota error: a title chosen by the exhausted windows, then reset
 * times or advice, then a fixed closing sentence. The finished text can be fed back in, because
 * parseQuotaError knows its title and resetPhrase picks the written times out again. The wording
 * and the pattern in resetPhrase must therefore change together.
 */
import {
  bothWindowsTitle,
  cloudQuota,
  parseQuotaError,
  type QuotaErrorInfo,
  type QuotaWindow,
  quotaWindows,
} from './quota-error.ts'

export interface QuotaNotice {
  title: string
  description: string
}

const closingSentence = '当前任务已暂停，会话内容已保留。'

export function describeQuotaError(text: string): QuotaNotice | undefined {
  const windows = parseQuotaError(text)?.windows
  if (!windows) return undefined
  const [first, second] = windows
  if (!first) {
    const advice = '当前可用额度已用于云电脑运行，可前往账单查看详情或停止电脑后重试。'
    return { title: cloudQuota.title, description: advice + closingSentence }
  }
  // The label is added only when two windows have to be told apart. A window without a time adds
  // no phrase, and the billing advice appears only when no phrase is left.
  const phrases = windows.flatMap(window => resetPhrase(window, second ? quotaWindows[window.kind].label : '', text))
  const advice = phrases.length > 0 ? `${phrases.join('；')}。` : '可前往账单查看额度重置时间。'
  return { title: second ? bothWindowsTitle : quotaWindows[first.kind].title, description: advice + closingSentence }
}

function resetPhrase({ resetAt }: QuotaWindow, label: string, text: string): string[] {
  if (resetAt) return [`${label}预计于 ${formatQuotaResetTime(resetAt)} 重置`]
  // A notice travels on as a plain text, and must keep its times when it is described again.
  const written = new RegExp(`${label}预计于 \\d{1,2}月\\d{1,2}日 \\d\\d:\\d\\d 重置`).exec(text)
  return written ? [written[0]] : []
}

/** In the time zone of this computer. */
function formatQuotaResetTime(isoTime: string): string {
  const time = new Date(isoTime)
  const clock = [time.getHours(), time.getMinutes()].map(part => String(part).padStart(2, '0')).join(':')
  return `${time.getMonth() + 1}月${time.getDate()}日 ${clock}`
}

/**
 * Throws for a text that is no quota error, so check it first where that can happen.
 */
export function quotaNoticeText(text: string): string {
  const notice = describeQuotaError(text)
  if (!notice) throw new Error('Unsupported membership quota error')
  return `${notice.title}\n${notice.description}`
}

export function quotaNoticeFromError(error: {
  additionalDetails?: unknown
  message?: unknown
}): (QuotaErrorInfo & { message: string }) | undefined {
  // The details are tried before the message. A text that has passed parseQuotaError here can't
  // make quotaNoticeText throw.
  for (const text of [error.additionalDetails, error.message].filter(value => typeof value === 'string')) {
    const info = parseQuotaError(text)
    if (info) return { ...info, message: quotaNoticeText(text) }
  }
  return undefined
}
