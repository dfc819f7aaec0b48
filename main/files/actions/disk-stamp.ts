/*
 * Tells from stats alone whether a file is still the same on disk.
 */
import type { Stats } from 'node:fs'

export const diskStampOf = ({ size, mtimeMs, ino }: Stats) => `${size}:${mtimeMs}:${ino}`

export const isUnchanged = (before: Stats, now: Stats) =>
  now.isFile() && now.dev === before.dev && diskStampOf(now) === diskStampOf(before)
