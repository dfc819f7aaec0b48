export { AccountPanel } from './panel/account-panel.tsx'
export { PasswordRecoveryPage } from './recovery/password-recovery-page.tsx'
export { SignInCard } from './sign-in/sign-in-card.tsx'

// Each is a script of its own, so that the sign-in card doesn't wait for them.

export const loadBillingPage = async () => (await import('./membership/membership-page.tsx')).BillingPage
export const loadRewardsDialog = async () => (await import('./rewards/rewards-dialog.tsx')).RewardsDialog
export const loadQaRunPanel = async () => (await import('./qa/qa-run-panel.tsx')).QaRunPanel
