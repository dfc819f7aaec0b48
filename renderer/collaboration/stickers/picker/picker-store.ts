/*
 * Keeps the picker's state and fills it step by step after the start: first from the stored
 * preferences, then from the service's bootstrap, then from a refreshed sticker catalogue. What
 * the user does meanwhile takes effect at once, and a chosen tab is saved in the background.
 */
import { type CancelTimer, Store } from '../../../base/index.ts'
import { CollaborationApi } from '../../service/collaboration-api.ts'
import { type ExpressionPrefs, type ExpressionTab, updateExpressionPrefs } from '../expression-prefs.ts'
import { refreshStickerCatalog } from '../sticker-catalog.ts'
import { type PickerFilter, pickerTabs } from './picker-lists.ts'

const previewDelayMs = 350

interface PickerState extends PickerFilter {
  tab: ExpressionTab
  canSendStickers: boolean
  previewId?: string
}

/** The picker works without preferences, catalogue or service: it keeps what it has. */
const carryOn = () => undefined

const onTab = (tab: ExpressionTab) => ({ tab, search: '', category: pickerTabs[tab].firstCategory })

export class PickerStore extends Store<PickerState> {
  private cancelPreview?: CancelTimer
  /**
   * Keeps a stored tab that arrives late from replacing the one the user has just chosen.
   */
  private hasChosenTab = false

  constructor(private readonly revision: number) {
    super({ ...onTab('emoji'), recent: [], canSendStickers: false })
  }

  protected override onStart(): void {
    this.load().catch(carryOn)
  }

  chooseTab(tab: ExpressionTab): void {
    this.hasChosenTab = true
    this.preview(undefined)
    this.set(onTab(tab))
    updateExpressionPrefs(this.revision, prefs => ({ ...prefs, tab })).catch(carryOn)
  }

  filter(change: Pick<PickerFilter, 'search'> | Pick<PickerFilter, 'category'>): void {
    this.preview(undefined)
    this.set(change)
  }

  preview(previewId: string | undefined): void {
    // Drops the preview still waiting, so moving from one sticker to the next within 350 ms shows
    // just the last.
    this.cancelPreview?.()
    this.set({ previewId: undefined })
    if (previewId) this.cancelPreview = this.timers.after(previewDelayMs, () => this.set({ previewId }))
  }

  private async load(): Promise<void> {
    const { revision, signal } = this
    const stored: ExpressionPrefs = (await updateExpressionPrefs(revision).catch(carryOn)) ?? {}
    const tab = this.hasChosenTab ? undefined : stored.tab
    this.set({ recent: stored.recent ?? [], availableIds: stored.catalog?.ids, ...(tab && onTab(tab)) })

    // If this fails, the load ends here: stickers stay unsendable and the stored catalogue stays
    // in use.
    const bootstrap = await CollaborationApi.bootstrap({ revision, signal })
    this.set({ canSendStickers: bootstrap.official_stickers === true })

    const catalog = await refreshStickerCatalog(revision, stored.catalog)
    if (!catalog || this.ended) return
    this.set({ availableIds: catalog.ids })
    // Adds the catalogue to the preferences as they are now, since a tab or a recent expression
    // may have been saved since the first read.
    await updateExpressionPrefs(revision, prefs => ({ ...prefs, catalog }))
  }
}
