/*
 * Checks quota errors from the raw service text to the finished notice. Each described text is
 * turned into a notice and described again, which must change nothing. The other tests cover how
 * listed windows are merged, which texts are refused, and which part of an error is read first.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { describeQuotaError, isQuotaError, parseQuotaError, quotaNoticeFromError, quotaNoticeText } from './index.ts'

const closing = '当前任务已暂停，会话内容已保留。'
const march = '2026-03-05T02:00:00Z'
const may = '2026-05-24T09:05:00.5+08:00'
/**
 * The id stands after the JSON, so it has to be found in the text and not in the body.
 */
const serviceText = (body: object) => `unexpected status 429: ${JSON.stringify(body)}, Request ID: req-12345678`

// Notices give local times, so the expected ones hold only in a fixed zone: 02:00Z is 10:00 in
// Shanghai.
beforeEach(() => void vi.stubEnv('TZ', 'Asia/Shanghai'))
afterEach(() => void vi.unstubAllEnvs())

test.each([
  [serviceText({ code: 'QUOTA_WEEK_EXCEEDED', reset_at: march }), '周额度已用完', '预计于 3月5日 10:00 重置。'],
  [
    serviceText({
      detail: {
        note: 'a "}" and a { inside a string',
        code: 'QUOTA_5H_EXCEEDED',
        reset_at: march,
        quota_windows: [{ kind: 'week', code: 'QUOTA_WEEK_EXCEEDED', reset_at: may }],
      },
    }),
    '五小时额度和周额度均已用完',
    '五小时额度预计于 3月5日 10:00 重置；周额度预计于 5月24日 09:05 重置。',
  ],
  [
    serviceText({ code: 'QUOTA_5H_EXCEEDED', reset_at: '2026-05-24 09:05' }),
    '五小时额度已用完',
    '可前往账单查看额度重置时间。',
  ],
  ['周额度已用完，预计于 5月24日 09:05 重置', '周额度已用完', '预计于 5月24日 09:05 重置。'],
  ['五小时额度和周额度均已用完', '五小时额度和周额度均已用完', '可前往账单查看额度重置时间。'],
  [
    'refused: CLOUD_QUOTA_AUTHORIZED.',
    '额度已用于云电脑运行',
    '当前可用额度已用于云电脑运行，可前往账单查看详情或停止电脑后重试。',
  ],
])('%s is described, and described the same way once it has become a notice', (text, title, advice) => {
  const notice = { title, description: advice + closing }
  expect(describeQuotaError(text)).toEqual(notice)
  // The notice text has no JSON left, so its windows and times must be recovered from the wording
  // alone.
  expect(describeQuotaError(quotaNoticeText(text))).toEqual(notice)
})

test('listed windows count once and only with their own code, and the main one borrows the reset time', () => {
  // The null and the week entry with the 5h code are skipped. The first 5h entry wins although it
  // has no time, so the result takes march from the body and not may from the duplicate.
  const quota_windows = [
    null,
    { kind: 'week', code: 'QUOTA_5H_EXCEEDED', reset_at: may },
    { kind: '5h', code: 'QUOTA_5H_EXCEEDED' },
    { kind: '5h', code: 'QUOTA_5H_EXCEEDED', reset_at: may },
  ]
  // 'short' has 5 characters, fewer than the 8 an id needs, so the id in the text is used.
  const text = serviceText({ code: 'QUOTA_5H_EXCEEDED', reset_at: march, request_id: 'short', quota_windows })

  expect(parseQuotaError(text)).toEqual({
    code: 'QUOTA_5H_EXCEEDED',
    windows: [{ kind: '5h', resetAt: march }],
    requestId: 'req-12345678',
  })
})

// The endless text starts with a valid title and is refused for its length alone, one character
// over the limit of 65,536.
test.each([
  ['a body with another code', `周额度已用完 ${JSON.stringify({ code: 'SUBSCRIPTION_REQUIRED' })}`],
  ['a code inside a longer word', 'XQUOTA_5H_EXCEEDED'],
  ['a title that is only quoted', '提示：周额度已用完'],
  ['an endless text', '周额度已用完'.padEnd(65_537)],
  ['something that is no text', { code: 'QUOTA_5H_EXCEEDED' }],
])('%s is no quota error', (_, text) => {
  expect(isQuotaError(text)).toBe(false)
})

test('the details of an error go before its message', () => {
  const error = { message: 'QUOTA_5H_EXCEEDED', additionalDetails: serviceText({ code: 'QUOTA_WEEK_EXCEEDED' }) }

  expect(quotaNoticeFromError(error)).toMatchObject({
    code: 'QUOTA_WEEK_EXCEEDED',
    message: `周额度已用完\n可前往账单查看额度重置时间。${closing}`,
  })
  // The brace is never closed, so the details give no quota error and the message is read instead.
  expect(quotaNoticeFromError({ ...error, additionalDetails: 'cut off: {"code"' })?.code).toBe('QUOTA_5H_EXCEEDED')
})
