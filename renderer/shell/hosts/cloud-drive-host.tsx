import { useWasActive } from '../../base/index.ts'
import { lazyPage } from '../root/lazy-page.tsx'

const CloudDrivePage = lazyPage(async () => (await import('../../drive/index.ts')).loadCloudDrivePage())

/** Makes the drive's page when it is first opened, and keeps it while other pages are shown. */
export function CloudDriveHost({ active, accountRevision }: { active: boolean; accountRevision: number }) {
  return useWasActive(active) && <CloudDrivePage active={active} accountRevision={accountRevision} />
}
