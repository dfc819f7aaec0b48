// The scripts of the first page would hold up the window's first frame, so they run only once that is painted.

/** A hidden window paints nothing. */
const longestWaitMs = document.hidden ? 0 : 300

await new Promise(resolve => {
  requestAnimationFrame(() => setTimeout(resolve))
  setTimeout(resolve, longestWaitMs)
})

export {}
