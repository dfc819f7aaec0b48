/*
 * Words the status line of a question and the countdown to its recommended options.
 */
import { type HitlQuestionRecord, isHitlOpen } from '../../../common/questions/index.ts'

const texts: Partial<Record<string, string>> = {
  plan_default: '计划已采用默认选项',
  timeout_recommended: '已按推荐选项继续',
  submitting: '正在确认答复',
  uncertain: '发送结果待核对',
  cancelled: '提问已结束，未提交答案',
}

export function answerStatusText(record: HitlQuestionRecord): string {
  // An answered record is worded by its source; a source that is missing or not in the table reads
  // '已答复'.
  if (record.status === 'answered') return texts[record.resolutionSource ?? ''] ?? '已答复'
  return texts[record.status] ?? (isHitlOpen(record) ? '等待你的答复' : '提问已中断')
}

/**
 * Rounds up, so 1 ms left still reads 1 second, while a past or absent deadline reads 0.
 */
export function countdownText({ deadline = 0 }: HitlQuestionRecord, now: number): string {
  return `${Math.max(0, Math.ceil((deadline - now) / 1000))} 秒后采用全部推荐选项`
}
