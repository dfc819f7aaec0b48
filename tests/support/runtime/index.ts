export * from './runtime-client.ts'
export * from './test-model.ts'
export * from './test-thread.ts'
export * from './workplace.ts'
