import assert from 'node:assert/strict'
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { watch } from 'node:fs'
import { mkdir, readFile, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { fieldsOf } from '../../lib/pure/records.ts'
import { sha256Hex } from '../../lib/sha256.ts'
import { legacyBytes } from '../../main/core/storage/legacy/legacy-secrets.fixture.ts'
import { bundleProgram } from '../support/machine/programs.ts'
import { seededRandom } from '../support/random.ts'
import { untilAllEnd } from '../support/trials.ts'
import { draftKey, draftNumber, openProfile, padded } from './profile-services.ts'

const lanes = 4
/** Then a new folder, so that the making of the key is hit as well. */
const roundsPerProfile = 10
const legacyFiles = ['account.encrypted', 'qa-experience.encrypted', 'enterprise-model.encrypted']
// Both reach well past the migration, which takes about half of the kills.
const maxLinesBeforeKill = 24
const maxChangesBeforeKill = 60
/** Longer than a step takes, so that its end is hit as often as its beginning. */
const maxDelayMs = 10

interface Saved {
  settings: number
  draft: number
}

/**
 * Kills a process that migrates and saves, again and again, and opens its folder after each kill. Throws when anything
 * but the last or the next state is found there. Returns the last thing that each process had told.
 */
export async function killWhileWriting(folder: string, kills: number): Promise<string[]> {
  const program = await bundleProgram('tests/crashes/endless-writer.ts')
  const runs = Array.from({ length: lanes }, (_, lane) =>
    runLane(program, join(folder, String(lane)), kills / lanes, seededRandom(lane)),
  )
  return (await untilAllEnd(runs)).flat()
}

async function runLane(program: string, root: string, rounds: number, random: () => number): Promise<string[]> {
  const lastLines: string[] = []
  let saved: Saved = { settings: 0, draft: 0 }
  for (let round = 0; round < rounds; round++) {
    if (round % roundsPerProfile === 0) {
      await rm(root, { recursive: true, force: true })
      await mkdir(root)
      saved = { settings: 0, draft: 0 }
    }
    const legacyText = (name: string) => padded(`${name} of round ${round}`)
    for (const name of legacyFiles) await writeFile(join(root, name), legacyBytes(legacyText(name)))

    const lines = await runUntilKilled(program, root, saved, random)

    const told = (what: keyof Saved) => saved[what] + lines.filter(line => line === what).length
    saved = await checkAfterRestart(root, { settings: told('settings'), draft: told('draft') }, legacyText)
    lastLines.push(lines.at(-1) ?? '')
  }
  return lastLines
}

/**
 * The moment is counted in steps rather than in time, so that a busy machine hits the same places: shortly after a
 * line, or at once after a change in the folder, whichever comes first.
 */
async function runUntilKilled(program: string, root: string, saved: Saved, random: () => number): Promise<string[]> {
  const lineCount = Math.ceil(random() * maxLinesBeforeKill)
  const delayMs = random() * maxDelayMs
  let changesLeft = Math.ceil(random() * maxChangesBeforeKill)
  const child = spawn(process.execPath, [program, root, String(saved.draft)], { stdio: ['ignore', 'pipe', 'inherit'] })
  const kill = () => child.kill('SIGKILL')
  const watcher = watch(root, () => {
    changesLeft--
    if (changesLeft === 0) kill()
  })
  const closed = once(child, 'close').finally(() => watcher.close())
  const lines: string[] = []
  for await (const line of createInterface(child.stdout)) {
    lines.push(line)
    if (lines.length === lineCount) setTimeout(kill, delayMs)
  }
  assert.deepEqual(await closed, [null, 'SIGKILL'], 'The writer ended by itself')
  return lines
}

async function checkAfterRestart(root: string, told: Saved, legacyText: (name: string) => string): Promise<Saved> {
  const { sealer, settings, drafts } = await openProfile(root)

  for (const name of legacyFiles) {
    assert.equal(await sealer.decrypt(await readFile(join(root, name))), legacyText(name))
    const legacy = legacyBytes(legacyText(name))
    const backup = join(root, 'secure-storage-legacy-backup', name)
    const kept = await readFile(`${backup}.revision-${sha256Hex(legacy)}`).catch(() => readFile(backup))
    assert.ok(kept.equals(legacy), `${name} has no true backup`)
  }

  const { settings: record, warning } = await settings.read()
  assert.equal(warning, undefined)
  assert.equal(record.defaultModel, record.revision === 0 ? null : `model-${record.revision}`)

  const draft = await drafts.action({ kind: 'read', key: draftKey })
  const found = { settings: record.revision, draft: Number(fieldsOf(draft).count ?? 0) }
  if (draft) assert.deepEqual(draft, draftNumber(found.draft))

  for (const what of ['settings', 'draft'] as const) {
    assert.ok([told[what], told[what] + 1].includes(found[what]), `${what} ${found[what]} after ${told[what]} saves`)
  }
  return found
}
