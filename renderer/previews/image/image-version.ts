/*
 * Builds the shown label and the file name of a versioned image from one shared suffix.
 */
import { isIntegerBetween } from '../../../lib/pure/records.ts'
import { stemLength } from '../../../lib/pure/text/stem-length.ts'

interface VersionedImage {
  name: string
  /** Tells apart the images of one name in a conversation, from 1. */
  imageVersion?: number
}

/**
 * Empty for a version that is missing, fractional or below 1; both callers then return the plain
 * name.
 */
function imageVersionSuffix({ imageVersion }: VersionedImage): string {
  return isIntegerBetween(imageVersion, 1) ? `v${imageVersion}` : ''
}

export function imageVersionLabel(image: VersionedImage): string {
  const suffix = imageVersionSuffix(image)
  return suffix ? `${image.name} · ${suffix}` : image.name
}

export function imageVersionFileName(image: VersionedImage): string {
  const { name } = image
  const suffix = imageVersionSuffix(image)
  if (!suffix) return name
  // For `plot.png` in version 3 the stem ends at 4, giving `plot` + `_v3` + `.png`.
  const end = stemLength(name)
  return `${name.slice(0, end)}_${suffix}${name.slice(end)}`
}
