/** What a server has answered, for the model and for the row that shows the call. */
import type { CallToolResult, ContentBlock, GetPromptResult, ReadResourceResult } from '@modelcontextprotocol/client'
import type { Turn } from '#engine/agent/provider.ts'
import { pictureIn } from '#engine/tools/model/picture.ts'
import { withoutMiddle } from '#engine/tools/model/text.ts'

const mostLetters = 48 * 1024
/** Rows that are longer would be cut, and then no card or page could read them. */
const longestDetail = 2_000_000

const notWhole = 'The middle of this result is left out. Ask for less at a time.'

/** Half a letter, and services refuse the whole conversation from then on. */
export const wholeLetters = (text: string) => text.replace(/\p{Cs}/gu, '\ufffd')

export const forModel = (text: string) => wholeLetters(withoutMiddle(text, mostLetters, notWhole))

export function textOf({ content, structuredContent }: Pick<CallToolResult, 'content' | 'structuredContent'>): string {
  const texts = content.flatMap((part) => textOfPart(part) ?? [])
  if (!texts.length && structuredContent !== undefined) texts.push(JSON.stringify(structuredContent))
  return forModel(texts.join('\n\n'))
}

function textOfPart(part: ContentBlock): string | null {
  if (part.type === 'text') return part.text
  if (part.type === 'resource_link') return `${part.title ?? part.name}: ${part.uri}`
  if (part.type === 'audio') return '[A sound, which you can’t hear.]'
  if (part.type === 'image') return pictureIn(part.data) ? null : '[A picture that you can’t be shown.]'
  if (part.type !== 'resource') return null
  const { resource } = part
  return 'text' in resource ? `${resource.uri}:\n${resource.text}` : `[${resource.uri} is no text.]`
}

const mostPictures = 10

/** Those that models can see, whatever their maker calls them. */
export const imagesOf = ({ content }: Pick<CallToolResult, 'content'>): Turn['images'] =>
  content.flatMap((part) => (part.type === 'image' ? (pictureIn(part.data) ?? []) : [])).slice(0, mostPictures)

/** The whole result as JSON, for cards and pages that read it. One that is far too long gives way to a part that is whole. */
export function detailOf({ content, structuredContent, isError, _meta }: CallToolResult) {
  const result = {
    content,
    ...(structuredContent !== undefined && { structuredContent }),
    ...(isError && { isError }),
    ...(_meta && { _meta }),
  }
  const detail = JSON.stringify(result)
  if (detail.length <= longestDetail) return { detail, metadata: {} }
  const text = textOf({ content, structuredContent })
  return {
    detail: JSON.stringify({ content: [{ type: 'text', text }], ...(isError && { isError }) }),
    metadata: { truncated: true },
  }
}

/** The first that is a text. */
export function resourceFrom({ contents }: Pick<ReadResourceResult, 'contents'>, uri: string) {
  const found = contents.find((one) => 'text' in one)
  if (!found || !('text' in found)) return null
  const { text, mimeType = 'text/plain', _meta } = found
  return { uri: found.uri || uri, mime_type: mimeType, text: String(text), _meta: _meta ?? null }
}

export const textOfPrompt = ({ description, messages }: GetPromptResult) =>
  forModel(
    [description, ...messages.map(({ role, content }) => `${role}: ${textOfPart(content) ?? '[no text]'}`)]
      .filter(Boolean)
      .join('\n\n'),
  )
