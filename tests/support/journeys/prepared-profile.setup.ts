/*
 * Runs the shell once on a virtual desktop and keeps the Chromium folder that this leaves behind,
 * whose path tests receive as `preparedProfile`. The work happens in a temporary folder, and only
 * a finished run is copied to the lasting one.
 */
import { cp, mkdtemp, rm, stat } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import type { TestProject } from 'vitest/node'
import { deferred } from '../../../lib/pure/waiting/deferred.ts'
import { appHost, appScheme } from '../../../main/core/window/app-address.ts'
import { startShell } from '../../../shell/index.ts'
import { unlessDone } from '../../../tools/setup/stamp.mjs'
import { startVirtualDesktop } from '../machine/virtual-desktop.ts'
import { installedChromium } from '../window/driven-chromium.ts'

declare module 'vitest' {
  interface ProvidedContext {
    /** A folder of Chromium's in which the window is installed already. Installations copy it. */
    preparedProfile: string
  }
}

/** Chromium installs the window into each new profile, and that takes a third of the application's first start. */
export default async function provideProfile(project: TestProject): Promise<void> {
  const { mtimeMs } = await stat(installedChromium())
  // The browser file's modification time names both profile and stamp, so a replaced browser gets
  // new ones: 1700 gives `out/profiles/1700` and `out/stamps/profile-1700`.
  const profile = resolve(`out/profiles/${mtimeMs}`)
  await unlessDone(`out/stamps/profile-${mtimeMs}`, ['shell'], () => prepareProfile(profile))
  project.provide('preparedProfile', profile)
}

async function prepareProfile(target: string): Promise<void> {
  const folder = await mkdtemp(join(tmpdir(), 'profile-'))
  const desktop = await startVirtualDesktop()
  try {
    const ended = deferred<unknown>()
    const shell = await startShell(
      {
        name: 'Virelo Desktop',
        scheme: appScheme,
        host: appHost,
        icon: 'out/renderer/brand/app-icon.png',
        backgroundColor: '#eff3f2',
        userDataFolder: folder,
        chromium: installedChromium(),
      },
      { env: desktop.env, onEndSignal: () => () => {}, end: ended.resolve },
    )
    await shell?.app.whenReady()
    shell?.app.exit(0)
    // The copy waits for the shell to report its end, since a running browser could still be
    // writing to the profile.
    await ended.promise
    // `cp` merges into a folder that exists, so leftovers of an earlier copy would otherwise stay
    // in the profile.
    await rm(target, { recursive: true, force: true })
    await cp(join(folder, 'chromium'), target, { recursive: true })
  } finally {
    // The desktop goes before the folder that its programs used, and both go even when the start
    // fails.
    await desktop.stop()
    await rm(folder, { recursive: true, force: true })
  }
}
