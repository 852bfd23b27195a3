/** The rows of the model picker, in sections. `value` tells each row from all others. */
import type { AgentChoice } from '#core/engine/externalAgents.ts'
import type { RunnableAgent } from '#renderer/foundation/state/summaries/runnableAgents.ts'
import type { CatalogModel } from '#renderer/foundation/models/records.ts'

export type PickerAgent = Pick<RunnableAgent, 'id' | 'name' | 'version'>

export type ModelPickerRow =
  | { kind: 'model'; value: string; model: CatalogModel; showProvider: boolean }
  /** Stands for the rest of a long group. `count`: all of it. */
  | { kind: 'more'; value: string; provider: string; count: number }
  | { kind: 'agent'; value: string; agent: PickerAgent }
  | { kind: 'agent-model'; value: string; agent: PickerAgent; choice: AgentChoice }

export interface ModelPickerSection {
  /** What it holds, or the key of a provider. */
  value: string
  label: string | null
  items: ModelPickerRow[]
}

export const agentValue = (id: string): string => `agent ${id}`
export const agentModelValue = (id: string, model: string): string => `agent-model ${id} ${model}`
