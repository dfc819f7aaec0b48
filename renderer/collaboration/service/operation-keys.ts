import { collaborationKey } from './requests.ts'

/** Sending the same content again repeats its key, so a retry after a lost response has no second effect. */
export class OperationKeys {
  private readonly keys = new Map<string, string>()

  constructor(private readonly purpose: string) {}

  /** After a success the same content is a new operation. */
  async send<Result>(content: unknown, request: (key: string) => Promise<Result>): Promise<Result> {
    const text = JSON.stringify(content)
    const key = this.keys.get(text) ?? collaborationKey(this.purpose)
    this.keys.set(text, key)
    const result = await request(key)
    this.keys.delete(text)
    return result
  }
}
