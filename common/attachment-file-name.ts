import { cutFileName } from '../lib/pure/text/cut-file-name.ts'
import { isDeviceName } from '../lib/pure/text/device-name.ts'

/** Leaves room below the 255 bytes of most file systems for what a save adds, such as a number or `.partial`. */
const maxNameBytes = 220

/** A name from a `Content-Disposition` header that is safe as one segment of a path, on every system. */
export function attachmentFileName(disposition: string | null | undefined, fallback: string): string {
  const name = withoutTrailingDots(
    (nameIn(disposition ?? '') ?? fallback).replace(/[\\/\x00-\x1f"<>:|?*]/g, '_').trim(),
  )
  // The cut may lay a dot or a space bare, which Windows would drop, and with it a device's name.
  const short = withoutTrailingDots(cutToLimit(name)) || 'attachment'
  return isDeviceName(short) ? withoutTrailingDots(cutToLimit(`_${short}`)) : short
}

function nameIn(disposition: string): string | undefined {
  const encoded = /filename\*=UTF-8''([^;]+)/i.exec(disposition)?.[1]
  if (encoded === undefined) return /filename=(?:"([^"]+)"|([^;"]+))/i.exec(disposition)?.slice(1).find(Boolean)
  try {
    return decodeURIComponent(encoded)
  } catch {
    return undefined
  }
}

function withoutTrailingDots(name: string): string {
  return name.replace(/[.\s]+$/, '')
}

function cutToLimit(name: string): string {
  return cutFileName(name, maxNameBytes)
}
