export * from './resource-transfer.ts'
