import { spawn } from 'node:child_process'

/** Some openers stay as long as the program that they opened, so one that lives this long has succeeded. */
const failsWithinMs = 2000

/** Runs a program that hands something to another, which must outlive this process. */
export function runOpener(program: string, args: string[], env: NodeJS.ProcessEnv): Promise<void> {
  const child = spawn(program, args, { env, detached: true, stdio: 'ignore' })
  child.unref()
  return new Promise((resolve, reject) => {
    setTimeout(resolve, failsWithinMs).unref()
    child.once('error', reject)
    child.once('exit', code => (code === 0 ? resolve() : reject(new Error(`${program} failed with code ${code}`))))
  })
}
