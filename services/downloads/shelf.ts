/*
 * Keeps packed components on disk and hands out their facts. `get` looks in memory, then for a
 * finished folder, and only then runs the recipe in a temporary folder that is renamed into place.
 * The abort signal shared with each workshop lets `close` stop the programs that are running.
 */
import { existsSync } from 'node:fs'
import { mkdir, mkdtemp, readdir, readFile, rename, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { HttpRefusal } from '../http/http-refusal.ts'
import { packBlender } from './packing/blender.ts'
import { packOffice } from './packing/office.ts'
import { packPrograms } from './packing/programs.ts'
import { packScience } from './packing/science.ts'
import { Workshop } from './packing/workshop.ts'

const recipes = { science: packScience, office: packOffice, blender: packBlender, programs: packPrograms }
const wholly = { recursive: true, force: true }

export type ComponentName = keyof typeof recipes

/** A component's folder, with what its recipe found out while filling it. */
export type Packed<Name extends ComponentName> = Awaited<ReturnType<(typeof recipes)[Name]>> & { folder: string }

/**
 * The components, each packed from Debian's packages when it is first asked for. Its folder appears whole or not at
 * all, so any number of services may share one shelf.
 */
export class Shelf {
  /**
   * Holds promises, not results, so requests that arrive during a packing wait for that one and
   * don't start another.
   */
  private readonly known = new Map<ComponentName, Promise<unknown>>()
  private readonly closing = new AbortController()

  constructor(private readonly folder: string) {}

  get<Name extends ComponentName>(name: Name): Promise<Packed<Name>> {
    const packed = this.known.get(name) ?? this.load(name)
    this.known.set(name, packed)
    return packed as Promise<Packed<Name>>
  }

  /** For a test's own small component. */
  put<Name extends ComponentName>(name: Name, packed: Packed<Name>): void {
    this.known.set(name, Promise.resolve(packed))
  }

  async close(): Promise<void> {
    this.closing.abort()
    // Waits until the stopped packings have removed their work folders.
    await Promise.allSettled(this.known.values())
  }

  private async load(name: ComponentName): Promise<unknown> {
    const folder = join(this.folder, name)
    try {
      // A folder that exists is taken as it is, so a changed recipe has no effect until the folder
      // is removed.
      if (!existsSync(folder)) await this.pack(name, folder)
      return { ...JSON.parse(await readFile(join(folder, 'facts.json'), 'utf8')), folder }
    } catch (error) {
      // Forgets the failure, so the next `get` tries again; those already waiting share this
      // refusal.
      this.known.delete(name)
      throw new HttpRefusal(503, 'PACKING_FAILED', `The component "${name}" could not be packed. ${error}`)
    }
  }

  private async pack(name: ComponentName, destination: string): Promise<void> {
    await mkdir(this.folder, { recursive: true })
    await this.removeAbandonedWork()
    // Lies beside the destination, so the final rename stays within one file system and happens in
    // a single step.
    const work = await mkdtemp(join(this.folder, `packing-${process.pid}-`))
    try {
      const result = join(work, 'result')
      await mkdir(result)
      const facts = await recipes[name](new Workshop(work, this.closing.signal), result)
      // Written before the rename, so that a folder in its final place already has its facts.
      await writeFile(join(result, 'facts.json'), JSON.stringify(facts))
      await rename(result, destination).catch(error => {
        // Other services were quicker.
        if (!existsSync(destination)) throw error
      })
    } finally {
      await rm(work, { ...wholly, maxRetries: 5 })
    }
  }

  private async removeAbandonedWork(): Promise<void> {
    for (const name of await readdir(this.folder)) {
      // From `packing-4312-x7Kq2a` this takes `4312`. The folder goes if no such process runs; a
      // living service's work stays.
      const pid = /^packing-(\d+)-/.exec(name)?.[1]
      if (pid && !existsSync(`/proc/${pid}`)) await rm(join(this.folder, name), wholly)
    }
  }
}
