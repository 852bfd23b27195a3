/** The entries of a transcript. */
import type { EngineItem } from '#core/engine/conversation.ts'
import type { PersonRef } from '#core/records/open.ts'
import type { RuntimeImage } from '#renderer/foundation/wire/images.ts'

export type ThreadEntry =
  | PersonEntry
  | ReplyEntry
  | ReasoningEntry
  | ToolEntry
  | NoticeEntry
  | ApprovalEntry
  | QuestionEntry
  | DispatchEntry
  | AgentMessageEntry

/** These four have the id of the Engine's item. */
export interface PersonEntry {
  kind: 'person'
  id: string
  turnId: string
  text: string
  images: readonly RuntimeImage[]
  author: PersonRef | null
  /** The agent that has written it. Only where it wasn't a person. */
  sender?: string
  at: string | null
  /** Only when there is any. */
  blocks?: WebResearch
}

export interface ReplyEntry {
  kind: 'reply'
  id: string
  turnId: string | null
  text: string
  streaming: boolean
  at: string | null
  blocks?: WebResearch
}

export interface ReasoningEntry {
  kind: 'reasoning'
  id: string
  turnId: string
  text: string
  streaming: boolean
  item: EngineItem
}

export interface ToolEntry {
  kind: 'tool'
  id: string
  turnId: string
  item: EngineItem
}

export interface NoticeEntry {
  kind: 'notice'
  id: string
  tone: 'info' | 'error'
  /** Of the catalog. */
  key: string
  vars: Readonly<Record<string, string>>
  /** The agent or the person that it is about. */
  subject: string | null
  at: string | null
  refusal?: Refusal
}

/** A model's provider wouldn't answer. */
export interface Refusal {
  reason: string | null
  message: string | null
}

/** "approval:" and its id */
export interface ApprovalEntry {
  kind: 'approval'
  id: string
  approvalId: string
}

/** "question:" and the id of the set; only where no item of the transcript stands for it */
export interface QuestionEntry {
  kind: 'question'
  id: string
  turnId: string | null
  inputId: string
}

/** "dispatch:" and the agent's key */
export interface DispatchEntry {
  kind: 'dispatch'
  id: string
  agentKey: string
}

export interface AgentMessageEntry {
  kind: 'agent_message'
  id: string
  agentKey: string
  text: string
  at: string | null
}

export interface WebSource {
  url: string
  title: string | null
  snippet: string | null
  siteName: string | null
}

export interface WebPage {
  url: string
  title: string | null
  excerpt: string | null
}

export interface WebFile {
  fileId: string | null
  filename: string | null
  purpose: string | null
  bytes: number | null
  status: string | null
}

/** What a message or a step brought along from the web. */
export interface WebResearch {
  queries: readonly string[]
  sources: readonly WebSource[]
  pages: readonly WebPage[]
  files: readonly WebFile[]
  refusal: Refusal | null
}
