/*
 * Answers the draft requests of a fake desktop from two maps, one for values and one for files.
 * The maps belong to this object and not to the fake, so several fakes served by one store see the
 * same drafts.
 */
import type { DraftFile } from '../../../common/drafts/index.ts'
import { DesktopError } from '../../../common/errors/index.ts'
import { newId } from '../../../lib/pure/clock.ts'
import type { FakeDesktop } from './fake-desktop.ts'

/** The drafts store for a fake desktop. As in the real one, values pass through JSON and files belong to a key. */
export class MemoryDrafts {
  readonly records = new Map<string, string>()
  readonly files = new Map<string, DraftFile>()

  serveOn(fake: FakeDesktop): FakeDesktop {
    return fake.answerKinds('vrd:business-draft', {
      read: ({ key }) => this.read(key),
      write: ({ key, value }) => this.write(key, value),
      clear: ({ key }) => {
        this.records.delete(key)
        return null
      },
      'stage-file': ({ key, value }) => this.stage(key, value),
      'read-file': ({ key, value }) => {
        const file = this.files.get(`${key}/${value.__vrdFileRef}`)
        if (!file) throw new DesktopError('DRAFT_ATTACHMENT_MISSING', '草稿附件已不可用，请重新添加。')
        return file
      },
    })
  }

  read(key: string) {
    // An unknown or cleared key reads as null, not as an error.
    return JSON.parse(this.records.get(key) ?? 'null')
  }

  write(key: string, value: unknown): null {
    this.records.set(key, JSON.stringify(value))
    return null
  }

  /**
   * A file staged under "a" with id "x" is stored as "a/x". Its reference carries only "x", so
   * reading it under "b" fails.
   */
  stage(key: string, file: DraftFile) {
    const id = newId()
    this.files.set(`${key}/${id}`, file)
    return { __vrdFileRef: id }
  }
}
