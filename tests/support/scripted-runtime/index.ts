export { anExchange, aRuntimeItem, aRuntimeTurn } from './records.ts'
export { ScriptedRuntime } from './scripted-runtime.ts'
