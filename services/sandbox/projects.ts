/*
 * Stores each account's projects and the assets bound to them. `require` is the gate for
 * everything done in a project: it throws unless the account owns it. `bind` and `bindingsOf`
 * check no ownership, so their callers must have done so.
 */
import { HttpRefusal } from '../http/http-refusal.ts'
import type { RecordDependencies } from '../store/record-dependencies.ts'
import { newId } from '../store/tokens.ts'

/**
 * The paired key lets an asset belong to several projects, but only once to each.
 */
export const projectTables = `
  CREATE TABLE sandbox_projects (
    project_id TEXT PRIMARY KEY, account_id INTEGER NOT NULL REFERENCES accounts, project_name TEXT NOT NULL);
  CREATE TABLE asset_bindings (
    asset_id INTEGER NOT NULL REFERENCES assets, project_id TEXT NOT NULL REFERENCES sandbox_projects,
    PRIMARY KEY (asset_id, project_id))`

/** The web platform's projects, in which jobs run. */
export class SandboxProjects {
  constructor(private readonly dependencies: RecordDependencies) {}

  /** Projects are made on the web platform, so there is no route for this. */
  add(accountId: number, name: string): string {
    const id = newId('project')
    this.dependencies.database.run('INSERT INTO sandbox_projects VALUES (?, ?, ?)', id, accountId, name)
    return id
  }

  list(accountId: number): { project_id: string; project_name: string }[] {
    const sql = 'SELECT project_id, project_name FROM sandbox_projects WHERE account_id = ? ORDER BY rowid'
    return this.dependencies.database.all(sql, accountId)
  }

  /**
   * Looks through the account's own list, so a foreign project and a missing one end in the same
   * 404.
   */
  require(accountId: number, projectId: string): void {
    if (this.list(accountId).some(project => project.project_id === projectId)) return
    throw new HttpRefusal(404, 'PROJECT_NOT_FOUND', '项目不存在或无权限。')
  }

  /**
   * Binding the same pair again does nothing, so callers needn't look first.
   */
  bind(assetId: number, projectId: string): void {
    this.dependencies.database.run('INSERT OR IGNORE INTO asset_bindings VALUES (?, ?)', assetId, projectId)
  }

  bindingsOf(assetId: number): string[] {
    return this.dependencies.database
      .all<{ project_id: string }>('SELECT project_id FROM asset_bindings WHERE asset_id = ?', assetId)
      .map(binding => binding.project_id)
  }
}
