export interface LibraryFolder {
  id: number
  name: string
  parentId: number | null
}

export interface LibraryItem {
  id: number
  name: string
  size: number
  folderId: number | null
  updatedAt: string
  placementId?: number
}

/** One folder of the resource library, with all the library's folders. */
export interface LibraryListing {
  folderId: number | null
  folders: LibraryFolder[]
  items: LibraryItem[]
  syncAvailable: false
  syncMessage: string
}
