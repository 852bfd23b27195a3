/** What a person has written, and how sending it ends. */
import type { AttachmentItem } from '#renderer/foundation/attachments/items.ts'
import type { OperationKey } from '#renderer/foundation/thread/types.ts'

/** How a send ended. Who gets a problem still has the draft. */
export type ComposerResult = { kind: 'ok' } | ComposerProblem

export interface ComposerProblem {
  /** `unconfirmed`: nobody knows whether the words have arrived. */
  kind: 'error' | 'unconfirmed'
  message: string | null
  retry?: () => Promise<ComposerResult>
}

/** What is sent: the very text and list that the store holds. */
export interface Draft {
  text: string
  items: readonly AttachmentItem[]
}

export interface PreparedDraft extends Draft {
  operationKey: OperationKey
}

export const isEmptyDraft = ({ text, items }: Draft): boolean => !text && items.length === 0
