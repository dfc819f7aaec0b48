/*
 * Checks how a thrown value gets its code: `toDesktopError` for what the user sees,
 * `errorCodeFromMessage` and `classifyErrorCode` for diagnostics, and `hasCode` for comparisons.
 */
import { expect, test } from 'vitest'
import { classifyErrorCode, DesktopError, errorCodeFromMessage, hasCode, toDesktopError } from './index.ts'

/**
 * The message is a path, so that a raw message leaking through fails the pattern below, which
 * allows no slash.
 */
const errorWith = (fields: object) => Object.assign(new Error('/home/someone/private'), fields)

test('our own errors pass unchanged', () => {
  const error = new DesktopError('PATH_BLOCKED', '路径不可用。', { path: 'a' })
  expect(toDesktopError(error)).toBe(error)
})

// Foreign texts match exactly, hence the lower-case `divur` row falls through. `constructor`
// guards against taking an inherited property for a listed code. Of `ENOSPC: no space left on
// device, write` only the part before the first colon and space is looked up.
test.each<[unknown, string]>([
  [new Error('SESSION_CHANGED'), 'SESSION_CHANGED'],
  [new Error('MCP_CONFIG_INVALID'), 'MCP_CONFIG_INVALID'],
  [errorWith({ code: -32000, runtimeCode: 'RUNTIME_TIMEOUT' }), 'RUNTIME_TIMEOUT'],
  [errorWith({ code: 'ENOSPC' }), 'DISK_FULL'],
  [errorWith({ code: 'ENAMETOOLONG' }), 'NAME_TOO_LONG'],
  [Object.assign(new Error('database or disk is full'), { code: 'ERR_SQLITE_ERROR' }), 'DISK_FULL'],
  [errorWith({ code: -32603, runtimeMessage: 'database or disk is full' }), 'DISK_FULL'],
  [errorWith({ code: -32603, runtimeMessage: 'ENOSPC: no space left on device, write' }), 'DISK_FULL'],
  [new DOMException('late', 'TimeoutError'), 'NETWORK_TIMEOUT'],
  [new TypeError('fetch failed'), 'NETWORK_UNAVAILABLE'],
  [new Error('Divur request timed out'), 'RUNTIME_TIMEOUT'],
  [new Error('Divur disconnected'), 'RUNTIME_DISCONNECTED'],
  [new Error('divur disconnected'), 'UNAVAILABLE'],
  [new Error('constructor'), 'UNAVAILABLE'],
  ['SESSION_CHANGED', 'UNAVAILABLE'],
  [null, 'UNAVAILABLE'],
])('%s becomes %s, with a sentence of ours', (thrown, code) => {
  expect(toDesktopError(thrown)).toMatchObject({ code, message: expect.stringMatching(/^[^/]+。$/) })
})

// A full stop at the end of a sentence may follow a code, but `.tif` or a slash marks a file's
// name, and the search goes on to the next candidate. A given code of 81 characters is one too
// long, so the text decides. `IMAGE_` and 74 letters make the 80 at which a code is cut.
test.each([
  ['Failed: MODEL_OVERLOADED.', undefined, 'MODEL_OVERLOADED'],
  ['xMODEL_OVERLOADED', undefined, 'CLIENT_ERROR'],
  ["ENOENT: open '/data/MODEL_KRAS_G12D'", undefined, 'CLIENT_ERROR'],
  ['无法读取 IMAGE_PATIENT_042.tif', undefined, 'CLIENT_ERROR'],
  ['“MODEL_KRAS_G12D” 已存在', undefined, 'CLIENT_ERROR'],
  ['IMAGE_PATIENT_042/a.tif: {"code":"IMAGE_TOO_LARGE"}', undefined, 'IMAGE_TOO_LARGE'],
  [JSON.stringify('{"code":"MODEL_OVERLOADED"}'), undefined, 'MODEL_OVERLOADED'],
  ['QUOTA_5H_EXCEEDED', 'HTTP_429', 'HTTP_429'],
  ['', 'lower_case', 'CLIENT_ERROR'],
  ['SUBSCRIPTION_REQUIRED', 'A'.repeat(81), 'SUBSCRIPTION_REQUIRED'],
  [`IMAGE_${'A'.repeat(90)}`, undefined, `IMAGE_${'A'.repeat(74)}`],
])('the code of %j with %s is %s', (text, code, expected) => {
  expect(errorCodeFromMessage(text, code)).toBe(expected)
})

// `runtimeCode` goes before `code`. A bare string is neither a record nor an Error, so its text is
// ignored and the fallback is used.
test.each<[unknown, string]>([
  [errorWith({ code: 'ENOENT' }), 'ENOENT'],
  [errorWith({ code: 'EPIPE', runtimeCode: 'RUNTIME_DISCONNECTED' }), 'RUNTIME_DISCONNECTED'],
  ['MODEL_OVERLOADED', 'TURN_START_FAILED'],
])('%s is classified as %s', (failure, code) => {
  expect(classifyErrorCode(failure, 'TURN_START_FAILED')).toBe(code)
})

test('any code can be thrown, but only a listed one compared', () => {
  const error = new DesktopError('SETINGS_CONFLICT', '设置已更新。')
  // @ts-expect-error A misspelt comparison must not compile.
  expect(error.code === 'SETINGS_CONFLICT').toBe(true)
  // @ts-expect-error Nor this one.
  expect(hasCode(error, 'SETINGS_CONFLICT')).toBe(true)
  expect(hasCode(error, 'SETTINGS_CONFLICT')).toBe(false)
  // A bare string has no `code` field, so even the same text doesn't match.
  expect(hasCode('CANCELLED', 'CANCELLED')).toBe(false)
})
