/*
 * Describes the Office preview component to the shared component code as one constant: lock name,
 * download timeout, descriptor handling and the Chinese wording for each state.
 */
import type { ComponentKind } from '../download/component-keeper.ts'
import { targetName } from '../target.ts'
import {
  checkOfficeDescriptor,
  invalidOfficeDescriptor,
  type OfficeComponentDescriptor,
  officeComponentBaseUrl,
} from './office-descriptor.ts'

export const officeKind: ComponentKind<OfficeComponentDescriptor> = {
  lockName: 'install.lock',
  downloadTimeoutMs: 900_000,
  missing: { phase: 'missing', message: 'Office 预览组件未安装，可按需选择安装。', active: 0 },
  invalidDescriptor: invalidOfficeDescriptor,
  // Nothing is put between the base address and the target name, so the base must end with its own
  // slash.
  descriptorUrl: trust => `${officeComponentBaseUrl(trust.downloadHost)}${targetName(trust)}/descriptor.json`,
  checkDescriptor: checkOfficeDescriptor,
  // Copies just these three fields, which keeps the descriptor's address and digests out of the
  // facts.
  factsOf: ({ version, bytes, installedBytes }) => ({ version, bytes, installedBytes }),
  wording: {
    prefix: 'OFFICE',
    name: 'Office',
    generalCode: 'OFFICE_INSTALL',
    unavailable: '此平台的 Office 预览组件尚未发布。',
    busy: 'Office 组件正在安装或使用中，请稍后重试。',
    underMaintenance: 'Office 组件正在维护，请稍后重试。',
    checking: '正在检查 Office 预览组件。',
    downloading: '正在下载 Office 预览组件。',
    // The limit of 3 is written into this text and again into triedThrice, so both must change
    // together.
    retrying: attempt => `Office 组件下载中断，正在重试（${attempt}/3）。`,
    refused: 'Office 组件下载暂不可用，请稍后重试。',
    tooLong: 'Office 组件下载大小不匹配。',
    wrongDigest: 'Office 组件下载校验失败，请重试。',
    triedThrice: 'Office 组件下载中断，已尝试 3 次，请检查网络后点击重试。',
    interrupted: 'Office 组件下载超时或连接中断，请检查网络后重试。',
    notWritable: '无法写入 Office 组件目录，请检查目录权限后重试。',
    stopped: '组件准备已停止。',
    failed: 'Office 组件准备失败，请重试。',
  },
}
