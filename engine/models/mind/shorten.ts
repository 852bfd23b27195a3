import type { LanguageModelV3ToolResultPart } from '@ai-sdk/provider'
import type { Entry } from './entries.ts'
import { tokensIn } from './usage.ts'

const longestResult = 1000
const longestWords = 8000

/**
 * What is asked to be summarised when all of it is more than the model can read: first the results of tools lose their
 * middle, the newest first, because the cache knows the old ones; then the oldest steps go; then long messages are cut.
 */
export function shortened(entries: readonly Entry[], most: number): Entry[] {
  const short = [...entries]
  let size = tokensIn(short)
  const change = (at: number, entry: Entry | null) => {
    size += (entry ? tokensIn([entry]) : 0) - tokensIn([short[at]!])
    if (entry) short[at] = entry
    else short.splice(at, 1)
  }
  for (let at = short.length - 1; at >= 0 && size > most; at--) {
    const { message } = short[at]!
    if (message.role === 'tool') {
      const content = message.content.map((part) => (part.type === 'tool-result' ? withShortResult(part) : part))
      change(at, { ...short[at], message: { ...message, content } })
    }
  }
  while (size > most) {
    const at = short.findIndex(({ message }) => message.role === 'assistant')
    if (at < 0) break
    change(at, null)
    while (short[at]?.message.role === 'tool') change(at, null)
  }
  for (let at = 0; at < short.length && size > most; at++) {
    const { message } = short[at]!
    if (message.role !== 'user') continue
    const content = message.content.flatMap((part) =>
      part.type === 'text' ? [{ ...part, text: withoutMiddle(part.text, longestWords) }] : [],
    )
    change(at, { ...short[at], message: { ...message, content } })
  }
  return short
}

function withShortResult(part: LanguageModelV3ToolResultPart): LanguageModelV3ToolResultPart {
  const { output } = part
  const text =
    output.type === 'content'
      ? output.value.map((one) => (one.type === 'text' ? one.text : '[A picture]')).join('\n')
      : 'value' in output
        ? String(output.value)
        : ''
  return { ...part, output: { type: 'text', value: withoutMiddle(text, longestResult) || '…' } }
}

const withoutMiddle = (text: string, most: number) =>
  text.length > most ? `${text.slice(0, most / 2)}\n[…]\n${text.slice(-most / 2)}` : text
