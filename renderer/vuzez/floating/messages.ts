/** What the floating page and the main windows say to each other without the host: about files that a question can name. */
import { FloatingSnapshot } from '#core/records/floating.ts'
import { z } from '#core/schema.ts'
import { draftScope } from '#renderer/foundation/kept/drafts.ts'

const Files = FloatingSnapshot.shape.mentions.unwrap()
export type FloatingFile = z.infer<typeof Files>[number]

const Search = { requestId: z.string(), folder: z.string(), query: z.string() }

const FloatingMessage = z.discriminatedUnion('type', [
  z.object({ type: z.literal('folder-selected'), folder: z.string() }),
  z.object({ type: z.literal('mention-search'), ...Search }),
  z.object({ type: z.literal('mention-results'), ...Search, hits: Files }),
])
export type FloatingMessage = z.infer<typeof FloatingMessage>

export const readFloatingMessage = (data: unknown): FloatingMessage | null =>
  FloatingMessage.safeParse(data).data ?? null

/** The question that is being written. The window has no person, so it belongs to whoever sits there. */
export const ASK_SCOPE = draftScope('', 'ask')
