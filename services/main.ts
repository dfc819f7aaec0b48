/*
 * Starts the local services as a program: it reads the settings, picks a model, starts the server
 * and reports where it listens. The origin goes out twice, printed for people and sent as a
 * message to a parent process if there is one. While the server runs, the console watcher prints
 * its events. An interrupt, a termination signal or the loss of the parent closes the server
 * before the process exits.
 */
import { colleague } from './account/sample-colleague.ts'
import { stranger } from './collaboration/samples/samples.ts'
import type { Model } from './model/model.ts'
import { ScriptedModel } from './model/scripted-model.ts'
import { UpstreamModel } from './model/upstream/upstream-model.ts'
import { type RunningServer, startServer } from './server.ts'
import { readSettings } from './settings.ts'
import { Clock } from './store/clock.ts'
import { allSamples, usualTrialPassword } from './trial-account.ts'
import type { Watcher } from './watcher.ts'

const readingPaceMs = 30

const consoleWatcher: Watcher = {
  textMessage: ({ phone, purpose, code }) => console.log(`Text message to ${phone}: the ${purpose} code is ${code}`),
  // An effect of another name passes without a line.
  effect: ({ name, detail }) => {
    if (name === 'payment.requested') console.log(`An order can be paid at ${detail}`)
  },
  modelFailed: ({ code, message }) => console.error(`A model request failed with ${code}. ${message}`),
  dataPutAside: folder =>
    console.log(`The services' tables have changed, so they start afresh. The old data is in ${folder}`),
  computerFailed: (name, complaints) => console.error(`The cloud computer ${name} has ended by itself. ${complaints}`),
  failed: error => console.error('The local services failed on a request:', error),
}

/**
 * The usual password is tried against the account itself, because the settings wouldn't show a
 * change made in the application.
 */
function announce({ origin, office, trial }: RunningServer, model: Model): void {
  // A password that somebody has chosen, by the setting or in the application, is not for the console.
  const isUsual = office.accounts.hasPassword(trial.id, usualTrialPassword)
  console.log(`Local services     ${origin}`)
  console.log(`Developers' page   ${origin}/developers`)
  console.log(`Tasks go to        ${model.description}`)
  if (model.suggestion) console.log(`A task to try      ${model.suggestion}`)
  console.log(`Trial account      ${trial.phone}, password ${isUsual ? usualTrialPassword : 'as you have set it'}`)
  console.log(
    `Its colleague      ${colleague.phone}, with the trial password; \`npm run colleague\` opens their window`,
  )
  console.log(`Not yet a friend   ${stranger.phone}`)
}

async function main(): Promise<void> {
  const settings = readSettings(process.argv.slice(2), process.env)
  const clock = new Clock()
  const model = settings.upstream
    ? new UpstreamModel(settings.upstream)
    : new ScriptedModel({ clock, paceMs: readingPaceMs })
  const server = await startServer({ ...settings, samples: allSamples, clock, model, watcher: consoleWatcher })
  const stop = () => void server.close().then(() => process.exit())
  // Each handler works once, so a second interrupt during a slow close meets Node's default and
  // ends the process at once.
  process.once('SIGINT', stop).once('SIGTERM', stop).once('disconnect', stop)
  // The parent may have gone while the server was starting.
  if (process.send && !process.connected) return stop()
  announce(server, model)
  // `process.send` exists only when a parent opened a channel, so a start from a shell skips this.
  // It comes after the server has started, so the parent can use the origin straight away.
  process.send?.({ origin: server.origin })
}

// Bad settings and a failed server start both end here with exit code 1. A taken port gets its own
// wording, with the number read from the error.
main().catch(error => {
  const portTaken = error.code === 'EADDRINUSE'
  console.error(`The local services can't start: ${portTaken ? `port ${error.port} is in use` : error.message}`)
  process.exit(1)
})
