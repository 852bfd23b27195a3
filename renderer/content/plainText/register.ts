/*
 * Fills the slot at once, but imports the converter when called.
 */
import { fill } from '#renderer/foundation/slots.ts'
import { plainTextOfMarkdown } from '#renderer/shell/actions/slots.ts'

fill(plainTextOfMarkdown, async (markdown) => (await import('./plainText.ts')).plainText(markdown))
