/*
 * Checks the bodies of upload requests and brings them into the form that uploads work with. The
 * limits told to clients are the same values that the schemas enforce, so a change to one reaches
 * both. Shared groups of fields are spread into strict objects, which refuse unknown keys.
 */
import * as v from 'valibot'
import { HttpRefusal } from '../../http/http-refusal.ts'
import { mib } from '../../http/request.ts'
import { hexId, integerIn, matching, uuid } from '../../http/schemas.ts'
import { nodeName, parentId } from '../schemas.ts'
import type { Content } from './versions.ts'

const usualPartBytes = 8 * mib

/**
 * With at most 10,000 parts, the usual 8 MiB reach 80,000 MiB; a larger file needs a larger
 * part_size.
 */
export const capabilities = {
  protocol_version: 2,
  renewable: true,
  zero_byte_files: true,
  prepare_page_size: 100,
  multipart: {
    max_parts: 10_000,
    min_part_size: mib,
    preferred_part_size: usualPartBytes,
    max_part_size: 128 * mib,
    max_object_bytes: mib * mib,
  },
}

const { min_part_size, max_part_size, max_parts, max_object_bytes } = capabilities.multipart
/**
 * The 16 bytes of a digest in base64: 22 characters and two of padding.
 */
const md5 = matching(/^[A-Za-z0-9+/]{22}==$/)
const size = integerIn(0, max_object_bytes)
const content = { operation_id: uuid, size_bytes: size, content_md5: md5 }
/**
 * Content above the largest part size has to be sent in parts.
 */
const inOneRequest = { ...content, size_bytes: integerIn(0, max_part_size) }
const place = { parent_id: parentId, name: nodeName }
const succession = { expected_version_id: v.nullish(hexId, null) }

/** Clients of the first protocol name neither it nor the part size. */
const inParts = {
  ...content,
  protocol_version: v.optional(v.picklist([1, 2]), 1),
  part_size: v.optional(integerIn(min_part_size, max_part_size), usualPartBytes),
  part_md5: v.pipe(v.array(md5), v.nonEmpty(), v.maxLength(max_parts)),
}

const batchOf = <Item extends v.GenericSchema>(item: Item) =>
  v.strictObject({ items: v.pipe(v.array(item), v.maxLength(capabilities.prepare_page_size)) })

export const newFile = v.strictObject({ ...inOneRequest, ...place })
export const newFiles = batchOf(newFile)
export const newFileInParts = v.strictObject({ ...inParts, ...place })
export const newVersion = v.strictObject({ ...inOneRequest, ...succession })
export const newVersionInParts = v.strictObject({ ...inParts, ...succession, node_id: hexId })

/**
 * A plan has no name or digest, and its size may reach the full object limit, since it does not
 * say whether parts will be used.
 */
export const plannedUploads = batchOf(
  v.strictObject({
    operation_id: uuid,
    parent_id: parentId,
    size_bytes: size,
    version_node_id: v.nullish(hexId),
    ...succession,
  }),
)

type Entries<Shape extends v.ObjectEntries> = v.InferOutput<v.StrictObjectSchema<Shape, undefined>>

export function contentOf(body: Entries<typeof content> | Entries<typeof inParts>): Content & { operationId: string } {
  const whole = { operationId: body.operation_id, sizeBytes: body.size_bytes, contentMd5: body.content_md5 }
  // Strict schemas keep part_md5 out of the other bodies, so its presence settles the form.
  if (!('part_md5' in body)) return { ...whole, layout: null }
  // The rest counts as a part: 1 MiB and 10 bytes in parts of 1 MiB make 2. tickets.part relies on
  // having one digest for each part.
  const partCount = Math.ceil(body.size_bytes / body.part_size)
  if (body.part_md5.length !== partCount) {
    throw new HttpRefusal(422, 'REQUEST_INVALID', `body.part_md5 must be of length ${partCount}`)
  }
  return {
    ...whole,
    layout: { protocolVersion: body.protocol_version, partSize: body.part_size, partMd5: body.part_md5 },
  }
}
