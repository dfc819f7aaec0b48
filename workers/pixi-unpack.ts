// A program of its own: <archive> --output-directory <folder> --env-name <name> --shell bash|powershell
// It unpacks a science environment, and writes the script that activates it.

import { stat, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { parseArgs } from 'node:util'
import { extractTar } from '../lib/archive/extract-tar.ts'
import { quoteForShell } from '../lib/pure/text/quote-for-shell.ts'

const text = { type: 'string' } as const
const { values, positionals } = parseArgs({
  allowPositionals: true,
  options: { 'output-directory': text, 'env-name': text, shell: text },
})
const { 'output-directory': folder, 'env-name': name, shell } = values
const [path] = positionals
if (!path || !folder || !name) throw new Error('The archive, the output directory and the name are needed')

// If the application is killed, its next start may begin anew in the same folder.
const parent = process.ppid
setInterval(() => process.ppid !== parent && process.exit(1), 50).unref()

const isWindows = shell === 'powershell'
const rules = { topFolder: name, limitBytes: (await stat(path)).size, allowsLinks: !isWindows }
await extractTar({ path, gzip: false }, folder, rules)

const prefix = join(folder, name)
if (isWindows) await writeFile(join(folder, 'activate.ps1'), `$Env:CONDA_PREFIX = '${prefix.replaceAll("'", "''")}'\n`)
else await writeFile(join(folder, 'activate.sh'), `export CONDA_PREFIX=${quoteForShell(prefix)}\n`)
