export { takePlanRunJump } from './page/run-jump.ts'
export { findPlanProposal, type PlanProposal } from './proposal/plan-proposal.ts'
export { PlanProposalCard } from './proposal/plan-proposal-card.tsx'

/** A script of its own: the conversation needs the card, but not the page. */
export const loadPlansPage = async () => (await import('./page/plans-page.tsx')).PlansPageContainer
