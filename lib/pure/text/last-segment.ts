/** Of a path in either system's spelling, with or without a separator at its end. Empty for a root. */
export const lastSegment = (path: string): string => path.split(/[\\/]/).findLast(Boolean) ?? ''
