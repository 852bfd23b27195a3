/** What actions call of folders above this one. */
import type { ConversationPane } from '#renderer/foundation/routes/routes.ts'
import { slot } from '#renderer/foundation/slots.ts'

/** The words of a Markdown text without its marks. */
export const plainTextOfMarkdown = slot(async (markdown: string): Promise<string> => markdown)

/** Shows the search through the folder's files. */
export const showTextSearch = slot((_openPane: (pane: ConversationPane) => void) => {})
