export const KiB = 1024
export const MiB = 1024 * KiB
export const GiB = 1024 * MiB

/**
 * In the largest of the units that gives at least 1, and in the last of them whatever lies beyond. Each stands for 1024
 * of the one before, also where it is spelled `KB`.
 */
export function formatBytes(bytes: number, units: readonly string[], decimals = 1): string {
  const power = units.findLastIndex((_, step) => bytes >= 1024 ** step)
  return power > 0 ? `${(bytes / 1024 ** power).toFixed(decimals)} ${units[power]}` : `${bytes} ${units[0]}`
}
