/*
 * Checks the requests that change the user's own account. The path without its query picks a check
 * from a map, and that check throws a refusal with its own message unless the fields are right. A
 * path outside the map gives false and is left to the caller's other rules. Nothing is rewritten
 * on the way, so the fields go out as they came in.
 */
import * as v from 'valibot'
import { isAvatarId } from '../../../common/account/index.ts'
import { invalidInput } from '../../../common/errors/index.ts'
import { hasOnlyKeys, matches } from '../../../lib/pure/records.ts'
import { MiB } from '../../../lib/pure/sizes.ts'
import { resetFields } from '../sign-in/sign-in-rules.ts'
import { fileBytes, isFormOf, type RequestParts } from './request-parts.ts'

/**
 * v.object tolerates entries it does not list, so the part may also carry its name and filename.
 */
const avatarFile = v.object({
  bytes: fileBytes(20 * MiB),
  type: v.picklist(['image/png', 'image/jpeg', 'image/webp', 'image/gif']),
})

const operations = new Map<string, (request: RequestParts) => void>([
  ['/auth/avatar-selection', checkAvatarSelection],
  ['/auth/upload-avatar', checkAvatarUpload],
  ['/auth/update-profile', request => checkNickname(bodyOf(request, ['nickname']).nickname)],
  ['/auth/send-reset-sms', request => checkBoundPhone(bodyOf(request, ['phone']).phone)],
  ['/auth/reset-password', checkPasswordReset],
])

/** Whether the path changes the user's own account. It fails for such a request unless every field is right. */
export function isAccountOperation(request: RequestParts): boolean {
  const check = operations.get(request.bare)
  if (!check) return false
  // The query is an object and so truthy even when empty: a lone "?" is refused too.
  if (request.method !== 'POST' || request.query) throw invalidInput('无效的账户操作。')
  check(request)
  return true
}

function checkAvatarSelection({ form, body }: RequestParts): void {
  if (form !== undefined || !hasOnlyKeys(body, ['avatar_id']) || !isAvatarId(body.avatar_id)) {
    throw invalidInput('请选择头像库中的头像。')
  }
}

function checkAvatarUpload({ form, body }: RequestParts): void {
  if (body !== undefined || !isFormOf(form, { file: avatarFile })) {
    throw invalidInput('请选择不超过 20 MB 的 PNG、JPG、WebP 或 GIF 头像。')
  }
}

/**
 * The u flag counts code points, so 20 emoji of two code units each pass and 21 do not. Trimming
 * serves the check alone: outer spaces are not counted, yet stay in what is sent.
 */
function checkNickname(nickname: unknown): void {
  if (typeof nickname !== 'string' || !/^.{1,20}$/su.test(nickname.trim())) {
    throw invalidInput('昵称长度须为 1 至 20 个字符。')
  }
}

function checkPasswordReset(request: RequestParts): void {
  const { phone, code, new_password } = bodyOf(request, ['phone', 'code', 'new_password'])
  checkBoundPhone(phone)
  // The result is not used; the call can refuse the request only by throwing.
  resetFields(code, new_password)
}

function checkBoundPhone(phone: unknown): void {
  if (!matches(phone, /^1\d{10}$/)) throw invalidInput('绑定手机号无效。')
}

/**
 * A listed key may be absent and then reads as undefined, so each caller still has to check the
 * value.
 */
function bodyOf({ form, body }: RequestParts, keys: string[]): Record<string, unknown> {
  if (form !== undefined || !hasOnlyKeys(body, keys)) throw invalidInput('账户参数无效。')
  return body
}
