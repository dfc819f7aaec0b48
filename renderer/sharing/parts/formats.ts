import { KiB, MiB } from '../../../lib/pure/sizes.ts'

export const formatExactBytes = (bytes: number): string => `${bytes.toLocaleString()} B`

export function formatShareSize(bytes: number): string {
  if (bytes < KiB) return `${bytes} B`
  return bytes < MiB ? `${(bytes / KiB).toFixed(1)} KiB` : `${(bytes / MiB).toFixed(1)} MiB`
}

/** The service writes some times without a zone, and means UTC. */
export function formatShareTime(time: string): string {
  const zoned = /(Z|[+-]\d\d:?\d\d)$/i.test(time) ? time : `${time}Z`
  return new Date(zoned).toLocaleString(document.documentElement.lang || undefined, {
    year: 'numeric',
    month: 'short',
    day: 'numeric',
    hour: '2-digit',
    minute: '2-digit',
  })
}
