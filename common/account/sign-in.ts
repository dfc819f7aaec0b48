/**
 * Holds the patterns for sign-in fields and the shapes of the account requests and answers. The
 * patterns are anchored at both ends, so a space around a value makes it fail.
 */
export const signInPhonePattern = /^\+?\d{7,16}$/
/**
 * Exactly 11 digits: a number with a country code fails here, though the pattern above may accept
 * it.
 */
export const mainlandPhonePattern = /^1[3-9]\d{9}$/
/**
 * Any characters except white space, 8 to 512 of them.
 */
export const newPasswordPattern = /^\S{8,512}$/
export const smsCodePattern = /^\d{6}$/

export interface SignInRequest {
  phone: string
  password: string
}

/** The effective version of each document that a new user agrees to. */
export interface AgreementVersions {
  user_service: string
  privacy: string
}

export interface RegistrationRequest extends SignInRequest {
  code: string
  agreements_accepted: boolean
  agreement_versions: AgreementVersions
  referral_code?: string | null
  avatar_id?: string
}

export interface SmsCodeRequest {
  phone: string
}

export interface SmsCodeReceipt {
  message: string
  /** Seconds until another code may be asked for. */
  cooldown: number
}

export type PasswordRecoveryRequest =
  { action: 'sms'; phone: string } | { action: 'reset'; phone: string; code: string; new_password: string }

export interface PasswordResetReceipt {
  message: string
  reset: true
}

/**
 * The answer does not repeat the `action`; only that of a reset has the field `reset`.
 */
export type PasswordRecoveryAnswer = SmsCodeReceipt | PasswordResetReceipt

export type LegalDocumentKey = 'user-service' | 'privacy'

export interface LegalDocument {
  title: string
  version: string
  /** Markdown. */
  content: string
}
