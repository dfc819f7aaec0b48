/*
 * Wires the sandbox together: the projects first, then the jobs that check against them, then the
 * runner that works on those jobs. Nothing runs until the runner's `start` is called.
 */
import type { Shelf } from '../downloads/shelf.ts'
import type { Assets } from '../library/assets.ts'
import type { RecordDependencies } from '../store/record-dependencies.ts'
import { JobRunner } from './job-runner.ts'
import { jobTables, SandboxJobs } from './jobs.ts'
import { projectTables, SandboxProjects } from './projects.ts'

/**
 * Neither part ends in a semicolon, so the join supplies it. The projects come first because the
 * jobs refer to them.
 */
export const sandboxTables = [projectTables, jobTables].join(';')

export type Sandbox = ReturnType<typeof openSandbox>

export function openSandbox(dependencies: RecordDependencies & { assets: Assets; shelf: Shelf; dataFolder: string }) {
  const projects = new SandboxProjects(dependencies)
  const jobs = new SandboxJobs({ ...dependencies, projects })
  return { projects, jobs, runner: new JobRunner({ ...dependencies, jobs }) }
}
