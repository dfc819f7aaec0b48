/*
 * Formats byte counts and times for the sharing views.
 */
import { parseUtcTime } from '../../../lib/pure/clock.ts'
import { formatBytes } from '../../../lib/pure/sizes.ts'

export const formatExactBytes = (bytes: number): string => `${bytes.toLocaleString()} B`

export const formatShareSize = (bytes: number): string => formatBytes(bytes, ['B', 'KiB', 'MiB'])

export function formatShareTime(time: string): string {
  // A page without a `lang` gives an empty string, which isn't a valid locale; `undefined` selects
  // the runtime's default.
  return new Date(parseUtcTime(time)).toLocaleString(document.documentElement.lang || undefined, {
    year: 'numeric',
    month: 'short',
    day: 'numeric',
    hour: '2-digit',
    minute: '2-digit',
  })
}
