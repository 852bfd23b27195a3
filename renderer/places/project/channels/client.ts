/** Private chats elsewhere that belong to the person, and the work of a project that each of them opens. */
import { orElse, read, record, someWords, words, wordsOrNone } from '#core/records/open.ts'
import { encodePathSegment } from '#core/routes/allowed.ts'
import { late, z } from '#core/schema.ts'
import {
  type CallOptions,
  invalidRefusal,
  platformCall,
  type PlatformHost,
  type PlatformResult,
} from '#renderer/foundation/cloud/call.ts'
import { projectPath } from '#renderer/foundation/cloud/projects.ts'
import { SharedThreadInfo } from '#renderer/foundation/wire/platform.ts'
import { MessageId, Uuid } from '#renderer/places/project/room/client.ts'

type Person = Required<Pick<CallOptions, 'accountId'>>

const agentId = () => z.string().min(1).max(200)

const ChannelWorkDestination = record(() => ({
  channel: z.enum(['slack', 'telegram']),
  ...{ linkId: Uuid, actorId: someWords, botUsername: words, workspaceLabel: words.nullish() },
  ...{ agentId: agentId(), agentName: words, projectId: Uuid.nullish() },
}))
export type ChannelWorkDestination = z.output<typeof ChannelWorkDestination>

const targetFields = () => ({
  ...{ projectId: Uuid, rootId: MessageId, runId: Uuid, threadId: Uuid, agentId: agentId() },
})
const ChannelWorkTarget = late(() => z.object(targetFields()))
export type ChannelWorkTarget = z.output<typeof ChannelWorkTarget>

const ChannelWorkSelection = late(() =>
  z
    .object({
      configurationRevision: z.int().min(0),
      selectionId: Uuid.nullable(),
      work: z.object({ ...targetFields(), status: words }).nullable(),
      command: words.nullable(),
    })
    .refine(({ work, selectionId, command }) =>
      work ? selectionId !== null && command === `open-work ${selectionId}` : command === null,
    ),
)
export type ChannelWorkSelection = z.output<typeof ChannelWorkSelection>

const ProjectRun = record(() => ({
  run: record(() => ({
    id: Uuid,
    ...{ projectId: z.union([Uuid, z.literal('')]).nullish(), threadId: z.union([Uuid, z.literal('')]).nullish() },
    ...{ agentId: wordsOrNone, title: orElse(words.nullable(), ''), updatedAt: wordsOrNone },
  })),
}))

/** Under which thread of the room each run works. */
export async function loadRoomSessions(
  host: PlatformHost,
  person: Person,
  project: string,
): Promise<PlatformResult<Record<string, string>>> {
  const Sessions = record(() => ({ sessions: record(() => ({ threads: z.record(MessageId, Uuid) })) }))
  const answer = await platformCall(host, 'GET', projectPath(project, '/room/sessions'), Sessions, person)
  return answer.ok ? { ok: true, value: answer.value.sessions.threads } : answer
}

export const loadRun = (host: PlatformHost, person: Person, id: string) =>
  platformCall(host, 'GET', `/api/runs/${encodePathSegment(id)}`, ProjectRun, person)

export const loadCloudThread = (host: PlatformHost, person: Person, id: string) =>
  platformCall(host, 'GET', `/v1/threads/${encodePathSegment(id)}`, SharedThreadInfo, person)

export async function loadWorkDestinations(
  host: PlatformHost,
  person: Person,
): Promise<PlatformResult<ChannelWorkDestination[]>> {
  const Listed = record(() => ({ destinations: z.array(ChannelWorkDestination) }))
  const path = '/api/integrations/channels/work-destinations'
  const answer = await platformCall(host, 'GET', path, Listed, person)
  return answer.ok ? { ok: true, value: answer.value.destinations } : answer
}

const workPath = ({ channel, linkId }: ChannelWorkDestination) =>
  `/api/integrations/channels/${channel}/connect/${encodePathSegment(linkId)}/work`

export const loadChannelWork = (host: PlatformHost, person: Person, destination: ChannelWorkDestination) =>
  platformCall(host, 'GET', workPath(destination), ChannelWorkSelection, person)

/** Replaces `current`, and is refused when that isn't what holds any more. Null: no work. */
export async function selectChannelWork(
  host: PlatformHost,
  person: Person,
  destination: ChannelWorkDestination,
  current: ChannelWorkSelection,
  target: ChannelWorkTarget | null,
): Promise<PlatformResult<ChannelWorkSelection>> {
  if (target && !read(ChannelWorkTarget, target)) return invalidRefusal
  const { configurationRevision, selectionId: previousSelectionId } = current
  const body = { configurationRevision, previousSelectionId, target }
  return platformCall(host, 'PUT', workPath(destination), ChannelWorkSelection, { ...person, body })
}

const same =
  <Thing extends object>(names: readonly (keyof Thing)[]) =>
  (one: Thing, other: Thing) =>
    names.every((name) => (one[name] ?? null) === (other[name] ?? null))

export const sameDestination = same<ChannelWorkDestination>(['channel', 'linkId', 'actorId', 'agentId', 'projectId'])
const sameTarget = same<ChannelWorkTarget>(['projectId', 'rootId', 'runId', 'threadId', 'agentId'])
export const sameWork = (one: ChannelWorkTarget | null, other: ChannelWorkTarget | null): boolean =>
  one === null || other === null ? one === other : sameTarget(one, other)
export const sameSelection = (one: ChannelWorkSelection, other: ChannelWorkSelection): boolean =>
  one.configurationRevision === other.configurationRevision &&
  one.selectionId === other.selectionId &&
  sameWork(one.work, other.work)
