import { expect, onTestFinished, vi } from 'vitest'
import { StateEncoder } from './state-encoder.ts'

/** Fails the test when a save isn't the whole state's text: somebody has changed a cached entry in place. */
export function compareEverySave(): void {
  const { encode } = StateEncoder.prototype
  const spy = vi.spyOn(StateEncoder.prototype, 'encode').mockImplementation(function (this: StateEncoder, data) {
    const parts = encode.call(this, data)
    expect.soft(Buffer.concat(parts).toString()).toBe(JSON.stringify(data))
    return parts
  })
  onTestFinished(() => spy.mockRestore())
}
