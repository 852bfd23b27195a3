/** What a draft amounts to. */
import { type AttachmentItem, isImage, isPasted } from '#renderer/foundation/attachments/items.ts'
import type { Draft } from '#renderer/foundation/kept/draft.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'

/** The part of the message that isn't attached. */
export function typedPart(text: string, isAutomation: boolean): string {
  const typed = text.trim()
  if (!isAutomation) return typed
  const request = translate('composer.automation_prompt')
  return typed && typed !== translate('composer.automation_draft').trim() ? `${request}\n\n${typed}` : request
}

/** Images alone are no message. */
export const hasWords = ({ text, items }: Draft, isAutomation: boolean): boolean =>
  isAutomation || text.trim() !== '' || items.some((item) => !isImage(item))

/** The sign that opens a menu, and nothing else. */
export const isBareSign = ({ text, items }: Draft): boolean => items.length === 0 && /^\s*[/@]\s*$/.test(text)

/** A running turn takes only words, and in the cloud files are more than their path. */
export const fitsIntoTurn = (items: readonly AttachmentItem[], cloud: boolean): boolean =>
  cloud ? items.every(isPasted) : !items.some(isImage)
