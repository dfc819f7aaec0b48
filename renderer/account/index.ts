export { AccountPanel } from './panel/account-panel.tsx'
export { PasswordRecoveryPage } from './recovery/password-recovery-page.tsx'
export { SignInCard } from './sign-in/sign-in-card.tsx'
