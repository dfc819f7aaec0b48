import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import * as v from 'valibot'
import { writeAtomic } from '../../../lib/files/write-atomic.ts'
import { parseJson } from '../../../lib/pure/records.ts'
import { runProgram } from '../../../lib/run-program.ts'
import { unlessMissing } from '../../../lib/system-error.ts'

type Variables = Record<string, string>

const neverKept = ['VRD_MODEL_API_KEY', 'DIVUR_HOME', 'HOME', 'USERPROFILE', 'PWD', 'OLDPWD', 'SHLVL', '_']

/** What the deployment's activation script sets. The script runs once, and its result is kept beside it. */
export async function readActivation(folder: string, platform: string): Promise<Variables> {
  const path = join(folder, 'activation.json')
  const kept = v.safeParse(
    v.record(v.string(), v.string()),
    parseJson((await unlessMissing(readFile(path, 'utf8'))) ?? ''),
  )
  if (kept.success) return kept.output
  const output = await runProgram(...activationCommand(folder, platform), { timeoutMs: 30_000 })
  const variables = changedVariables(output, platform, process.env)
  await writeAtomic(path, JSON.stringify(variables))
  return variables
}

export function activationCommand(folder: string, platform: string): [string, string[]] {
  if (platform === 'win32') {
    const script = join(folder, 'activate.ps1').replaceAll("'", "''")
    const command = `. '${script}' | Out-Null; [Environment]::GetEnvironmentVariables() | ConvertTo-Json -Compress`
    return ['powershell.exe', ['-NoProfile', '-NonInteractive', '-Command', command]]
  }
  const script = 'source "$1" >/dev/null && /usr/bin/env -0'
  return ['/bin/bash', ['--noprofile', '--norc', '-c', script, 'vrd-activation', join(folder, 'activate.sh')]]
}

export function changedVariables(output: string, platform: string, own: NodeJS.ProcessEnv): Variables {
  const entries: [string, string][] =
    platform === 'win32'
      ? Object.entries(JSON.parse(output))
      : [...output.matchAll(/([^\0=]+)=([^\0]*)/g)].map(([, name = '', value = '']) => [name, value])
  return Object.fromEntries(entries.filter(([name, value]) => value !== own[name] && !neverKept.includes(name)))
}
