/*
 * Runs the external programs of a preparation: first the unpacker, then one health script each for
 * Python and R. The health check opens a session of the same kind as a lease does, so the
 * interpreters are tried with the variables they will have in use. A rejected run ends the step,
 * which makes the caller discard the folder.
 */
import { readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { newId } from '../../../lib/pure/clock.ts'
import { MiB } from '../../../lib/pure/sizes.ts'
import { quoteForShell } from '../../../lib/pure/text/quote-for-shell.ts'
import { runProgram } from '../../../lib/run-program.ts'
import type { Deployment } from './deployments.ts'
import { openScienceSession } from './science-session.ts'

/** The programs that ship with the application. */
export interface ScienceTools {
  /** A script for Node. */
  unpacker: string
  /** Holds `health.py` and `health.R`. */
  folder: string
}

export async function unpack(
  tools: ScienceTools,
  payload: string,
  { folder, manifest }: Deployment,
  signal: AbortSignal,
) {
  const shell = manifest.platform === 'win32' ? 'powershell' : 'bash'
  const args = [tools.unpacker, payload, '--output-directory', folder, '--env-name', 'env', '--shell', shell]
  // The limit is 20 minutes.
  await runProgram(process.execPath, args, { timeoutMs: 1_200_000, outputLimitBytes: 2 * MiB, signal })
  if (manifest.platform !== 'darwin') return
  const launcher = join(folder, 'env/lib/R/bin/R')
  await writeFile(launcher, quoteRFolders(await readFile(launcher, 'utf8')))
}

/** R's launcher names its folders unquoted, and on macOS they lie under "Application Support". */
export function quoteRFolders(launcher: string): string {
  // `R_HOME_DIR=/a b/R` gets everything after the "=" quoted as one word, while a value that
  // doesn't begin with "/" stays. A function makes the replacement, so a "$" in the path isn't
  // read as a pattern.
  return launcher.replace(
    /^(R_(?:HOME|SHARE|INCLUDE|DOC)_DIR)=(\/.*)$/gm,
    (_, name, path) => `${name}=${quoteForShell(path)}`,
  )
}

export async function checkHealth(tools: ScienceTools, root: string, deployment: Deployment, signal: AbortSignal) {
  const { folder, manifest } = deployment
  // Opened directly and not as a lease, so it doesn't count as an active session.
  const session = await openScienceSession(root, deployment, `health-${newId()}`)
  // The session's variables come last and win over those inherited. Each script gets three
  // minutes.
  const options = { env: { ...process.env, ...session.env }, cwd: session.temporary, timeoutMs: 180_000, signal }
  try {
    await runProgram(join(folder, manifest.python), [join(tools.folder, 'health.py')], options)
    await runProgram(join(folder, manifest.rscript), [join(tools.folder, 'health.R')], options)
  } finally {
    await session.close()
  }
}
