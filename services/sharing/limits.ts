/*
 * Sets the limits on what can be shared, with the valibot schemas that hold requests to some of
 * them.
 */
import * as v from 'valibot'
import { mib } from '../http/request.ts'
import { matching, textUpTo } from '../http/schemas.ts'

export const mostItems = 100
export const largestFileBytes = 100 * mib
/**
 * The text of `SHARE_TOO_LARGE` quotes this and `mostItems` as 1 GiB and 100, so it has to change
 * with them.
 */
export const largestTotalBytes = 1024 * mib
export const largestPictureBytes = 8 * mib
export const pictureTypes = ['image/png', 'image/jpeg', 'image/gif', 'image/webp']

export const digest = matching(/^[a-f0-9]{64}$/)
export const note = v.pipe(v.string(), v.maxLength(1000))
/**
 * Spaces alone are refused.
 */
export const title = v.pipe(
  textUpTo(240),
  v.check(text => text.trim() !== '', 'is blank'),
)

/** From one to a hundred, each once. */
export const listOf = <Item>(item: v.GenericSchema<unknown, Item>) =>
  v.pipe(
    v.array(item),
    v.minLength(1),
    v.maxLength(mostItems),
    v.check(items => new Set(items.map(each => JSON.stringify(each))).size === items.length, 'must name each once'),
  )

export const totalBytesOf = (files: { size_bytes: number }[]) => files.reduce((sum, file) => sum + file.size_bytes, 0)
