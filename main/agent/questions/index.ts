export { HitlBroker } from './hitl-broker.ts'
export { settleHitlRecords } from './settle-records.ts'
export { validateHitlQuestions } from './validate-questions.ts'
