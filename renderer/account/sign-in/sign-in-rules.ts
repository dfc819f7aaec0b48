import { codeFormatHint, mainlandPhonePattern, parseReferralCode } from '../../../common/account/index.ts'
import type { Language, MessageKey } from '../../i18n/index.ts'

export interface SignInFields {
  phone: string
  password: string
  code: string
  invitation: string
  consent: boolean
}

type StatusKey = Extract<MessageKey<'auth'>, `errors.${string}` | `status.${string}` | 'referralCodeError'>

/** A catalogue key is kept as such, so that a text on screen follows a switch of language. */
export type Wording = { key: StatusKey } | { text: string }

/** The main process has the last word on passwords, and a stricter one. */
const passwordPattern = /^\S{8,}$/

export function codeRequestProblem({ consent, phone }: SignInFields): Wording | undefined {
  if (!consent) return { key: 'errors.agreeRequired' }
  if (!mainlandPhonePattern.test(phone)) return { key: 'errors.invalidPhone' }
  return undefined
}

export function signInProblem({ consent, phone, password }: SignInFields): Wording | undefined {
  if (!consent) return { key: 'errors.agreeRequired' }
  if (!phone || !password) return { key: 'errors.fillLogin' }
  return undefined
}

/** Asked once the user has agreed and the documents' versions are known. */
export function registrationProblem(fields: SignInFields, language: Language): Wording | undefined {
  const { phone, code, password, invitation } = fields
  if (!phone || !code || !password) return { key: 'errors.fillRegister' }
  if (!passwordPattern.test(password)) return { key: 'errors.passwordRule' }
  if (!mainlandPhonePattern.test(phone)) return { key: 'errors.phoneFormat' }
  const hint = codeFormatHint(invitation, 'invitation', language === 'zh-CN')
  if (hint) return { text: hint }
  return parseReferralCode(invitation).valid ? undefined : { key: 'referralCodeError' }
}

export function hasDiagnosticNumber(text: string): boolean {
  return /诊断编号：[0-9a-f-]{36}/.test(text)
}
