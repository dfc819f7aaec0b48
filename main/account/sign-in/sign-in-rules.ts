/*
 * Turns untyped requests into the bodies for sign-in, registration, SMS codes and password
 * recovery, or throws an invalid-input error with the sentence for the user. Registration builds
 * on the sign-in check and recovery on the phone check, so the first check that fails decides
 * which sentence is shown.
 */
import {
  codeFormatHint,
  isAvatarId,
  mainlandPhonePattern,
  newPasswordPattern,
  type PasswordRecoveryRequest,
  parseReferralCode,
  type RegistrationRequest,
  type SignInRequest,
  signInPhonePattern,
  smsCodePattern,
} from '../../../common/account/index.ts'
import { invalidInput } from '../../../common/errors/index.ts'
import { fieldsOf, isTextBetween, matches } from '../../../lib/pure/records.ts'

// Each of these checks what the window sent and returns the body for the service. Nothing else is copied into it.

export function signInBody(request: unknown): SignInRequest {
  const { phone, password } = fieldsOf(request)
  if (!matches(phone, signInPhonePattern) || !isTextBetween(password, 1, 512)) {
    throw invalidInput('请填写有效的手机号和密码。')
  }
  return { phone, password }
}

export function registrationBody(request: unknown): RegistrationRequest {
  const { phone, password } = signInBody(request)
  const { code, agreements_accepted, agreement_versions, referral_code, avatar_id } = fieldsOf(request)
  // Stricter than the sign-in check that has just passed, which takes '+4930123456' or a password
  // with spaces.
  if (!mainlandPhonePattern.test(phone) || !newPasswordPattern.test(password) || !matches(code, smsCodePattern)) {
    throw invalidInput('请填写有效手机号、六位验证码和至少八位无空格密码。')
  }
  const { user_service, privacy } = fieldsOf(agreement_versions)
  // Consent has to be the boolean true; the text 'true' is refused.
  if (agreements_accepted !== true || !isAgreementVersion(user_service) || !isAgreementVersion(privacy)) {
    throw invalidInput('请阅读并同意当前用户服务协议和隐私政策。')
  }
  const referralCode = checkedReferralCode(referral_code)
  // Null is refused too; only a missing avatar is allowed.
  if (avatar_id !== undefined && !isAvatarId(avatar_id)) throw invalidInput('请选择头像库中的头像。')
  return {
    phone,
    password,
    code,
    agreements_accepted,
    agreement_versions: { user_service, privacy },
    referral_code: referralCode,
    avatar_id,
  }
}

export function smsPhone(request: unknown): string {
  const { phone } = fieldsOf(request)
  if (!matches(phone, mainlandPhonePattern)) throw invalidInput('请填写有效的手机号。')
  return phone
}

export function recoveryRequest(request: unknown): PasswordRecoveryRequest {
  const phone = smsPhone(request)
  const { action, code, new_password } = fieldsOf(request)
  if (action === 'sms') return { action, phone }
  if (action !== 'reset') throw invalidInput('请填写有效的手机号。')
  return { action, phone, ...resetFields(code, new_password) }
}

export function resetFields(code: unknown, newPassword: unknown): { code: string; new_password: string } {
  if (!matches(code, smsCodePattern) || !matches(newPassword, newPasswordPattern)) {
    throw invalidInput('请输入六位验证码和至少 8 位、不含空格的密码。')
  }
  return { code, new_password: newPassword }
}

/**
 * The same limit of 1 to 100 characters is applied to the versions read from the service, so a
 * version that was offered there also passes when it comes back with the registration.
 */
export function isAgreementVersion(value: unknown): value is string {
  return isTextBetween(value, 1, 100)
}

function checkedReferralCode(typed: unknown): string | undefined {
  // Asked first, so that a longer code of another kind gets its own hint instead of the
  // eight-character message.
  const hint = codeFormatHint(typed, 'invitation')
  if (hint) throw invalidInput(hint)
  const { valid, code } = parseReferralCode(typed)
  if (!valid) throw invalidInput('邀请码应为 8 位字母或数字，请核对好友提供的邀请码。')
  return code
}
