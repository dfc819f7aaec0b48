export * from './attachments.ts'
export * from './image-requests.ts'
export * from './preview-file.ts'
