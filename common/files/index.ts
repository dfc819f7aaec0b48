export * from './attachments.ts'
export * from './preview-file.ts'
