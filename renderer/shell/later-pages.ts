import { lazyPage } from './lazy-page.tsx'

const account = () => import('../account/index.ts')

export const SignInCard = lazyPage(async () => (await account()).SignInCard)
export const PasswordRecoveryPage = lazyPage(async () => (await account()).PasswordRecoveryPage)
export const AccountPanel = lazyPage(async () => (await account()).AccountPanel)
export const Configuration = lazyPage(async () => (await import('./settings/configuration.tsx')).Configuration)

export function prefetchPagesWhenIdle(): void {
  for (const page of [SignInCard, PasswordRecoveryPage, AccountPanel, Configuration]) {
    // A page that fails here is asked for again when it is opened, and says so then.
    requestIdleCallback(() => page.prefetch().catch(() => {}))
  }
}
