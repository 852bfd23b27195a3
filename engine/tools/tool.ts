/** What a model can do besides talking. Each tool shows itself with a row, asks where it must, and answers in words. */
import type { Turn } from '#engine/agent/provider.ts'

export interface Tool {
  readonly name: string
  /** For the model: what it does, and when to take it. */
  readonly description: string
  /** JSON Schema of its input, an object. */
  readonly input: Readonly<Record<string, unknown>>
  /** It changes nothing, so several calls of one answer can run at the same time. All others run in turn. */
  readonly looksOnly?: true
  /**
   * Never throws but for the turn's own end. `input` is what the model has sent, and can be anything. What went wrong is
   * said in the result, with the next step to take.
   */
  run(call: ToolCall): Promise<ToolResult>
}

export interface ToolCall {
  /** The model's own name for this call. */
  id: string
  input: unknown
  turn: Turn
}

export interface ToolResult {
  /** What the model reads. Never empty. */
  text: string
  images?: readonly { mime: string; dataBase64: string }[]
  failed?: true
}

/** What the model is told of where it works, beside its instructions: the folder, what stands in AGENTS.md. */
export interface Surroundings {
  text: string
}

/** Tools that somebody adds to our own, as each turn finds them. */
export interface MoreTools {
  toolsFor(turn: Turn): Promise<readonly Tool[]>
  /** What the model is told about them when a conversation begins, and after a summary. Empty: nothing. */
  about?(turn: Turn): Promise<string>
  /** What it has to know before it hears these words of the person. */
  before?(turn: Turn, words: readonly string[]): Promise<string[]>
  /** What it still has to do before it ends, in words for the model. Empty: nothing. */
  owed?(turn: Turn): string
  /** The conversation is about to be condensed. */
  condenses?(turn: Turn): void
}

export interface Toolbox extends Pick<MoreTools, 'condenses' | 'owed'> {
  /** Those that this conversation has now. They stay the same, in the same order, as long as nothing changes. */
  toolsFor(turn: Turn): Promise<readonly Tool[]>
  /** For the first message of a conversation, and after a summary. */
  surroundings(turn: Turn): Promise<Surroundings>
  /** What this turn has left undone on the list of tasks that the person sees. */
  openTasks?(turn: Turn): readonly string[]
  /** What stands before words of the person, such as what they call by a slash. */
  before?(turn: Turn, words: readonly string[]): Promise<string[]>
}
