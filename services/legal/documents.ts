/**
 * Holds two legal texts as Markdown and exports them with their titles and versions. The versions
 * are also exported on their own, taken from the same records so that the two cannot differ.
 */
const userService = `## 一、这是什么

你正在使用 Virelo 的**本地服务**。它运行在这台电脑上，用于开发、测试和试用，不是面向公众的正式服务。本文是试用文本，不构成合同。

## 二、账号

1. 账号以手机号标识。本地服务不发送短信，验证码显示在服务的控制台和开发者页面上。
2. 账号只在这台电脑上有效；删除本地服务的数据文件夹，即删除全部账号。
3. 连续五次输错密码，账号将被锁定十五分钟。

## 三、智能体

1. 智能体会按你授予的权限读取、修改项目文件夹中的文件，并运行命令。请先备份重要数据。
2. 智能体的回答可能有误。用于研究结论之前，请自行核对。
`

const privacy = `## 一、保存哪些信息

- 手机号、昵称和头像；
- 密码、验证码和登录凭证的散列值，不保存原文；
- 应用上报的诊断与使用记录；
- 模型最近的输出，用于断线后续读。

## 二、保存在哪里

以上信息都保存在这台电脑上，位于本地服务的数据文件夹中。本地服务只接受来自本机的连接。

## 三、何时离开这台电脑

只有为本地服务配置了外部模型服务时，任务内容和智能体读到的文件内容才会发送给该模型服务。

## 四、如何删除

停止本地服务，删除它的数据文件夹即可。
`

export const legalDocuments = {
  'user-service': { title: '用户服务协议', version: '2026-01', content_markdown: userService },
  privacy: { title: '隐私政策', version: '2026-01', content_markdown: privacy },
}

/**
 * The key is `user_service` here but 'user-service' in `legalDocuments`, so one key does not serve
 * both.
 */
export const effectiveVersions = {
  user_service: legalDocuments['user-service'].version,
  privacy: legalDocuments.privacy.version,
}
