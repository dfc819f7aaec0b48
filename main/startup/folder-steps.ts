/*
 * Creates the user data folder and deletes a leftover `service.json`; neither minds if that was
 * done before.
 */
import { mkdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import type { DesktopCore } from '../core/index.ts'

export async function createUserDataFolder({ paths }: DesktopCore): Promise<void> {
  // The mode applies only to a folder made here.
  await mkdir(paths.userData, { recursive: true, mode: 0o700 })
}

export function removeObsoleteFiles({ paths }: DesktopCore): Promise<void> {
  return rm(join(paths.userData, 'service.json'), { force: true })
}
