/*
 * Checks how the user behind a loopback connection is found, first in made-up rows of the kernel's
 * socket table, then by connecting to running services as two different users.
 */
import { execFile } from 'node:child_process'
import { promisify } from 'node:util'
import { expect, test } from 'vitest'
import { startServices } from '../../tests/support/services.ts'
import { findOwnerInTable } from './peer-owner.ts'

const ends = '0100007F:9C40 0100007F:BACC'
/**
 * Split at white space, the uid is field 7 and the inode field 9, counted from 0, where
 * `findOwnerInTable` looks for them.
 */
const aRow = (addresses: string, uid: number, inode: number) =>
  `   1: ${addresses} 01 00000000:00000000 00:00000000 00000000  ${uid}        0 ${inode} 1 0000000000000000 20 4 30 10 -1`

test.each([
  ['an open peer', aRow(ends, 1000, 4711), 1000],
  ['a peer that has closed, which shows as root', aRow(ends, 0, 0), undefined],
  ['only our own end of the connection', aRow('0100007F:BACC 0100007F:9C40', 0, 4712), undefined],
  ['the same port at another loopback address', aRow('0200007F:9C40 0100007F:BACC', 0, 4713), undefined],
])('the owner of %s', (_, table, owner) => {
  expect(findOwnerInTable(table, ends)).toBe(owner)
})

// Only root may start a program under another uid.
test.runIf(process.platform === 'linux' && process.getuid?.() === 0).each([
  { uid: 0, answer: 'HTTP/1.1 200 OK' },
  { uid: 65534, answer: '' },
])('the page with the reset codes answers user $uid with "$answer"', async ({ uid, answer }) => {
  const { port } = new URL((await startServices()).origin)
  const request = `GET /developers HTTP/1.0\\r\\nHost: 127.0.0.1:${port}\\r\\n\\r\\n`
  // Ignoring PIPE keeps bash alive when it writes to a connection already closed, and `exit 0`
  // lets a refused user show as empty output, not as a failed command.
  const script = `trap '' PIPE; exec 3<>/dev/tcp/127.0.0.1/${port} || exit 1; printf '${request}' >&3; head -n 1 <&3; exit 0`

  const { stdout } = await promisify(execFile)('bash', ['-c', script], { uid, cwd: '/' })

  expect(stdout.trim()).toBe(answer)
})
