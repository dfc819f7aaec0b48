/** The protocol counts in whole seconds, the databases in milliseconds. */
export const toSeconds = (timeMs: number): number => Math.floor(timeMs / 1000)
