/*
 * Compares browser automation through the application with the same automation on a plain
 * Chromium. Two servers from the same bundle get configurations that differ only in the endpoint
 * of the browser, and both read the same local page in turn. The result is the ratio of their
 * median times, so the server's own work weighs on both sides. The application has to be running
 * with its browser open, as its configuration file is taken from the account's folder.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { readdir, readFile, writeFile } from 'node:fs/promises'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import type { Client } from '@modelcontextprotocol/sdk/client/index.js'
import type { Installation } from '../../support/installation.ts'
import { installedChromium } from '../../support/window/driven-chromium.ts'
import { durationMs, type Figure, median } from '../measuring/figure.ts'
import { inATask } from '../measuring/in-a-task.ts'
import { inWindow } from '../measuring/runs.ts'
import { startServer } from './automation-server.ts'

const rounds = 21
/**
 * Numbered from 0, so the last is Article 499, which readPage looks for.
 */
const links = Array.from({ length: 500 }, (_, index) => `<li><a href="/${index}">Article ${index}</a>`).join('')

export async function* throughTheProxy(): AsyncIterable<Figure> {
  const site = createServer((_request, response) => response.setHeader('content-type', 'text/html').end(links))
  await once(site.listen(0, '127.0.0.1'), 'listening')
  try {
    yield* inATask(installation => measure(installation, `http://127.0.0.1:${(site.address() as AddressInfo).port}/`))
  } finally {
    // Both browsers may still hold connections, which closing alone would wait for.
    site.close().closeAllConnections()
  }
}

async function* measure(installation: Installation, url: string): AsyncIterable<Figure> {
  const { folder, userData } = installation
  await inWindow(installation, page => page.getByRole('button', { name: '网页', exact: true }).click())
  // The session's own server connects only at its first call, so its endpoint is free.
  const paths = await readdir(join(userData, 'divur-accounts'), { recursive: true })
  // The paths are relative to the accounts folder. If no file is found, the path is that folder
  // itself, and reading it fails at once.
  const configPath = join(userData, 'divur-accounts', paths.find(path => path.endsWith('mcp.json')) ?? '')
  const config = JSON.parse(await readFile(configPath, 'utf8'))
  const bareConfigPath = join(folder, 'bare.json')
  const cdpEndpoint = await startBareChromium(installation)
  // The new endpoint comes last in the spread and so replaces the application's; every other
  // setting is kept.
  await writeFile(bareConfigPath, JSON.stringify({ ...config, browser: { ...config.browser, cdpEndpoint } }))

  const [ours, bare] = await Promise.all([
    startServer(folder, '--config', configPath),
    startServer(folder, '--config', bareConfigPath),
  ])
  try {
    const samples: [number[], number[]] = [[], []]
    // Alternating spreads any drift of the machine over both sides.
    for (let round = 0; round < rounds; round++) {
      // The round is appended to the address, as in /7 for the eighth. Each navigation thus goes
      // to a new page, and both servers get the same one.
      samples[0].push(await durationMs(() => readPage(ours, url + round)))
      samples[1].push(await durationMs(() => readPage(bare, url + round)))
    }
    const bareMs = median(samples[1])
    const name = `navigation and snapshot of 500 links, against a bare Chromium (${Math.round(bareMs)} ms)`
    yield { name, value: median(samples[0]) / bareMs, unit: 'times', goal: { atMost: 1.2 } }
  } finally {
    await Promise.all([ours.close(), bare.close()])
  }
}

async function readPage(server: Client, url: string): Promise<void> {
  await server.callTool({ name: 'browser_navigate', arguments: { url } })
  const snapshot = JSON.stringify(await server.callTool({ name: 'browser_snapshot', arguments: {} }))
  // A tool's failure can come back as an ordinary result, and this check catches that as well as a
  // snapshot cut short. Otherwise a quick error would count as a fast reading.
  if (!snapshot.includes('Article 499')) throw new Error(`The snapshot isn't whole: ${snapshot.slice(0, 500)}`)
}

/** Returns its endpoint. Its profile lies in the installation's data, so it ends with the installation. */
async function startBareChromium({ userData, desktop }: Installation): Promise<string> {
  const profile = join(userData, 'bare-chromium')
  const flags = [`--user-data-dir=${profile}`, '--remote-debugging-port=0', '--no-first-run', '--window-size=1000,700']
  // Chromium refuses to run as root with its sandbox on. Windows has no getuid, hence the optional
  // call.
  if (process.getuid?.() === 0) flags.push('--no-sandbox')
  spawn(installedChromium(), [...flags, 'about:blank'], { env: desktop.env, stdio: 'ignore' })
  // Gives up after 300 tries with 100 ms between them, so after some 30 seconds.
  for (let tries = 0; tries < 300; tries++) {
    const [port, path] = (await readFile(join(profile, 'DevToolsActivePort'), 'utf8').catch(() => '')).split('\n')
    if (path) return `ws://127.0.0.1:${port}${path}`
    await sleep(100)
  }
  throw new Error('The bare Chromium has not started')
}
