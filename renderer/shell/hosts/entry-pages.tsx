/*
 * Supplies the sign-in and password recovery pages. Leaving recovery replaces the history entry,
 * so going back skips it.
 */
import { PasswordRecoveryPage } from '../../account/index.ts'
import { useGuardedNavigate } from '../../base/index.ts'

export { SignInCard as SignInPage } from '../../account/index.ts'

export function ResetPasswordPage() {
  const navigate = useGuardedNavigate()
  return <PasswordRecoveryPage onLogin={() => navigate('/login', { replace: true })} />
}
