/*
 * Keeps one table from the code of a failed web search or fetch to its sentence, and takes both
 * the type of the codes and the runtime check from its keys, so a new entry extends all three at
 * once.
 */
import { isKeyOf } from '../../lib/pure/records.ts'

/** The model is told these, and the timeline shows the same for a failed search or fetch. */
export const webToolErrorTexts = {
  WEB_SEARCH_DISABLED: '联网搜索已关闭，请在设置中开启或等待服务开放。',
  WEB_SEARCH_NOT_ALLOWED: '当前会员尚未开放联网搜索。',
  WEB_SEARCH_BUDGET_EXCEEDED: '本轮或今日搜索次数已达上限，请使用已有资料。',
  WEB_SEARCH_RATE_LIMITED: '搜索服务繁忙，请稍后再试。',
  WEB_FETCH_UNAVAILABLE: '未能读取此网页，可能受到站点访问限制。',
  WEB_FETCH_REFUSED: '此网页不能通过公共网页读取接口访问。',
  WEB_OUTCOME_UNKNOWN: '搜索结果尚未确认，请勿重复发起同一次搜索。',
  WEB_REQUEST_ALREADY_ACCEPTED: '此搜索已受理，不能重复执行，请使用已有结果。',
  WEB_INPUT_INVALID: '搜索词或网页地址无效。',
  WEB_SEARCH_COMPATIBILITY: '当前会话不支持联网搜索，请新建会话。',
  SUBSCRIPTION_REQUIRED: '当前没有生效会员，请在账户中查看会员状态。',
  QUOTA_5H_EXCEEDED: '当前时段额度已用完，请在账户中查看额度。',
  QUOTA_WEEK_EXCEEDED: '本周额度已用完，请在账户中查看额度。',
  CLOUD_QUOTA_AUTHORIZED: '当前额度已用于云电脑，请查看额度或停止电脑后再试。',
} as const

export type WebToolErrorCode = keyof typeof webToolErrorTexts

/**
 * Accepts a value of unknown type; a true answer lets the caller index the table without a cast.
 */
export function isWebToolErrorCode(code: unknown): code is WebToolErrorCode {
  return isKeyOf(webToolErrorTexts, code)
}
