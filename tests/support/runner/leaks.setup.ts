import { aroundAll, expect } from 'vitest'
import { watchThisProcess } from './leaks.ts'

const watch = watchThisProcess(() => expect.getState().currentTestName)

// The file is judged as a whole: what its tests share, a browser or a server, rightly outlives each of them.
aroundAll(async runFile => {
  await runFile()
  const leaks = await watch.collect(3_000)
  if (leaks.length > 0) throw new Error(`Left running:\n\n${leaks.join('\n\n')}`)
})
