/*
 * Keeps this computer's id, name and revision in one JSON file. Reads and renames take turns in a
 * queue, and the record is loaded once and then served from memory, so later edits to the file by
 * others go unnoticed. Listeners hear of a rename only after it is on disk.
 */
import { readFile } from 'node:fs/promises'
import * as v from 'valibot'
import { DesktopError } from '../../../common/errors/index.ts'
import { type DeviceIdentityRecord, maxDeviceNameLength, validateDeviceName } from '../../../common/remote/index.ts'
import { writeAtomic } from '../../../lib/files/write-atomic.ts'
import { newId } from '../../../lib/pure/clock.ts'
import { Emitter } from '../../../lib/pure/emitter.ts'
import { integerFrom } from '../../../lib/pure/integer-from.ts'
import { SerialQueue } from '../../../lib/pure/waiting/serial-queue.ts'
import { unlessMissing } from '../../../lib/system-error.ts'

const storedIdentity = v.object({
  id: v.pipe(v.string(), v.regex(/^[0-9a-f-]{36}$/)),
  name: v.pipe(v.unknown(), v.transform(validateDeviceName)),
  revision: integerFrom(0),
})

/** This installation's id, and the name under which a phone lists it. It belongs to no account. */
export class DeviceIdentity {
  readonly events = new Emitter<{ change: [identity: DeviceIdentityRecord] }>()
  private readonly queue = new SerialQueue()
  private record: DeviceIdentityRecord | undefined

  constructor(
    private readonly path: string,
    private readonly hostName: string,
  ) {}

  /** The first read makes it. */
  read(): Promise<DeviceIdentityRecord> {
    // The queue keeps two simultaneous first reads from making two ids, and the copy keeps callers
    // from changing the cached record.
    return this.queue.run(async () => ({ ...(await this.load()) }))
  }

  rename(value: unknown, revision: unknown): Promise<DeviceIdentityRecord> {
    return this.queue.run(async () => {
      const name = validateDeviceName(value)
      const current = await this.load()
      // Compared before the name, so a stale revision is refused even when the name wouldn't
      // change. The comparison is strict: the string "0" doesn't match 0.
      if (revision !== current.revision) throw new DesktopError('SETTINGS_CONFLICT', '本机标识已更新，请刷新后再修改。')
      if (name === current.name) return { ...current }
      const renamed = await this.save({ ...current, name, revision: current.revision + 1 })
      this.events.emit('change', { ...renamed })
      return { ...renamed }
    })
  }

  private async load(): Promise<DeviceIdentityRecord> {
    // If the file can't be used this throws and caches nothing, so the next call tries the file
    // again.
    this.record ??= await this.findStored()
    return this.record ?? this.save({ id: newId(), name: defaultDeviceName(this.hostName), revision: 0 })
  }

  /** A damaged file is left alone: plans and shares know this computer by the id in it. */
  private async findStored(): Promise<DeviceIdentityRecord | undefined> {
    try {
      const text = await unlessMissing(readFile(this.path, 'utf8'))
      return text === undefined ? undefined : v.parse(storedIdentity, JSON.parse(text))
    } catch (cause) {
      throw new DesktopError('DEVICE_IDENTITY_UNAVAILABLE', '本机标识暂不可读取，请重试。', undefined, { cause })
    }
  }

  private async save(record: DeviceIdentityRecord): Promise<DeviceIdentityRecord> {
    await writeAtomic(this.path, JSON.stringify(record))
    // Follows the write, so a failed write leaves the former record in use.
    this.record = record
    return record
  }
}

function defaultDeviceName(hostName: string): string {
  try {
    // Spreading splits by code points, so the cut can't leave half of a surrogate pair.
    return validateDeviceName([...hostName.replace(/\.local$/i, '')].slice(0, maxDeviceNameLength).join(''))
  } catch {
    // The system allows names that we don't.
    return '我的电脑'
  }
}
