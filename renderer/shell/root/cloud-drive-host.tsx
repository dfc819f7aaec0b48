import { useState } from 'react'
import { lazyPage } from './lazy-page.tsx'

const CloudDrivePage = lazyPage(async () => (await import('../../drive/index.ts')).loadCloudDrivePage())

/** Makes the drive's page when it is first opened, and keeps it while other pages are shown. */
export function CloudDriveHost({ active, accountRevision }: { active: boolean; accountRevision: number }) {
  const [wasOpened, setWasOpened] = useState(active)
  if (active && !wasOpened) setWasOpened(true)
  return wasOpened && <CloudDrivePage active={active} accountRevision={accountRevision} />
}
