import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto'
import { linkSync, mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { RuntimeItem } from '../../common/runtime/index.ts'
import { fieldsOf, parseJson } from '../../lib/pure/records.ts'
import { hasErrorCode } from '../../lib/system-error.ts'
import type { Entry } from '../model/conversation.ts'

const cipherName = 'aes-256-gcm'
const keyBytes = 32
const ivBytes = 12
const tagBytes = 16

/** The agent's commands can read the databases, but not this folder. */
export const secretsFolder = (home: string) => join(home, 'secrets')

/** Whether a call of a question tool asks for something that must not be shown again. */
export function asksForSecret(input: unknown): boolean {
  const { questions } = fieldsOf(input)
  return Array.isArray(questions) && questions.some(question => fieldsOf(question).secret === true)
}

/** Seals the answers to secret questions, in what the client is shown as in what the model is shown. */
export class SecretAnswers {
  private constructor(private readonly key: Buffer) {}

  /** Every runtime of the home has the same key. */
  static open(home: string): SecretAnswers {
    const path = join(secretsFolder(home), 'answers.key')
    mkdirSync(secretsFolder(home), { recursive: true, mode: 0o700 })
    return new SecretAnswers(readKey(path) ?? makeKey(path))
  }

  /** The item as the transcript may have it. */
  withoutAnswer(item: RuntimeItem): RuntimeItem {
    return holdsSecret(item) ? { ...item, contentItems: null } : item
  }

  itemToText(item: RuntimeItem): string {
    if (!holdsSecret(item)) return JSON.stringify(item)
    return JSON.stringify({ ...item, contentItems: null, sealed: this.seal(item.contentItems) })
  }

  itemFromText(text: string): RuntimeItem {
    const { sealed, ...item } = JSON.parse(text)
    return sealed ? { ...item, contentItems: this.unseal(sealed) ?? null } : item
  }

  entryToText(entry: Entry): string {
    if (entry.type !== 'result' || !entry.secret) return JSON.stringify(entry)
    return JSON.stringify({ ...entry, parts: [], sealed: this.seal(entry.parts) })
  }

  entryFromText(text: string): Entry {
    const { sealed, ...entry } = JSON.parse(text)
    const lost = [{ type: 'text', text: 'This answer was secret, and can no longer be read.' }]
    return sealed ? { ...entry, parts: this.unseal(sealed) ?? lost } : entry
  }

  private seal(value: unknown): string {
    const iv = randomBytes(ivBytes)
    const cipher = createCipheriv(cipherName, this.key, iv)
    const text = [cipher.update(JSON.stringify(value)), cipher.final()]
    return Buffer.concat([iv, cipher.getAuthTag(), ...text]).toString('base64')
  }

  /** Returns nothing when the key has been replaced since. */
  private unseal(sealed: string): unknown {
    const bytes = Buffer.from(sealed, 'base64')
    const decipher = createDecipheriv(cipherName, this.key, bytes.subarray(0, ivBytes))
    decipher.setAuthTag(bytes.subarray(ivBytes, ivBytes + tagBytes))
    try {
      return parseJson(
        Buffer.concat([decipher.update(bytes.subarray(ivBytes + tagBytes)), decipher.final()]).toString(),
      )
    } catch {
      return undefined
    }
  }
}

function holdsSecret(item: RuntimeItem): item is RuntimeItem & { type: 'dynamicToolCall' } {
  return item.type === 'dynamicToolCall' && item.contentItems !== null && asksForSecret(item.arguments)
}

function readKey(path: string): Buffer | undefined {
  try {
    const key = readFileSync(path)
    return key.length === keyBytes ? key : undefined
  } catch (error) {
    if (hasErrorCode(error, 'ENOENT')) return undefined
    throw error
  }
}

/** Several runtimes may start on a new home at once, and the first one's key holds. */
function makeKey(path: string): Buffer {
  const own = `${path}.${process.pid}`
  writeFileSync(own, randomBytes(keyBytes), { mode: 0o600, flush: true })
  try {
    linkSync(own, path)
  } catch (error) {
    if (!hasErrorCode(error, 'EEXIST')) throw error
    // One that was cut short is of no use to anybody.
    if (!readKey(path)) renameSync(own, path)
  } finally {
    rmSync(own, { force: true })
  }
  return readFileSync(path)
}
