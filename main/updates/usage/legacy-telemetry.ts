/*
 * Reads one account's sealed telemetry file and returns the usable events and the seen IDs. A file
 * that is too large or too old is deleted and gives empty lists; one that is read stays in place.
 */
import { rm, stat } from 'node:fs/promises'
import * as v from 'valibot'
import { telemetryQueueLimit, telemetryRetentionMs } from '../../../common/updates/index.ts'
import { readSealedJson, type Sealer } from '../../../lib/files/sealed-store.ts'
import { MiB } from '../../../lib/pure/sizes.ts'
import { unlessMissing } from '../../../lib/system-error.ts'
import { isWithinRetention, storedEventEntries, storedId } from './stored-events.ts'
import { filterTelemetryEvent } from './telemetry-event.ts'

const limitBytes = 4 * MiB
const mostSeenIds = 10_000

const storedEvent = v.object({
  ...storedEventEntries,
  session_id: storedId,
  platform: v.picklist(['darwin', 'win32', 'linux']),
})

/** What an older version has left unsent for the account. Fails for a file that is there and can't be read. */
export async function readLegacyTelemetry(path: string, owner: string, sealer: Sealer, now: number) {
  const facts = await unlessMissing(stat(path))
  // A missing file ends up here too, and `force` lets the removal pass without an error.
  const isWorthReading = facts && facts.size <= limitBytes && now - facts.mtimeMs <= telemetryRetentionMs
  if (!isWorthReading) {
    await rm(path, { force: true })
    return { events: [], seen: [] }
  }
  // A malformed list counts as empty, whereas a wrong `schema` or `owner` makes the parsing throw.
  const list = v.fallback(v.array(v.unknown()), [])
  const file = v.object({ schema: v.literal(1), owner: v.literal(owner), events: list, seen: list })
  const stored = v.parse(file, await readSealedJson(path, sealer, limitBytes))
  // Cut to the newest entries before filtering, so unsound ones among them use up places and the
  // result can be shorter than the limit.
  const events = stored.events.slice(-telemetryQueueLimit).flatMap(event => {
    const metric = filterTelemetryEvent(event)
    const isSound = v.is(storedEvent, event) && isWithinRetention(event, now, telemetryRetentionMs)
    return metric && isSound ? [{ metric, stamp: event }] : []
  })
  return { events, seen: stored.seen.slice(-mostSeenIds).filter(id => v.is(storedId, id)) }
}
