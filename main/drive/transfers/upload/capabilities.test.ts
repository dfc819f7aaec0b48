/*
 * Checks how part sizes grow with the file and where files are refused.
 */
import { expect, test } from 'vitest'
import { GiB, MiB } from '../../../../lib/pure/sizes.ts'
import { capabilities } from '../../../../services/drive/uploads/upload-schemas.ts'
import { choosePartSize } from './capabilities.ts'

// Under a limit of 10,000 parts, 8 MiB each reach 80,000 MiB; one byte more takes 9.
test.each([
  [0, 8],
  [10 * GiB, 8],
  [80_000 * MiB + 1, 9],
  [100 * GiB, 11],
])('a file of %i bytes gets parts of %i MiB', (sizeBytes, partMiB) => {
  expect(choosePartSize(sizeBytes, capabilities)).toBe(partMiB * MiB)
})

test.each([{ max_object_bytes: GiB - 1 }, { max_parts: 2 }])('a file beyond %j is refused', limits => {
  const multipart = { ...capabilities.multipart, ...limits }
  expect(() => choosePartSize(GiB, { multipart })).toThrow('单文件超过存储服务支持的技术规格。')
})
