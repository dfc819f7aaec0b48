import { useWasActive } from '../../base/index.ts'
import { loadDirectMessagesPage } from '../../collaboration/index.ts'
import { lazyPage } from '../root/lazy-page.tsx'

const DirectMessagesPage = lazyPage(loadDirectMessagesPage)

/** Loads the messenger when it is first shown. From then on it is only hidden, so that it stays as it was left. */
export function CollaborationHost({ active, revision }: { active: boolean; revision: number }) {
  return useWasActive(active) ? <DirectMessagesPage active={active} revision={revision} /> : null
}
