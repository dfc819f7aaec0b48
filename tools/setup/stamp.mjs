import { createHash } from 'node:crypto'
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'

const testFile = /\.(test|fixture)\.tsx?$/

/** Does the work unless the stamp says that it was done for exactly these inputs, which are files and folders. */
export async function unlessDone(stamp, inputs, work) {
  const digest = digestOf(inputs)
  if (existsSync(stamp) && readFileSync(stamp, 'utf8') === digest) return
  rmSync(stamp, { force: true })
  await work()
  mkdirSync(dirname(stamp), { recursive: true })
  writeFileSync(stamp, digest)
}

function digestOf(inputs) {
  const hash = createHash('sha256').update(process.version).update(process.execPath)
  for (const file of inputs.flatMap(filesAt)) hash.update(`${file}\0`).update(readFileSync(file))
  return hash.digest('hex')
}

function filesAt(path) {
  if (!statSync(path).isDirectory()) return testFile.test(path) ? [] : [path]
  return readdirSync(path)
    .sort()
    .flatMap(name => filesAt(join(path, name)))
}
