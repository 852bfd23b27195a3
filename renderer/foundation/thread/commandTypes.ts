/** What a page can do to a conversation, and how it ends: the command client, the stream, and the session they make. */
import type { MessageImage } from '#core/records/images.ts'
import type { RequestResult } from '#core/records/requests.ts'
import type { AutoReviewGrant } from '#core/engine/autoReview.ts'
import type { PersonRef } from '#core/records/open.ts'
import type { ConversationCursor, MemberRole } from '#renderer/foundation/wire/platform.ts'
import type { RemoteOperationResult } from '#renderer/foundation/wire/remote.ts'
import type { ListedApproval, QuestionAnswer } from '#core/engine/asks.ts'
import type { ThreadStore } from './stateTypes.ts'

/** The same for every try of one change, so that it happens once: "vl-" and a random id. */
export type OperationKey = string

/** A command never throws for an answer that it doesn't like: it says how it ended. */
export type CommandOutcome = { [Kind in keyof OutcomeFields]: Outcome<Kind> }[keyof OutcomeFields]

export type Outcome<Kind extends keyof OutcomeFields> = {
  kind: Kind
  /** For the person, translated. */
  message: string | null
  /** The same command again, with the same operation key. Only where that can help. */
  retry?: () => Promise<CommandOutcome>
} & OutcomeFields[Kind]

type Nothing = unknown

export interface OutcomeFields {
  /** Message or decision were taken. Messages say which turn they began. */
  sent: { turnId?: string }
  /** It waits for its turn. */
  queued: Nothing
  /** The words reached the running turn. */
  delivered: Nothing
  interrupting: Nothing
  /** There is no running turn. */
  no_turn: Nothing
  /** The words came after the turn had ended. */
  dropped: Nothing
  /** The Engine still works on the last message. */
  busy: Nothing
  /** The people of the conversation had changed; it has been read anew. */
  stale: Nothing
  /** As far as anybody knows nothing happened. */
  not_sent: Nothing
  /** Nobody knows whether the words have arrived: called "not sent", they would be said twice. */
  unconfirmed: Nothing
  /** Not possible here, or not now. */
  not_available: Nothing
  not_allowed: Nothing
  /** The person gave up waiting for the computer. */
  cancelled: Nothing
  refused: Nothing
  published: { url: string; repository: string; number: number; replayed: boolean }
  /** Queue or people were changed. An invitation may come with a link. */
  done: { link?: string | null }
  /** What it was about no longer exists. */
  gone: Nothing
  /** Somebody answered before. */
  already: { by?: PersonRef | null }
  approved: { grant: AutoReviewGrant }
  not_in_auto_review: Nothing
  revoked: Nothing
  stopped: Nothing
  stopping: Nothing
  /** There is no such run. */
  unknown: Nothing
  /** It can be stopped only where it was started. */
  elsewhere: Nothing
  started: { agentId: string }
}

export interface FileRef {
  fileId: string
  version: number
}

/** The model of a message that begins a shared conversation. */
export interface ModelFields {
  model?: string
  model_provider?: string
  model_provider_id?: string
}

/** Everything that a person does to a conversation, other than reading it. */
export interface ThreadCommands {
  composerTools(): Promise<RemoteOperationResult['result'] | null>
  /**
   * What was asked for in a shared conversation, answered or not. Null when it could not be read; 'away' where there is
   * nothing to read it from, such as a computer that is off.
   */
  listApprovals(limit: number): Promise<readonly ListedApproval[] | 'away' | null>
  memberOutput(runId: string): Promise<{ text: string; error: string; truncated: boolean } | null>
  sendMessage(
    prompt: string,
    effort?: string | null,
    model?: ModelFields | null,
    images?: readonly MessageImage[],
    operationKey?: OperationKey,
    fileRefs?: readonly FileRef[],
  ): Promise<CommandOutcome>
  listFiles(path?: string): Promise<RequestResult | null>
  readFile(path: string): Promise<RequestResult | null>
  cloudProviders(): Promise<CloudProviders | 'gone' | null>
  setKey(provider: string, key: string): Promise<KeyOutcome>
  publish(operationKey: OperationKey, details?: { title?: string; summary?: string }): Promise<CommandOutcome>
  /** With the same key, the words go into the conversation once, however often they are sent. */
  steer(text: string, operationKey?: OperationKey): Promise<CommandOutcome>
  /** The words that came too late, for the composer; this page gives them out once. */
  takeDroppedSteers(): DroppedSteer[]
  interrupt(): Promise<CommandOutcome>
  decideApproval(
    approvalId: string,
    decision: 'allow' | 'deny',
    options?: { remember?: boolean; rememberScope?: 'workspace'; searchProvider?: string },
  ): Promise<CommandOutcome>
  answerQuestion(questionId: string, answers: readonly QuestionAnswer[]): Promise<CommandOutcome>
  revokeApprovalGrant(grantId: string): Promise<CommandOutcome>
  /** `target` is the block's receipt id or call digest. `onRetry` gets the words that ask for the call again. */
  approveAutoReviewBlock(target: string, onRetry?: (prompt: string) => void | Promise<void>): Promise<CommandOutcome>
  refreshAutoReviewBlocks(): Promise<void>
  stopRun(agentKey: string): Promise<CommandOutcome>
  cancelRestore(): void
  startMember(member: MemberStart): Promise<CommandOutcome>
  steerQueued(entryId: string): Promise<CommandOutcome>
  dropQueued(entryId: string): Promise<CommandOutcome>
  invite(email: string, role: MemberRole): Promise<CommandOutcome>
  changeRole(personId: string, role: MemberRole): Promise<CommandOutcome>
  removePerson(personId: string): Promise<CommandOutcome>
  revokeInvite(inviteId: string): Promise<CommandOutcome>
}

export interface DroppedSteer {
  /** The same in every page that tells of these words. */
  id: string
  text: string
}

export interface MemberStart {
  memberId: string
  displayName: string
  prompt: string
  fleet: unknown
  title?: string | null
}

export interface CloudProviders {
  current: string | null
  providers: { id: string; routeId: string | null; name: string; credentialState: string | null }[]
}

/** What became of a key that was handed to a shared conversation's computer. */
export type KeyOutcome = 'saved' | 'unconfirmed' | 'rejected' | 'stale' | 'not_allowed' | 'other'

/** Keeps a store in step with its conversation. */
export interface ThreadStream {
  /** Begins from nothing. Completes when the first attempt has ended, well or not. */
  start(): Promise<void>
  stop(): void
  /** Reads the conversation whole again and goes on from there. */
  reload(): Promise<void>
  cursor(): ConversationCursor | null
}

/** One conversation, alive in a page. */
export interface ThreadSession {
  store: ThreadStore
  stream: ThreadStream
  commands: ThreadCommands
  start(): Promise<void>
  stop(): void
}
