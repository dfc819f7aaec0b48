/*
 * Supplies the shared component keeper with what is particular to Blender's installer: its lock
 * name, idle limit, descriptor address and check, and the Chinese texts for each stage and
 * failure. The keeper and its downloader do the work and read these values from here.
 */
import type { ComponentKind } from '../download/component-keeper.ts'
import { targetName } from '../target.ts'
import {
  type BlenderDescriptor,
  blenderDownloadBaseUrl,
  checkBlenderDescriptor,
  invalidBlenderDescriptor,
} from './blender-descriptor.ts'

export const blenderKind: ComponentKind<BlenderDescriptor> = {
  lockName: 'download.lock',
  downloadTimeoutMs: 1_800_000,
  missing: { phase: 'missing', message: 'Blender 安装包尚未下载，可按需下载到本机。' },
  invalidDescriptor: invalidBlenderDescriptor,
  // The target's name follows the base directly, so the base has to end in a slash.
  descriptorUrl: trust => `${blenderDownloadBaseUrl(trust.downloadHost)}${targetName(trust)}/descriptor.json`,
  checkDescriptor: checkBlenderDescriptor,
  factsOf: ({ version, format, bytes }) => ({ version, format, bytes }),
  wording: {
    prefix: 'BLENDER',
    name: 'Blender',
    generalCode: 'BLENDER_DOWNLOAD',
    unavailable: '此平台的 Blender 安装包暂未提供，可前往 blender.org 手动下载。',
    busy: 'Blender 安装包正在下载或维护，请稍后重试。',
    underMaintenance: 'Blender 安装包正在维护，请稍后重试。',
    checking: '正在检查本机缓存。',
    downloading: '正在下载 Blender 安装包。',
    // `attempt` is the one about to start: after the first failure it reads 2/3. The 3 is written
    // out, so it has to change together with the downloader's limit.
    retrying: attempt => `Blender 安装包下载中断，正在重试（${attempt}/3）。`,
    refused: 'Blender 安装包下载暂不可用，请稍后重试。',
    tooLong: 'Blender 安装包下载大小不匹配。',
    wrongDigest: 'Blender 安装包下载校验失败，请重试。',
    triedThrice: 'Blender 安装包下载中断，已尝试 3 次，请检查网络后点击重试。',
    interrupted: 'Blender 安装包下载超时或连接中断，请检查网络后重试。',
    notWritable: '无法写入 Blender 组件目录，请检查目录权限后重试。',
    stopped: '下载已停止。',
    failed: 'Blender 安装包下载失败，请重试。',
  },
}
