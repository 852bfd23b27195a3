/**
 * Where whatever thinks plugs in. A provider is given a turn and acts through it; everything it does through the turn
 * is stored, numbered and sent to every reader before the call comes back. It holds no state of a conversation itself.
 */
import type { Author } from '#core/engine/turns.ts'
import type {
  Answer,
  ExecutorRecord,
  ItemKind,
  ItemMetadata,
  ItemRecord,
  Posture,
  Question,
  Usage,
} from '#engine/records.ts'
import type { Said } from './said.ts'

export interface Provider {
  /** The kind under which pages name it in their requests. */
  readonly id: string
  readonly name: string
  readonly credentials: 'configured' | 'local' | 'no_auth' | 'missing'
  readonly models: readonly { id: string; name: string; contextTokens?: number }[]
  /**
   * Works on `turn.prompt` until there is nothing more to do. An error that it throws ends the turn as failed, with
   * its message. When words were said meanwhile that nobody took, it is called again with them as the prompt.
   */
  run(turn: Turn): Promise<void>
  /**
   * Whether it makes room in this conversation itself, in a turn that is there for nothing else. Otherwise what was said
   * is condensed by rule.
   */
  makesRoom?(thread: { model: string | null; provider: Turn['provider'] }): Promise<boolean>
  /**
   * Finds a name of a few words for a conversation whose turn has just ended. `besides` is that of the one which it was made
   * from. Rejects, or answers null, where there is none to be had.
   */
  nameFor?(turn: Turn, wanted: { besides: string | null; signal: AbortSignal }): Promise<Name | null>
}

export interface Name {
  title: string
  usage: Usage
}

/**
 * What a turn is. By this it has its tools: see `engine/start/turnTools.ts`. A 'run' has begun by itself, and nobody may be
 * there; a 'worker' does its part of a mission.
 */
export type TurnKind = 'ordinary' | 'plan' | 'run' | 'worker'

export interface Bounds {
  /** Only in these can files be changed, from the folder. Null: anywhere but in what git keeps. */
  writable: readonly string[] | null
}

export interface Turn {
  readonly threadId: string
  readonly turnId: string
  /** As it is now: the person can ask for a plan, or let the work begin, while it runs. */
  readonly kind: TurnKind
  /** The folder to work in, as a real path; null when the conversation has none. */
  readonly workspace: string | null
  readonly prompt: string
  /** Who says it, where several people take part. */
  readonly author?: Author | undefined
  readonly images: readonly { mime: string; dataBase64: string }[]
  readonly model: string | null
  readonly effort: string | null
  /** Who it is here, and what holds for all of its answers. */
  readonly instructions: string | null
  /** The person has said nothing: the conversation is to be condensed, with this in mind. Null in all other turns. */
  readonly makeRoom: string | null
  /** Whose model the conversation wants; what is null is as the person has it set. */
  readonly provider: { kind: string | null; routeId: string | null; program?: ExecutorRecord | null }
  readonly memory: Memory
  /** What was said and done before this turn, oldest first; since another turn, if it is named. */
  history(since?: string): ItemRecord[]
  /** Commands that earlier turns have left running, and that have ended since the last one began. */
  endedSince(): { command: string; exit_code: number | null }[]
  /** Ends when the person stops the turn or another Engine took it. Every wait below then rejects with its reason. */
  readonly signal: AbortSignal
  /** The same, but not when the turn is done: for what may go on after it. */
  readonly stopped: AbortSignal
  /** The permissions that hold now; the person can change them while the turn runs. */
  posture(): Posture
  /** The person wants a plan for now, and nothing changed. This too can change while the turn runs. */
  isPlanning(): boolean
  /** What it keeps to because others work beside it, whatever the permissions are. */
  bounds?(): Bounds | null
  /** Files that the person has attached or named themselves. They may lie anywhere. */
  namedFiles(): readonly string[]
  /** Whether words wait to be taken. */
  hasSteers(): boolean
  /** Words said since the turn began, oldest first, taken once. A stop hands back only those that nobody took. */
  takeSteers(most?: number): Said[]
  /** What people have said to each other since the turn began. It is told with words that are for the agent. */
  takeAsides?(): Said[]

  /** Begins a reply; its text arrives with the reader as it is written. */
  reply(kind?: 'agent_message' | 'agent_reasoning'): TextItem
  /** Begins a tool call, shown at once. */
  tool(call: ToolStart): Promise<ToolItem>
  /** From here on calls can begin without asking first. What they change is kept all the same. */
  follow(): Promise<void>
  /** Asks the person a few questions; null when they were left unanswered. */
  ask(questions: Question[]): Promise<Answer[] | null>
  /** A line for the reader that is nobody's words: a retry, a notice. */
  status(summary: string, detail?: string): Promise<void>
  /** What one request has used. `by` is who was asked, and how much of the model's window the conversation takes up. */
  usage(usage: Usage, by?: { provider: string; model: string; contextTokens: number }): Promise<void>
}

/**
 * What a model was sent and has answered, message by message, exactly as it went out: so a restart, a fork and the
 * provider's cache all hold. What the messages look like is for whoever thinks to know.
 */
export interface Memory {
  /** Each with the turn in which it was kept. */
  read(): { turn: string; message: unknown }[]
  /** Kept once it answers. */
  add(messages: readonly unknown[]): Promise<void>
  /** From here on only these count. With a digest, which stands for all before, readers see that there is room again. */
  renew(messages: readonly unknown[], digest?: string): Promise<void>
}

export interface TextItem {
  write(text: string): Promise<void>
  end(): Promise<void>
}

export interface ToolStart {
  kind: Extract<ItemKind, 'tool_call' | 'file_change' | 'command_execution'>
  name: string
  input: Record<string, unknown>
  /** One line: what it does, in words. */
  summary: string
  /** The model's own name for the call. */
  callId?: string
  /** Those that it is about, where its input doesn't name one as "path". */
  files?: readonly string[]
  /** It says at its end what it has written. Of others that may change files, the whole folder is compared. */
  tellsFiles?: true
  /** It may change files, and didn't ask before it began: then, or at an unknown time before it was over. */
  hasBegun?: { at: number | null }
}

/** A file that a call has written. */
export interface Written {
  /** From the folder. */
  path: string
  /** The first folder that was made for it. */
  made?: string | null
  /** What it held: undefined where there was none, null where it is too large to be known. */
  before: Buffer | null | undefined
  /** SHA-256 of what it holds now. */
  after: string
  diff: string
  added: number
  removed: number
}

export type Refusal = 'denied' | 'unanswered' | 'plan'

export interface ToolItem {
  readonly id: string
  /**
   * Whether it may run: 'yes' when the person, or what they allowed before, lets it. Else why not: 'denied' by the person,
   * because they have said something instead ('unanswered'), or because the conversation only makes a 'plan'. The item has
   * then ended.
   */
  allowed(request: {
    kind: 'read' | 'edit' | 'command' | 'network'
    summary: string
    description?: string
    /**
     * Calls that share it are covered when the person allows "for the conversation" or "for this folder". So it says no
     * less than the summary by which they decide.
     */
    grantKey: string
    /** Whether the person trusts the folder. Where they don't they are asked, whatever the conversation may do. */
    trusted: boolean
    /** The person lets this tool run unasked. While a plan is made it changes nothing all the same. */
    isAllowed?: boolean
    /** What is always allowed isn't settled in the folder, but where the tool comes from. */
    makesNoRule?: true
  }): Promise<'yes' | Refusal>
  /** Shows what it has brought so far, in place of what was shown before. */
  show(detail: string): Promise<void>
  /** Where the person has hooks: lets them object before anything is done. Then it throws, with their words. */
  begun?(): Promise<void>
  /** Lets them see to what was done before the call ends, as `end` does too. Answers whether there were any. */
  done?(result: ToolEnd): Promise<boolean>
  end(result: ToolEnd): Promise<void>
}

export interface ToolEnd {
  status: 'completed' | 'failed'
  summary?: string
  detail?: string
  metadata?: ItemMetadata
  wrote?: Written
  /** Pictures that it has brought. */
  images?: Turn['images']
}
