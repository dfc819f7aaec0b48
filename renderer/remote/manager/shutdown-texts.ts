/*
 * Puts a computer's shutdown plan into words, with times in the user's own time zone.
 */
import type { CloudComputer } from '../client/index.ts'

export function shutdownTimeText(unixSeconds: number): string {
  const parts = { month: 'numeric', day: 'numeric', hour: '2-digit', minute: '2-digit', hourCycle: 'h23' } as const
  // `Date` counts in milliseconds.
  return new Date(unixSeconds * 1000).toLocaleString('zh-CN', parts)
}

export function shutdownSummaryText({ shutdown: plan }: CloudComputer): string {
  if (plan?.status === 'completed') return '已按计划关机'
  if (plan?.status === 'triggered') return '已到设定时间，正在关机'
  if (!plan || plan.status === 'cancelled') return '未设置定时关机'
  // A pending plan without a stop time is a cancellation the computer hasn't confirmed yet.
  if (!plan.stop_at) return plan.pending ? '正在取消定时关机' : '未设置定时关机'
  return `${shutdownTimeText(plan.stop_at)}${plan.pending ? ' 关机 · 正在同步' : ' 关机'}`
}
