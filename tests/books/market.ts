/** What the clients of one run compete for. Two of them share an account, and the third is their rival. */
export interface Market {
  tokens: string[]
  itemIds: string[]
  /** Good for one claim, and worth one item. */
  code: string
}

/** Points and stock both run out before the clients stop trying. */
export const marketRules = { startingPoints: 250, price: 100, stock: 2 }
