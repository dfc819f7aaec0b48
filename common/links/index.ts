export * from './local-file-links.ts'
export * from './local-hosts.ts'
export * from './web-links.ts'
