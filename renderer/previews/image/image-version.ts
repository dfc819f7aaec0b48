import { isIntegerBetween } from '../../../lib/pure/records.ts'

interface VersionedImage {
  name: string
  /** Tells apart the images of one name in a conversation, from 1. */
  imageVersion?: number
}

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
  const dot = name.lastIndexOf('.')
  return dot > 0 ? `${name.slice(0, dot)}_${suffix}${name.slice(dot)}` : `${name}_${suffix}`
}
