// Migrates the folder that it is given, then saves settings and drafts until it is killed. A line tells of each step.

import { writeSync } from 'node:fs'
import { draftKey, draftNumber, openProfile } from './profile-services.ts'

const [root = '', savedDrafts] = process.argv.slice(2)
// Not buffered, so that what was saved has been told before the next save begins.
const tell = (line: string) => writeSync(1, `${line}\n`)

const { settings, drafts } = await openProfile(root, ({ phase }) => tell(phase))

async function saveSettings() {
  for (let { revision } = (await settings.read()).settings; ; revision++) {
    await settings.update({ accountRevision: 0, revision, patch: { defaultModel: `model-${revision + 1}` } })
    tell('settings')
  }
}

async function saveDrafts() {
  for (let count = Number(savedDrafts) + 1; ; count++) {
    await drafts.action({ kind: 'write', key: draftKey, value: draftNumber(count) })
    tell('draft')
  }
}

await Promise.all([saveSettings(), saveDrafts()])
