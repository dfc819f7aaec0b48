/*
 * Posts readSortedFolder's result to the parent thread as one slash-joined string.
 */
import { parentPort, workerData } from 'node:worker_threads'
import { readSortedFolder } from '../lib/files/sorted-folder.ts'

parentPort?.postMessage((await readSortedFolder(workerData)).join('/'))
