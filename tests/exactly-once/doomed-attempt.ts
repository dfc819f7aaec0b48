// node doomed-attempt.js <attempt as JSON> <n>: dies without warning at step n, or ends well if there is none.

import { attempt } from './attempt.ts'

const [given = '', fatalStep] = process.argv.slice(2)
let steps = 0

await attempt(JSON.parse(given), () => {
  steps++
  if (steps === Number(fatalStep)) process.kill(process.pid, 'SIGKILL')
})
process.send?.('done', () => process.exit())
