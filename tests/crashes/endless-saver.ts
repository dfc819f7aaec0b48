// Saves one file of the project that it is given, again and again, until it is killed. A line tells of each save.

import { readFileSync, writeSync } from 'node:fs'
import { join } from 'node:path'
import { sha256Hex } from '../../lib/sha256.ts'
import { ProjectFiles } from '../../main/files/project-files.ts'
import { savedName, textNumber } from './save-kills.ts'

const [root = ''] = process.argv.slice(2)
const files = new ProjectFiles({ readProject: () => ({ roots: [{ path: root }] }) })

for (let text = readFileSync(join(root, savedName), 'utf8'); ; ) {
  const version = sha256Hex(text)
  text = textNumber(Number.parseInt(text, 10) + 1)
  await files.action({ kind: 'save', projectId: 'p', path: savedName, text, version })
  writeSync(1, 'saved\n')
}
