/** What people say, and whose words they are where several take part in a conversation. */
import { Author } from '#core/engine/turns.ts'
import { read } from '#core/records/open.ts'
import type { ItemRecord } from '#engine/records.ts'

export interface Said {
  text: string
  by?: string
  /** It was said to the others: the agent knows of it, and sees to nothing. */
  isAside?: true
}

export const saidBy = (text: string, author?: Author | null): Said => ({
  text,
  ...(author && !author.alone && { by: author.name.replace(/\s+/g, ' ') }),
})

export const saidIn = ({ detail = '', metadata }: Pick<ItemRecord, 'detail' | 'metadata'>): Said => ({
  ...saidBy(detail, read(Author, metadata?.author)),
  ...(metadata?.for_people === true && { isAside: true }),
})

/** As the agent hears it. */
export function spoken({ text, by, isAside }: Said): string {
  if (!by) return text
  return `${by}${isAside ? ' (to the others here, not to you)' : ''}:\n${text}`
}
