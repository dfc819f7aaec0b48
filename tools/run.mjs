import { spawnSync } from 'node:child_process'
import { join } from 'node:path'

/** Ends this tool with one line that says what to do. */
export function fail(line) {
  console.error(line)
  process.exit(1)
}

/** Runs a program with its output shown, and returns whether it succeeded. */
export function run(program, args, options = {}) {
  return spawnSync(program, args, { stdio: 'inherit', shell: process.platform === 'win32', ...options }).status === 0
}

export function runPackage(name, ...args) {
  return run(join('node_modules', '.bin', name), args)
}
