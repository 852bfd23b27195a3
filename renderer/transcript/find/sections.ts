/** The texts that a search looks through in each kind of cell, in the order in which they stand on the page. */
import type { QuestionAsk, ToolRow } from '#renderer/foundation/thread/types.ts'
import type { TranscriptCell } from '#renderer/transcript/cells/kinds.ts'

/** On the page the same parts say so: `data-find-section`. */
export const FIND_SECTIONS = ['thought', 'body', 'tools', 'approval', 'question', 'day', 'dispatch'] as const

export type FindSection = (typeof FIND_SECTIONS)[number]

export interface SectionText {
  section: FindSection
  text: string
}

const lines = (texts: readonly (string | null | undefined)[]) => [...new Set(texts.filter(Boolean))].join('\n')

const toolText = ({ receipt, item }: ToolRow) =>
  lines([receipt.label, receipt.command, item.summary, receipt.detail, item.detail])

const questionText = ({ questions }: QuestionAsk) =>
  questions
    .map(({ header, text, detail, options }) =>
      [header, text, detail, ...options.map(({ label }) => label)].filter(Boolean).join(' '),
    )
    .join('\n')

function allSections(cell: TranscriptCell): SectionText[] {
  const body = (text: string): SectionText[] => [{ section: 'body', text }]
  switch (cell.kind) {
    case 'person':
    case 'agent_message':
    case 'notice':
      return body(cell.row.text)
    case 'reply':
      return [{ section: 'thought', text: cell.thought?.text ?? '' }, ...body(cell.row.text)]
    case 'thinking':
      return [...body(cell.row.label), { section: 'thought', text: cell.row.text }]
    case 'provider':
      return body(cell.detail)
    case 'retry':
      return body(cell.lines.join('\n'))
    case 'tools':
      return [{ section: 'tools', text: cell.rows.map(toolText).join('\n') }]
    case 'work':
      return [{ section: 'tools', text: cell.labels }]
    case 'approval': {
      const { heading, status, command, path, summary, diff, intent } = cell.row.approval
      return [{ section: 'approval', text: lines([heading, status, command, path, summary, diff, intent]) }]
    }
    case 'question':
      return [{ section: 'question', text: questionText(cell.ask) }]
    case 'day':
      return [{ section: 'day', text: cell.text }]
    case 'dispatch':
      return [{ section: 'dispatch', text: cell.row.agent.title }]
    default:
      return []
  }
}

export const findSections = (cell: TranscriptCell): SectionText[] => allSections(cell).filter(({ text }) => text !== '')
