import { isRecord, parseJson } from '../../lib/pure/records.ts'

/** The client answered a server request with an error. Whatever was asked for is not granted. */
export class ClientRefusal extends Error {
  override readonly name = 'ClientRefusal'
  /** Set when a sub-agent asked what only its parent may ask. The message then tells the model what to do. */
  readonly needsParent: boolean

  constructor(text: string) {
    const body = parseJson(text)
    const needsParent = isRecord(body) && body.code === 'PARENT_INTERACTION_REQUIRED'
    super(needsParent ? String(body.message) : text)
    this.needsParent = needsParent
  }
}
