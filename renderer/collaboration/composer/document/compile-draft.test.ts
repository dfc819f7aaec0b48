/*
 * Checks which units a draft compiles to and with which fault it is refused. `compile` turns short
 * lists of pieces into a document and the matching map of attachments, so a case reads like the
 * message it stands for. One table holds the accepted drafts, the other the refused ones, many of
 * them just at or just past a limit.
 */
import { expect, test } from 'vitest'
import { MiB } from '../../../../lib/pure/sizes.ts'
import { stickerPart } from '../../stickers/sticker-pack.ts'
import { type DraftAttachment, nodeFor } from '../attachments/draft-attachment.ts'
import { compileComposerDraft } from './compile-draft.ts'
import { type ComposerNode, nodeNames } from './composer-document.ts'
import { draftFaults } from './draft-faults.ts'

type Piece = string | ComposerNode | DraftAttachment

const zhou = `principal_${'a'.repeat(32)}`
const { kind: _, ...stickerAttributes } = stickerPart('vl.pimbud.yes')
const sticker = { type: nodeNames.sticker, attrs: stickerAttributes }
const mention = (principalId = zhou) => ({ type: nodeNames.mention, attrs: { principalId, label: '周晴' } })

/**
 * Only the size of the file is read when compiling, so a bare object with a size can pose as 21
 * MiB without allocating them.
 */
function attached(kind: DraftAttachment['kind'], size = 1): DraftAttachment {
  return { clientId: crypto.randomUUID(), kind, file: { size } as File, previewUrl: '', status: 'ready' }
}

const images = (length: number) => Array.from({ length }, () => attached('image'))
const stickers = (length: number) => Array.from({ length }, () => sticker)
const isAttachment = (piece: Piece) => typeof piece === 'object' && 'clientId' in piece

/**
 * The map is filled from the attachments given as pieces. A ready-made node from `nodeFor` isn't
 * one of them, which is how a case refers to an attachment that is gone.
 */
function compile(...paragraphs: Piece[][]) {
  const nodeOf = (piece: Piece) =>
    typeof piece === 'string' ? { type: 'text', text: piece } : isAttachment(piece) ? nodeFor(piece) : piece
  const document = { type: 'doc', content: paragraphs.map(it => ({ type: 'paragraph', content: it.map(nodeOf) })) }
  const attachments = paragraphs.flat().filter(isAttachment)
  return compileComposerDraft(document, new Map(attachments.map(it => [it.clientId, it])), 'b')
}

const composed = (...parts: object[]) => [{ kind: 'composition', unitId: 'collab-batch:b:composed', parts }]

test.for<[string, Piece[][], object[]]>([
  ['blanks', [[' '], []], []],
  [
    'a mention',
    [[mention(), mention()]],
    [{ body: '@周晴@周晴', mentionedPrincipalIds: [zhou], unitId: 'collab-batch:b:0' }],
  ],
  ['the longest text', [[mention()], ['😀'.repeat(3996)]], [{ kind: 'text' }]],
  ['a large file alone', [[' ', attached('file', 21 * MiB)]], [{ kind: 'file' }]],
  ['a picture alone', [images(1)], composed({ kind: 'image' })],
  ['a blank between pictures', [[attached('image'), ' ', attached('image')]], composed({ index: 0 }, { index: 1 })],
  [
    'a picture between lines',
    [['x'], images(1), ['y']],
    composed({ body: 'x\n' }, { kind: 'image' }, { body: '\ny', unitId: 'collab-batch:b:2' }),
  ],
  ['mentions in two parts', [[mention(), sticker, mention()]], [{ mentionedPrincipalIds: [zhou] }]],
  ['the most items', [[...images(24), ...stickers(6)]], [{ kind: 'composition' }]],
])('compiles %s', ([, paragraphs, units]) => {
  // Each unit needs only the fields that a case names, but the number of units and parts must be
  // exact.
  expect(compile(...paragraphs)).toMatchObject(units)
})

/**
 * One object used in two places, so that both nodes carry the same client id.
 */
const twice = attached('image')

// The first case counts 3 for the mention and 3998 letters, 4001 in all. The file that is refused
// here at 20 MiB and one byte would pass if it were alone.
test.for<[string, Piece[], keyof typeof draftFaults]>([
  ['one character too many', [mention(), 'x'.repeat(3998)], 'textTooLong'],
  ['seven stickers', stickers(7), 'tooManyItems'],
  ['31 items', [...images(25), ...stickers(6)], 'tooManyItems'],
  ['a large file in company', ['x', attached('file', 20 * MiB + 1)], 'fileTooLarge'],
  ['a heading', [{ type: 'heading' }], 'nodeNotAllowed'],
  ['a paragraph in a paragraph', [{ type: 'paragraph' }], 'invalid'],
  ['bold text', [{ type: 'text', text: 'x', marks: [{ type: 'bold' }] }], 'invalid'],
  ['a mention of nobody', [mention('anna')], 'invalid'],
  ['a sticker of another pack', [{ ...sticker, attrs: { ...stickerAttributes, pack_version: 2 } }], 'stickerInvalid'],
  ['an attachment twice', [twice, twice], 'attachmentInvalid'],
  ['an attachment that is gone', [nodeFor(attached('file'))], 'attachmentInvalid'],
])('refuses %s', ([, pieces, fault]) => {
  expect(() => compile(pieces)).toThrow(draftFaults[fault])
})
