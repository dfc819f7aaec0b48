/*
 * English texts for general buttons and states, typed after the Chinese table, which is imported
 * as a type only and so adds nothing at run time.
 */
import type { Translation } from '../message-types.ts'
import type { common as source } from '../zh-CN/common.ts'

export const common: Translation<typeof source> = {
  cancel: 'Cancel',
  save: 'Save',
  confirm: 'Confirm',
  loading: 'Loading...',
  retry: 'Retry',
  back: 'Back',
  close: 'Close',
  delete: 'Delete',
  edit: 'Edit',
  create: 'Create',
  upload: 'Upload',
  download: 'Download',
  search: 'Search',
  submit: 'Submit',
  empty: 'No data',
  error: 'Something went wrong',
  success: 'Success',
  optional: 'Optional',
  required: 'Required',
  unknown: 'Unknown',
}
