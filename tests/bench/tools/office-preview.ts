/*
 * Installs the office component through the window, then compares previews of a Word document with
 * direct conversions by the installed program. Both sides work from the same file in the project
 * folder, which is rewritten for each round. A round gives one delay, the preview's time minus the
 * bare conversion's, and the median of the delays becomes the figure.
 */
import { execFile } from 'node:child_process'
import { access, copyFile, mkdtemp, readdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { promisify } from 'node:util'
import type { Page } from 'playwright-core'
import { conversionCommand } from '../../../main/components/office/office-commands.ts'
import type { Installation } from '../../support/installation.ts'
import { fetchOfficeDocuments } from '../../support/samples/office-documents.ts'
import { durationMs, type Figure, median } from '../measuring/figure.ts'
import { inWindow } from '../measuring/runs.ts'
import { act } from '../measuring/workbench-calls.ts'
import { install } from './install.ts'

const name = 'example.docx'
const conversions = 5

export async function* timeOfficePreview(installation: Installation): AsyncIterable<Figure> {
  const documents = await fetchOfficeDocuments(await mkdtemp(join(installation.folder, 'documents-')))
  const path = join(installation.folder, 'project', name)
  const delays = await inWindow(installation, async page => {
    await install(page, 'officeComponent')
    const program = await findProgram(installation)
    const delays = []
    for (let count = 0; count < conversions; count++) {
      // A document that was converted before would come from the cache. Blanks after a zip archive change nothing in it.
      await writeFile(path, [documents[name] ?? '', ' '.repeat(count)])
      // The preview runs first, then the bare conversion of the same content. A preview of 900 ms
      // beside a conversion of 700 ms counts as 200.
      delays.push((await previewMs(page)) - (await bareMs(program, path, installation)))
    }
    return delays
  })
  yield {
    name: 'a Word preview, later than bare LibreOffice',
    value: median(delays),
    unit: 'ms',
    goal: { atMost: 400 },
  }
}

async function findProgram({ userData }: Installation): Promise<string> {
  const root = join(userData, 'components/office-preview')
  const paths = await readdir(root, { recursive: true })
  return join(root, String(paths.find(path => path.endsWith('LibreOffice/program/soffice'))))
}

async function previewMs(page: Page): Promise<number> {
  const projectId = (await act(page, { kind: 'snapshot' })).projectId ?? ''
  return page.evaluate(
    async request => {
      // The clock runs inside the page, so Playwright's own round trip isn't counted.
      const start = performance.now()
      const answer = await window.desktop.fileAction({ kind: 'read', ...request })
      if (!answer.ok) throw new Error(answer.message)
      return performance.now() - start
    },
    { projectId, path: name },
  )
}

async function bareMs(program: string, source: string, installation: Installation): Promise<number> {
  // A new folder for each run holds the copy, the profile and the home directory, so no conversion
  // profits from a profile that an earlier one left.
  const folder = await mkdtemp(join(installation.folder, 'conversion-'))
  const document = join(folder, 'document.docx')
  await copyFile(source, document)
  const profileUrl = pathToFileURL(join(folder, 'profile')).href
  // Windows gets the same arguments, and no confinement.
  const command = conversionCommand('win32', { program, folder, document, profileUrl })
  const ms = await durationMs(() => promisify(execFile)(...command, { env: { ...process.env, HOME: folder } }))
  // Rejects when there is no PDF, so a program that exits without converting can't pass for a fast
  // one.
  await access(join(folder, 'document.pdf'))
  return ms
}
