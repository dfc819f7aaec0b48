export * from './attachments.ts'
export * from './image-requests.ts'
export * from './preview-file.ts'
export * from './relative-to-root.ts'
