/*
 * Passes messages from the parent thread through one queue to one shared reader, and posts back
 * what answerRequest makes of them.
 */
import { parentPort, workerData } from 'node:worker_threads'
import { SerialQueue } from '../lib/pure/waiting/serial-queue.ts'
import { answerRequest } from './sequences/answer-request.ts'
import { SequenceFileReader } from './sequences/sequence-file-reader.ts'

const reader = new SequenceFileReader(workerData)
const queue = new SerialQueue()

parentPort?.on('message', request =>
  queue.run(async () => parentPort?.postMessage(await answerRequest(reader, request))),
)
