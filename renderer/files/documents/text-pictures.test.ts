/*
 * Follows a document and a picture through a series of changes on disk, and checks both what was
 * shown and how often a file was read.
 */
import { expect, test, vi } from 'vitest'
import { pass } from '../../base/page.fixture.ts'
import { aProject } from '../file-workbench.fixture.ts'

test('a picture in a text follows its file, keeps the last one when that is gone, and reads nothing else', async () => {
  const { fake, folder, start } = aProject({ 'report.docx': 'a document' })
  const drawFigure = (dataURL: string) => folder.write('figure.svg', '', { kind: 'image', dataURL })
  const { files } = await start()
  const show = vi.fn()
  files.pictures.follow('report.docx', show)
  const forget = files.pictures.follow('figure.svg', show)
  // The second step changes nothing, so the stamp matches and no read follows. The removal makes
  // the check fail, which shows nothing new.
  for (const change of [
    () => drawFigure('first'),
    () => {},
    () => drawFigure('second'),
    () => folder.remove('figure.svg'),
  ]) {
    change()
    await pass(3000)
  }
  forget()
  drawFigure('third')
  await pass(3000)
  expect(show.mock.calls).toEqual([['first'], ['second']])
  // One read each for the first and second drawing. The document and the third drawing add none.
  expect(fake.askedKind('vrd:file-action', 'read')).toHaveLength(2)
})
