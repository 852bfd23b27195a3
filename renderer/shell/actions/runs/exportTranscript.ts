/** A conversation as a Markdown file. */
import { conversationTitle } from '#renderer/foundation/state/conversations/title.ts'
import type { TranscriptEntry } from '#renderer/foundation/thread/types.ts'
import { isOwnMessage } from '#renderer/shell/actions/facts.ts'
import type { ActionTarget, CommandContext } from '#renderer/shell/actions/types.ts'
import { quoteLines } from '#renderer/shell/pieces/quotes.ts'
import { copyWithNotice, say } from './outcomes.ts'

/** Only the open conversation has its transcript here. */
export const canExport = ({ conversation }: CommandContext, { ids }: ActionTarget<'conversation'>): boolean =>
  ids.length === 1 && ids[0] === conversation?.id && conversation!.view.transcript.length > 0

/** Pages download nothing: the host asks where the file should go, and writes it. If it can't, the text is copied. */
export async function exportTranscript(context: CommandContext, target: ActionTarget<'conversation'>): Promise<void> {
  const { conversation } = context
  if (!conversation || !canExport(context, target)) return
  const title = conversationTitle(conversation.state, conversation.meta)
  const content = transcriptMarkdown(title, conversation.view.transcript)
  const outcome = await context.api
    .saveCloudFile({ path: transcriptFileName(title), content, encoding: 'utf-8', revision: null, size: null })
    .catch(() => 'failed')
  if (outcome === 'saved') say(context, 'actions.exported')
  else if (outcome === 'failed') copyWithNotice(context, content)
}

export function transcriptFileName(title: string): string {
  const words = title.toLowerCase().match(/[a-z0-9]+/g) ?? ['session']
  return `${words.join('-').slice(0, 60)}.md`
}

export function transcriptMarkdown(title: string, transcript: readonly TranscriptEntry[]): string {
  const heading = `# ${title.replace(/[\r\n]+/g, ' ').trim() || 'Session'}`
  return `${[heading, ...transcript.map(blockOf)].filter(Boolean).join('\n\n')}\n`
}

const spoken = (who: string, text: string) => text.trim() && `## ${who}\n\n${text.trim()}`

function blockOf(entry: TranscriptEntry): string {
  switch (entry.kind) {
    case 'person':
      return spoken(isOwnMessage(entry) ? 'You' : entry.name?.trim() || 'Participant', entry.text)
    case 'reply':
      return spoken('Assistant', entry.text)
    case 'agent_message':
      return spoken(entry.agent.title || entry.agent.heading || 'Agent', entry.text)
    case 'tool':
      return quoteLines(`Tool: ${entry.receipt.label || entry.item.summary || entry.item.kind || 'Tool'}`)
    case 'notice':
      return entry.text.trim() && quoteLines(entry.text.trim())
    case 'reasoning':
    case 'question':
    case 'approval':
    case 'dispatch':
      return ''
  }
}
