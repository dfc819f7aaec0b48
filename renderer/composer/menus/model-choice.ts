/*
 * Loads the account's model catalogue into a store and turns a chosen id into what a menu shows
 * for it. Loads share one `LatestRun`, so an older reply can't replace a newer one.
 * `describeModelChoice` only reads that state, and one id can change its label once the catalogue
 * arrives.
 */
import { type AccountModelCatalog, modelDisplayLabel as modelDisplayName } from '../../../common/account/index.ts'
import type { DesktopApi } from '../../../common/bridge/index.ts'
import { askDesktop, LatestRun, Store } from '../../base/index.ts'

/** Stands for "follow the system's default" in the menu. No model has this id. */
export const systemDefaultModel = '__system_default__'
export const systemDefaultLabel = '跟随系统默认'

interface ModelCatalogState {
  /** The last one that arrived, also after a failure. */
  catalog?: AccountModelCatalog
  loading: boolean
  failed: boolean
}

export class ModelCatalogStore extends Store<ModelCatalogState> {
  private readonly loads = new LatestRun(this.signal)

  constructor(private readonly desktop: DesktopApi) {
    super({ loading: true, failed: false })
  }

  protected override onStart(): void {
    void this.load()
  }

  load(): Promise<void> {
    // `failed` and the catalogue stay as they were, so a retry keeps the old list and its error on
    // show until the reply.
    this.set({ loading: true })
    return this.loads.run(
      () => askDesktop(this.desktop.modelCatalog),
      answer =>
        this.set({ loading: false, failed: !answer.ok, catalog: answer.ok ? answer.value : this.state.catalog }),
    )
  }
}

export function describeModelChoice(
  value: string | undefined,
  defaultOption: boolean,
  { catalog, failed }: ModelCatalogState,
) {
  // An explicit value wins, then the system's default where it is offered, then the catalogue's
  // own. A null default becomes undefined and so asks for a choice.
  const id = value ?? (defaultOption ? systemDefaultModel : (catalog?.defaultModel ?? undefined))
  if (id === undefined) return { id, label: '选择模型', unavailable: false }
  if (id === systemDefaultModel) return { id, label: systemDefaultLabel, unavailable: false }
  // Only an explicit value can be unavailable, and only when the latest load didn't fail, because
  // an outdated list proves nothing about a missing id.
  const listed = catalog?.models.find(model => model.id === id)
  return {
    id,
    label: listed?.label ?? modelDisplayName(id),
    unavailable: value !== undefined && catalog !== undefined && !listed && !failed,
  }
}
