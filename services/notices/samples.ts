/*
 * Publishes one welcome announcement to the inbox, without an expiry; calling it twice would
 * publish it twice.
 */
import type { Announcements } from './announcements.ts'

interface SampleDependencies {
  announcements: Announcements
}

export function addNoticeSamples({ announcements }: SampleDependencies): void {
  announcements.publish({
    presentation: 'inbox_only',
    title: '欢迎试用 Virelo',
    summary: '你正在使用运行在这台电脑上的本地服务。',
    content_markdown: '账号、公告和模型都由这台电脑上的本地服务提供。短信验证码显示在服务的控制台和开发者页面上。',
  })
}
