/**
 * A project's room, as the platform answers it. One wrong entry makes an answer unreadable, and so does one that is about
 * another room, thread or person.
 */
import { count, lenient, read, record, someWords, words, wordsOrEmpty } from '#core/records/open.ts'
import { encodePathSegment } from '#core/routes/allowed.ts'
import { late, z } from '#core/schema.ts'
import { type Account, platformCall, type PlatformHost, type PlatformResult } from '#renderer/foundation/cloud/call.ts'
import { ProjectPerson, ProjectRole, projectPath } from '#renderer/foundation/cloud/projects.ts'

/**
 * The heart sign followed by the selector for its emoji form. Reactions are compared with this
 * exact two-unit string, so a bare U+2764 isn't counted as a heart.
 */
const HEART = '\u2764\uFE0F'

/**
 * The pattern is anchored at both ends and takes lower-case hex digits only; a longer id or one
 * with capitals makes the answer unreadable.
 */
export const MessageId = late(() => z.string().regex(/^pm_[0-9a-f]{32}$/))
/**
 * Checks the 8-4-4-4-12 shape in lower case, without looking at the version digits.
 */
export const Uuid = late(() => z.string().regex(/^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$/))

const MessageAuthor = record(() => ({
  ...{ kind: z.enum(['user', 'agent', 'system']), ref: someWords },
  /** Of agents, and of people who may have left. */
  name: wordsOrEmpty,
}))
type MessageAuthor = z.output<typeof MessageAuthor>

/**
 * Serves roots and replies alike. `isRootOf` tells them apart: a root has no `threadId` but has a
 * `thread`, while a reply names its root in `threadId`.
 */
const WorkroomMessage = record(() => ({
  ...{ id: MessageId, workroomId: words, threadId: MessageId.nullable(), author: MessageAuthor },
  ...{ body: words, createdAt: words },
  thread: record(() => ({ title: words, replyCount: count })).nullable(),
  reactions: z.array(record(() => ({ emoji: words, count, authors: z.array(MessageAuthor) }))),
}))
export type WorkroomMessage = z.output<typeof WorkroomMessage>

const Workroom = record(() => ({
  ...{ viewer: MessageAuthor, role: ProjectRole, people: z.array(ProjectPerson), workroomId: words },
  ...{ messages: z.array(WorkroomMessage), hasMore: z.boolean() },
}))
export type Workroom = z.output<typeof Workroom>

const RoomThread = record(() => ({ root: WorkroomMessage, replies: z.array(WorkroomMessage) }))
export type RoomThread = z.output<typeof RoomThread>

/**
 * `actorId` is null when nobody is waited for, and `matchedId` is null until an answer has come.
 * `revision` has to be sent back with the next change as `expectedRevision`.
 */
const ReplyWatch = record(() => ({
  watch: record(() => ({ actorId: someWords.nullable(), revision: count, matchedId: MessageId.nullable() })),
}))
export type ReplyWatch = z.output<typeof ReplyWatch>['watch']

/**
 * The literal type keeps entries about anything but room replies out of the list.
 */
const RoomNotification = record(() => ({
  ...{ id: Uuid, type: z.literal('room_reply'), state: z.enum(['read', 'unread']), createdAt: words },
  metadata: record(() => ({ projectId: Uuid, threadRootId: MessageId, messageId: MessageId })),
}))
export type RoomNotification = z.output<typeof RoomNotification>

/**
 * Gives the room id that answers are checked against: `AB-12` becomes `wr_ab12`. Lowering the case
 * matters, because the comparison is exact.
 */
export const workroomIdOf = (project: string): string => `wr_${project.toLowerCase().replaceAll('-', '')}`

/** The answer, if it is about what was asked for. */
const meant = <Value>(answer: PlatformResult<Value>, test: (value: Value) => boolean): PlatformResult<Value> =>
  answer.ok && !test(answer.value) ? { ok: false, refusal: { status: 200, code: 'unreadable', message: null } } : answer

/**
 * Takes the room first so that the result can be handed to `every`.
 */
const isRootOf = (room: string) => (message: WorkroomMessage) =>
  message.workroomId === room && message.threadId === null && message.thread !== null

/** With `before`, the page of what was said before that message. */
export async function loadRoomTimeline(host: PlatformHost, account: Account, project: string, before?: string | null) {
  // Null, undefined and an empty string all ask for the page without a cursor.
  const page = before ? `?before=${encodeURIComponent(before)}` : ''
  const answer = await platformCall(host, 'GET', projectPath(project, `/room${page}`), Workroom, account)
  const room = workroomIdOf(project)
  return meant(answer, ({ workroomId, viewer, messages }) => {
    // The viewer in the answer must be the account that asked, so a timeline made for somebody
    // else is refused even if the room is right. `every` is true for no messages, so an empty room
    // passes.
    const isForThem = viewer.kind === 'user' && viewer.ref === account.accountId
    return workroomId === room && isForThem && messages.every(isRootOf(room))
  })
}

/**
 * Only `root` is encoded. `rest` is appended as it is, so it must be a fixed piece of path that
 * starts with a slash.
 */
const threadPath = (project: string, root: string, rest = '') =>
  projectPath(project, `/room/threads/${encodePathSegment(root)}${rest}`)

/**
 * Beyond the shape, the root must be the message asked for and each reply must name it as its
 * thread. One reply from another thread turns the whole answer into a refusal; a thread without
 * replies passes.
 */
export async function loadRoomThread(host: PlatformHost, account: Account, project: string, id: string) {
  const answer = await platformCall(host, 'GET', threadPath(project, id), RoomThread, account)
  const room = workroomIdOf(project)
  return meant(
    answer,
    ({ root, replies }) =>
      root.id === id &&
      isRootOf(room)(root) &&
      replies.every(({ workroomId, threadId }) => workroomId === room && threadId === id),
  )
}

/** Reads for whom the person waits; with a change it becomes that. */
export async function roomReplyWatch(
  host: PlatformHost,
  account: Account,
  project: string,
  root: string,
  change?: { actorId: string | null; expectedRevision: number },
): Promise<PlatformResult<ReplyWatch>> {
  // Having a `change` at all decides between PUT and GET. `{ actorId: null, ... }` is still a
  // change: it ends the waiting and doesn't just read it.
  const path = threadPath(project, root, '/reply-watch')
  const options = { ...account, ...(change && { body: change }) }
  const answer = await platformCall(host, change ? 'PUT' : 'GET', path, ReplyWatch, options)
  // The platform wraps the watch in an object; callers get the inner part, and a refusal goes
  // through untouched.
  return answer.ok ? { ok: true, value: answer.value.watch } : answer
}

/**
 * `present` states the wanted end, not a toggle, so sending the same request twice asks for the
 * same thing. The whole changed message comes back and can take the place of the old one.
 */
export async function setRoomHeart(
  host: PlatformHost,
  account: Account,
  project: string,
  id: string,
  present: boolean,
): Promise<PlatformResult<WorkroomMessage>> {
  const path = projectPath(project, `/room/messages/${encodePathSegment(id)}/reactions`)
  const Changed = record(() => ({ message: WorkroomMessage }))
  const answer = await platformCall(host, 'POST', path, Changed, { ...account, body: { emoji: HEART, present } })
  // Compared by id and room only, without `isRootOf`, because a heart can be put on a reply as
  // well as on a root.
  const own = meant(answer, ({ message }) => message.id === id && message.workroomId === workroomIdOf(project))
  return own.ok ? { ok: true, value: own.value.message } : own
}

/** How many hearts it has, and whether one is the person's. */
export function heartsOf({ reactions }: WorkroomMessage, person: string): { count: number; isOwn: boolean } {
  // The number shown is the platform's `count`, not the length of `authors`. Without a heart entry
  // the result is 0 and false.
  const hearts = reactions.find(({ emoji }) => emoji === HEART)
  // The kind is compared too, so an agent whose `ref` equals the person's id doesn't count as
  // them.
  const isOwn = hearts?.authors.some(({ kind, ref }: MessageAuthor) => kind === 'user' && ref === person) ?? false
  return { count: hearts?.count ?? 0, isOwn }
}

export async function loadRoomNotifications(
  host: PlatformHost,
  account: Account,
): Promise<PlatformResult<RoomNotification[]>> {
  // The entries are left unknown at this step, so one of another kind doesn't make the whole
  // answer unreadable. They are held against `RoomNotification` only afterwards.
  const Listed = record(() => ({
    customerOperations: record(() => ({ notifications: z.array(z.unknown()) })),
  }))
  const answer = await platformCall(host, 'GET', '/api/customer-operations', Listed, account)
  if (!answer.ok) return answer
  // A list that can't be read at all becomes an empty one, still with `ok: true`; only a refused
  // call counts as a failure.
  return { ok: true, value: read(lenient(RoomNotification), answer.value.customerOperations.notifications) ?? [] }
}
