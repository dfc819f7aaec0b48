import { useWasActive } from '../../base/index.ts'
import { lazyPage } from '../root/lazy-page.tsx'

const PlansPage = lazyPage(async () => (await import('../../plans/index.ts')).loadPlansPage())

/** Makes the plans page when it is first opened, and keeps it while other pages are shown. */
export function PlansHost({ active, revision }: { active: boolean; revision: number }) {
  return useWasActive(active) && <PlansPage active={active} revision={revision} />
}
