/*
 * Both functions matter only in the development profile. One turns messages of the parent process
 * into a page reload or a new runtime status, the other makes a failed handshake an error for its
 * caller.
 */
import { developmentProfile } from '../../common/build.ts'
import { isRecord } from '../../lib/pure/records.ts'
import type { DesktopCore } from './desktop-core.ts'

/** `npm run dev` is the parent process, and says what was saved. */
export function followDevelopmentServer({ mainWindow, state }: Pick<DesktopCore, 'mainWindow' | 'state'>): void {
  if (!developmentProfile) return
  process.on('message', message => {
    // A message that is no record gives false, which matches neither type below.
    const type = isRecord(message) && message.type
    if (type === 'renderer-changed') mainWindow.current?.reload()
    if (type === 'native-changed') {
      // The status is replaced, not changed in place, because the state starts out with the shared
      // initialRuntimeStatus object.
      state.runtimeStatus = {
        available: false,
        verified: false,
        message: '原生源码已变化，请按需准备资源后重新启动开发模式。',
      }
    }
  })
}

export function requireHandshakeInDevelopment({ pageIsUp }: { pageIsUp: boolean }): void {
  if (developmentProfile && !pageIsUp) throw new Error('Development renderer handshake failed')
}
