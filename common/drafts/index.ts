export type {
  AttachmentReference,
  DraftAnswers,
  DraftFile,
  DraftKind,
  DraftRequest,
  WindowDraftRequest,
} from './draft-request.ts'
