import type { AgreementVersions } from '../../../common/account/index.ts'
import type { ErrorCode } from '../../../common/errors/index.ts'
import { failureText } from '../../../lib/pure/text/message-of.ts'
import { DesktopRequestError } from '../../base/index.ts'
import { rememberedPhone, remembersPhone } from './remembered-phone.ts'
import type { SignInFields, Wording } from './sign-in-rules.ts'

export interface SignInStatus {
  kind: 'info' | 'success' | 'error'
  wording: Wording
  /** The code of the refusal that the text tells of. */
  code?: ErrorCode
}

/** The account exists already; choosing its picture is the last step before the application. */
interface PendingAvatarChoice {
  nextPath: string
  revision: number
}

export interface SignInState extends SignInFields {
  mode: 'sign-in' | 'registration'
  remember: boolean
  /** A sign-in, a registration or a recovery runs. */
  busy: boolean
  sendingCode: boolean
  secondsLeft: number
  /** The password was accepted, but the sign-in is not finished. */
  pending: boolean
  status?: SignInStatus
  versions?: AgreementVersions
  agreementsError?: string
  avatarChoice?: PendingAvatarChoice
}

export function firstSignInState(mode: SignInState['mode']): SignInState {
  const remember = remembersPhone()
  return {
    mode,
    remember,
    phone: remember ? rememberedPhone() : '',
    password: '',
    code: '',
    invitation: '',
    consent: false,
    busy: false,
    sendingCode: false,
    secondsLeft: 0,
    pending: false,
  }
}

export function failureStatus(error: unknown, fallback: Wording): SignInStatus {
  const text = failureText(error, '')
  const code = error instanceof DesktopRequestError ? error.code : undefined
  return { kind: 'error', wording: text ? { text } : fallback, code }
}
