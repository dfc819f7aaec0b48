import { pause } from '../../base/index.ts'
import { CloudComputerClient, cloudErrorText } from '../client/index.ts'

const maxReads = 40
const readMs = 800

/** The editor's own wait for a save. The engine follows the same receipt, and goes on when this gives up. */
export async function awaitSave(revision: number, operationId: string, signal: AbortSignal): Promise<void> {
  const client = new CloudComputerClient(revision, signal)
  try {
    for (let read = 0; read < maxReads; read++) {
      const { status } = await client.receipt(operationId).catch(failure => {
        throw new Error(cloudErrorText(failure))
      })
      if (status === 'applied') return
      if (status === 'rejected') throw new Error('文件已变化或保存被拒绝，编辑内容已保留。')
      if (status === 'uncertain') throw new Error('保存结果待确认，请核对文件后再继续。')
      await pause(readMs, signal)
    }
  } catch (failure) {
    throw signal.aborted ? new Error('文件页面已关闭') : failure
  }
  throw new Error('保存回执尚未返回，编辑内容已保留。')
}
