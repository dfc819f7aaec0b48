/*
 * Maps the sign-in paths to their bridge calls; a refusal by the main process is thrown by
 * `valueOrThrow`, so callers see a value or an error.
 */
import type {
  RegistrationRequest,
  SettledAccountState,
  SignInRequest,
  SmsCodeRequest,
} from '../../../common/account/index.ts'
import { valueOrThrow } from './request-error.ts'

function signInAnswer({ revision }: SettledAccountState) {
  return { accountRevision: revision, post_login_action: { redirect_path: '/home' } }
}

/** These come before there is a session, so each has a channel of its own. */
export const signInRoutes = {
  '/auth/login': async (body: SignInRequest) => signInAnswer(valueOrThrow(await window.desktop.login(body))),
  '/auth/register': async (body: RegistrationRequest) =>
    signInAnswer(valueOrThrow(await window.desktop.register(body))),
  '/auth/send-sms': async (body: SmsCodeRequest) => valueOrThrow(await window.desktop.registrationCode(body)),
}

export type SignInRoutes = typeof signInRoutes

export function isSignInRoute(path: string): path is keyof SignInRoutes {
  // Own keys only, so that an inherited name such as `toString` is not taken for a route.
  return Object.hasOwn(signInRoutes, path)
}
