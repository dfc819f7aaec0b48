/*
 * Turns a deployment into something a program can run with: a set of variables and the folders
 * they point to. One folder is temporary, the other lies under the root and holds the
 * interpreters' startup files. The caller owns both and must call `close` to delete them.
 */
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { readActivation } from './activation.ts'
import type { Deployment } from './deployments.ts'
import { sessionVariables } from './session-variables.ts'
import { rProfile, siteCustomize } from './startup-scripts.ts'

/** The variables with which programs use a deployment, and the folders that those name. */
export interface ScienceSession {
  env: Record<string, string>
  temporary: string
  close(): Promise<void>
}

export async function openScienceSession(root: string, deployment: Deployment, id: string): Promise<ScienceSession> {
  const { platform, version } = deployment.manifest
  // Read before any folder is made, so a failure here leaves nothing to delete.
  const captured = await readActivation(deployment.folder, platform)
  // R doesn't start with a blank in the path of its temporary folder.
  const base = platform !== 'win32' && /\s/.test(tmpdir()) ? '/tmp' : tmpdir()
  const temporary = await mkdtemp(join(base, 'vrd-science-'))
  const startup = join(root, 'sessions', id)
  const close = async () => {
    await Promise.all([temporary, startup].map(folder => rm(folder, { recursive: true, force: true })))
  }
  const places = { platform, version, prefix: join(deployment.folder, 'env'), temporary, startup }
  const env = sessionVariables(places, captured, process.env.PATH)
  try {
    // `PYTHONPATH` lies inside the startup folder, so this also creates the parent that the two R
    // files need. Writing must therefore come second.
    await Promise.all([env.MPLCONFIGDIR, env.R_LIBS_USER, env.PYTHONPATH].map(path => mkdir(path, { recursive: true })))
    await Promise.all([
      writeFile(env.R_ENVIRON_USER, ''),
      writeFile(env.R_PROFILE_USER, rProfile),
      writeFile(join(env.PYTHONPATH, 'sitecustomize.py'), siteCustomize),
    ])
  } catch (error) {
    // The caller gets no session to close in this case, so the folders are deleted here.
    await close()
    throw error
  }
  return { env, temporary, close }
}
