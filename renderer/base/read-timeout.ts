import { DesktopError } from '../../common/errors/index.ts'

/** Only stops waiting: the read goes on, and its late result is ignored. */
export function withReadTimeout<Value>(read: Promise<Value>, delayMs = 30_000): Promise<Value> {
  return new Promise((resolve, reject) => {
    const timer = setTimeout(() => reject(new DesktopError('READ_TIMEOUT', '读取超时，请重试或取消。')), delayMs)
    read.then(resolve, reject).finally(() => clearTimeout(timer))
  })
}
