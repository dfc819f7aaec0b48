/*
 * Puts one recognisable word wherever a user's own words can go, produces successes and failures
 * from many sources, and then looks for that word in what was sent or exported. It works in two
 * halves: the reports must arrive, or their silence would prove nothing, and they must not contain
 * the word, the phone number, the session token or the folder. Uploads, downloads and the export
 * take their paths from dialog answers, which are given just before the request.
 */
import { mkdir, readFile, stat, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { newId } from '../../../lib/pure/clock.ts'
import { fieldsOf } from '../../../lib/pure/records.ts'
import { startServices, steps } from '../../../tests/support/services.ts'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { aStartedDesktop } from './signed-in-desktop.fixture.ts'
import { workbenchOf } from './workbench/workbench.fixture.ts'

/** In a form that every rule for identifiers and codes would let through. */
const mark = 'MARK_OF_THE_USER'
const patience = { timeout: 30_000 }

test('a day of work and failures is reported from every source, without a word of it', {
  timeout: 120_000,
}, async () => {
  const services = await startServices()
  const folder = await temporaryFolder()
  const { phone, password } = services.addAccount({ phone: '13977665544', password: `${mark}-1`, nickname: mark })
  const desktop = await aStartedDesktop(services, folder)
  const { ask, shell } = desktop
  const workbench = workbenchOf(desktop)
  const project = join(folder, mark)
  // The word is folder name, file name and, below, content at once, so a leak of any of the three
  // would show.
  const file = join(folder, mark, mark)
  const exported = join(folder, 'export.json')
  await mkdir(project)
  await writeFile(file, mark)

  // The wrong password also holds the word, in case a failed login is reported with its input.
  await ask('vrd:login', { phone, password: `${mark}-wrong` })
  const login = await ask('vrd:login', { phone, password })
  const revision = login.ok ? login.value.revision : undefined
  await workbench.addProject(project)
  await workbench.act('sessionNew', {})
  // Two model replies for one turn: a command that ends with exit code 3, then a failing model.
  // That gives both a tool result and a failed turn.
  services.model.next([steps.call('run_command', { command: `cat ${mark}; exit 3` })], [steps.fail('MODEL_FAILED')])
  await workbench.write(mark)
  await workbench.until(view => view.state?.status === 'failed')
  await ask('vrd:report-error', { id: newId(), message: `${mark} could not be read` })
  await ask('vrd:business-request', { method: 'GET', path: `/v1/drive/search?q=${mark}`, revision })
  await ask('vrd:open-external-link', mark)

  shell.dialogs.openDialogs.answer([file])
  await ask('vrd:cloud-transfer', { kind: 'upload', parentId: null })
  await expect.poll(() => services.effects('drive-upload.completed'), patience).toHaveLength(1)
  // The node's id is the run of 32 hex digits in the path that completed the upload; the downloads
  // need it.
  const nodeId = String(services.requests(/complete$/)[0]?.path.match(/[0-9a-f]{32}/))
  // The first target can be written, the second lies in a folder that doesn't exist. One download
  // therefore completes and the other fails.
  for (const target of [join(folder, `${mark}-copy`), join(folder, 'nowhere', mark)]) {
    shell.dialogs.saveDialogs.answer(target)
    await ask('vrd:cloud-transfer', { kind: 'download', nodeId })
  }

  async function reported() {
    // Made anew on each poll, so a report created along the way is itself among the expected
    // names.
    await ask('vrd:diagnostic-create')
    return [...services.effects('observation.stored'), ...services.effects('activity.stored')].map(({ detail }) => {
      const { event_name, attributes, action } = fieldsOf(detail)
      const { name, method } = fieldsOf(attributes)
      // The most telling label wins: an activity's action, then the name or method among the
      // attributes, and the bare event name last.
      return action ?? name ?? method ?? event_name
    })
  }
  const expected = [
    'app.start',
    'auth.result',
    'client.error',
    'turn.start',
    'tool.call.result',
    'agent.turn.result',
    'session_started',
    'conversation_created',
    'message_sent',
    'client_error',
    'diagnostic.report.created',
    'cloud_upload_completed',
    'cloud_download_completed',
    'cloud_transfer_failed',
    'project_created',
    'agent_message',
    'file_upload',
    'file_download',
  ]
  // Order and additional entries don't matter, but a missing name keeps the poll going until it
  // times out.
  await expect.poll(reported, patience).toEqual(expect.arrayContaining(expected))
  shell.dialogs.saveDialogs.answer(exported)
  expect(await ask('vrd:diagnostic-export')).toEqual({ ok: true, value: true })

  const token = services.requests('/api/auth/me')[0]?.headers.authorization?.replace('Bearer ', '')
  const sent = services.requests(/observability|telemetry/).map(request => request.body.toString())
  const said = [...sent, await readFile(exported, 'utf8')].join('\n')
  // Filtering the secrets, rather than asserting on the text, makes a failure show which of them
  // got out.
  expect([mark, phone, String(token), folder].filter(secret => said.includes(secret))).toEqual([])
  // Without a token the check above would have searched for the word 'undefined' and passed for
  // nothing.
  expect(token).toBeTruthy()
  // The mask drops the file type bits; 0o600 leaves reading and writing to the owner alone.
  expect((await stat(exported)).mode & 0o777).toBe(0o600)
  expect(services.refusedReports()).toEqual([])
})
