/** Projects of the person's account: conversations about one goal, what the agent should know there, and who takes part. */
import {
  flagOrFalse,
  lenient,
  orElse,
  orNull,
  read,
  record,
  someWords,
  words,
  wordsOrEmpty,
  wordsOrNull,
} from '#core/records/open.ts'
import { encodePathSegment } from '#core/routes/allowed.ts'
import { late, z } from '#core/schema.ts'
import { newOperationKey } from '#renderer/foundation/thread/commands/frame.ts'
import type { OperationKey } from '#renderer/foundation/thread/types.ts'
import { invalidRefusal, platformCall, type PlatformHost, type PlatformRefusal, type PlatformResult } from './call.ts'
import { readTimestamp } from './records.ts'

/**
 * Counted without trimming, whereas a note is trimmed before PROJECT_NOTE_MAX is applied.
 */
export const PROJECT_INSTRUCTIONS_MAX = 8192
export const PROJECT_NOTE_MAX = 2000

const time = late(() => wordsOrNull.transform(readTimestamp))
/**
 * The constant type parameter keeps the words literal, so a usual word that isn't in the list
 * fails to compile. The cast only gets it past the type of `orElse`.
 */
const oneOf = <const Words extends readonly [string, ...string[]]>(all: Words, usual: Words[number]) =>
  orElse(z.enum(all), usual as never)
/**
 * For lists that an answer can do without: the fallback is an empty one.
 */
const some = <Schema extends z.ZodType>(schema: Schema) => orElse(lenient(schema), [])

export const ProjectRole = z.enum(['owner', 'member'])
export type ProjectRole = z.infer<typeof ProjectRole>

/**
 * Only `id` and `name` have no fallback. Texts fall back to empty ones, so readers can't tell an
 * empty description from a missing one.
 */
export const Project = record(() => ({
  id: someWords,
  name: someWords,
  ...{ description: wordsOrEmpty, instructions: wordsOrEmpty },
  ...{ defaultRepoProvider: wordsOrEmpty, defaultRepo: wordsOrEmpty, defaultBranch: wordsOrEmpty },
  /** The version that a change is made to. */
  updatedAt: time,
}))
export type Project = z.output<typeof Project>

/**
 * The time comes under several names. `at` is the first that gives one, in the order `updated_at`,
 * `updatedAt`, `created_at`: a conversation with only the last is placed by when it was created.
 */
const ProjectThread = late(() =>
  record(() => ({
    ...{ id: someWords, title: wordsOrEmpty, preview: wordsOrEmpty },
    ...{ updated_at: time, updatedAt: time, created_at: time },
  })).transform(({ id, title, preview, updated_at, updatedAt, created_at }) => ({
    ...{ id, title, preview, at: updated_at ?? updatedAt ?? created_at },
  })),
)
export type ProjectThread = z.output<typeof ProjectThread>

const ProjectRunSummary = record(() => ({
  ...{ id: someWords, title: wordsOrEmpty, summary: wordsOrEmpty, updatedAt: time },
}))

const ProjectMemoryNote = record(() => ({ id: someWords, content: words }))

/**
 * Without a known role or a readable project there is no detail at all, while the lists have
 * fallbacks.
 */
const ProjectDetail = record(() => ({
  role: ProjectRole,
  project: Project,
  threads: some(ProjectThread),
  runSummaries: some(ProjectRunSummary),
  notes: some(ProjectMemoryNote),
}))
export type ProjectDetail = z.output<typeof ProjectDetail>

const ProjectFile = record(() => ({ id: someWords, name: someWords }))
export type ProjectFile = z.output<typeof ProjectFile>

export const ProjectPerson = record(() => ({ userId: someWords, displayName: wordsOrEmpty }))
export type ProjectPerson = z.output<typeof ProjectPerson>

const ProjectInvitation = record(() => ({
  id: someWords,
  status: oneOf(['pending', 'accepted', 'revoked', 'expired'], 'pending'),
}))

/**
 * Less than a Project: it has an owner's text but no instructions and no `updatedAt`, so it can't
 * be handed to saveProjectInstructions.
 */
const SharedProject = record(() => ({
  ...{ id: someWords, name: someWords, description: wordsOrEmpty, owner: wordsOrEmpty },
}))
export type SharedProject = z.output<typeof SharedProject>

const ProgramExecution = record(() => ({
  /** Why it didn't work the last time. */
  reason: wordsOrEmpty,
  trigger: oneOf(['manual', 'schedule', 'event'], 'manual'),
  schedule: orNull(record(() => ({ cron: words, timezone: orElse(words, 'UTC') }))),
  nextRunAt: time,
}))

/**
 * `status` takes any words, unlike the trigger's fixed list, so code that compares it must expect
 * unknown ones. The values in `definition` are unchecked and have to be narrowed before use.
 */
const ProjectProgram = record(() => ({
  ...{ id: someWords, name: wordsOrEmpty },
  status: orElse(words, 'draft'),
  reviewRequired: flagOrFalse,
  definition: orElse(z.record(z.string(), z.unknown()), {}),
  execution: orNull(ProgramExecution),
}))
export type ProjectProgram = z.output<typeof ProjectProgram>

// Calls ------------------------------------------------------------------------------------------------------------------

const all = '/api/projects'
export const projectPath = (id: string, rest = ''): string => `${all}/${encodePathSegment(id)}${rest}`

/**
 * Trims first and measures then, so '   ' fails a least length of 1, and the trimmed text is what
 * gets sent.
 */
const trimmed = (least: number, most: number) => z.string().trim().min(least).max(most)

const CreateBody = late(() =>
  z.strictObject({
    name: trimmed(1, 80),
    description: trimmed(0, 280).optional(),
    operationKey: z.string().min(8).max(128).optional(),
  }),
)
/**
 * Each key is optional, and one that is left out isn't sent. The instructions aren't trimmed:
 * saveProjectInstructions later compares them exactly with what the platform holds.
 */
const ChangeBody = late(() =>
  z.strictObject({
    name: trimmed(1, 80).optional(),
    instructions: z.string().max(PROJECT_INSTRUCTIONS_MAX).optional(),
    expectedUpdatedAt: z.string().optional(),
  }),
)
const NoteText = late(() => trimmed(1, PROJECT_NOTE_MAX))

const One = record(() => ({ project: Project }))

/** Reads a list under its name. */
async function listed<One extends z.ZodType>(
  host: PlatformHost,
  [path, name]: [string, string],
  one: One,
): Promise<PlatformResult<z.output<One>[]>> {
  // The schema is built per call because its key is the list's name. That key is only known as a
  // string, hence the cast below.
  const answer = await platformCall(
    host,
    'GET',
    path,
    record(() => ({ [name]: some(one) })),
  )
  return answer.ok ? { ok: true, value: answer.value[name] as z.output<One>[] } : answer
}

export const listProjects = (host: PlatformHost) => listed(host, [all, 'projects'], Project)

/**
 * Gives an object with `sharedProjects`, not the bare list that the calls through `listed` give.
 */
export const listProjectInvitations = (host: PlatformHost) =>
  platformCall(
    host,
    'GET',
    '/api/project-invitations',
    record(() => ({ sharedProjects: some(SharedProject) })),
  )

export const loadProject = (host: PlatformHost, id: string) => platformCall(host, 'GET', projectPath(id), ProjectDetail)

export const listProjectFiles = (host: PlatformHost, id: string) =>
  listed(host, [projectPath(id, '/files'), 'files'], ProjectFile)

export const listProjectPrograms = (host: PlatformHost, id: string) =>
  listed(host, [projectPath(id, '/programs'), 'programs'], ProjectProgram)

/**
 * Keeps two cases apart: null for invitations that weren't given, and an empty list for none, or
 * for a value that can't be read as a list.
 */
const People = record(() => ({
  people: some(ProjectPerson),
  /** Null for whoever may not see them. */
  invitations: orNull(z.unknown()).transform((value) =>
    value === null || value === undefined ? null : (read(lenient(ProjectInvitation), value) ?? []),
  ),
}))
export type ProjectPeople = z.output<typeof People>

export const loadProjectPeople = (host: PlatformHost, id: string) =>
  platformCall(host, 'GET', projectPath(id, '/people'), People)

/**
 * Sends the trimmed text. Empty or overlong text is refused without a request, which createProject
 * relies on when it checks the context by the same schema.
 */
export async function addProjectNote(host: PlatformHost, id: string, text: string) {
  const content = read(NoteText, text)
  if (content === null) return invalidRefusal
  const Saved = record(() => ({ memory: ProjectMemoryNote }))
  return platformCall(host, 'POST', projectPath(id, '/memory/notes'), Saved, { body: { kind: 'fact', content } })
}

export interface NewProject {
  name: string
  /**
   * Sent as the project's description, and left out when blank.
   */
  goal?: string
  /** A note that it begins with. */
  context?: string
}

/** `contextSaved` is null without a context. A project whose context was refused is there all the same. */
export async function createProject(
  host: PlatformHost,
  { name, goal, context = '' }: NewProject,
  operationKey: OperationKey = newOperationKey(),
) {
  const body = read(CreateBody, {
    ...{ name, operationKey },
    ...(goal?.trim() && { description: goal }),
  })
  const hasContext = context.trim() !== ''
  // The context is checked before the project is made. Otherwise one of 2001 characters would be
  // refused only afterwards, with the project already there.
  if (!body || (hasContext && read(NoteText, context) === null)) return invalidRefusal
  const made = await platformCall(host, 'POST', all, One, { body, operationKey })
  if (!made.ok) return made
  const { project } = made.value
  // A second request, since it needs the new project's id. If it fails the result is still ok,
  // with `contextSaved` false, so callers have to look at that too. The operation key covers only
  // the project and not this note.
  const contextSaved = hasContext ? (await addProjectNote(host, project.id, context)).ok : null
  return { ok: true, value: { project, contextSaved } } as const
}

/**
 * Sends only the given changes. Without `expectedUpdatedAt` the request names no version, so
 * callers who care about changes in between have to pass it.
 */
export async function updateProject(host: PlatformHost, id: string, changes: z.input<typeof ChangeBody>) {
  const body = read(ChangeBody, changes)
  if (!body) return invalidRefusal
  const answer = await platformCall(host, 'PATCH', projectPath(id), One, { body })
  return answer.ok ? ({ ok: true, value: answer.value.project } as const) : answer
}

export type SavedInstructions =
  | { kind: 'saved'; project: Project }
  /** Somebody has saved others meanwhile. */
  | { kind: 'changed'; latest: ProjectDetail; refusal: PlatformRefusal }
  | { kind: 'refused'; refusal: PlatformRefusal }

/**
 * Saves against the version that the person was editing, so pass the detail the editor was opened
 * with and not a fresher one. A conflict loads the project again to find out what happened: the
 * same text there counts as saved, another one comes back for the person to decide.
 */
export async function saveProjectInstructions(
  host: PlatformHost,
  { project: { id, updatedAt } }: Pick<ProjectDetail, 'project'>,
  instructions: string,
): Promise<SavedInstructions> {
  // Without a known time the key is left out, and the save then names no version.
  const version = updatedAt === null ? {} : { expectedUpdatedAt: updatedAt }
  const saved = await updateProject(host, id, { instructions, ...version })
  if (saved.ok) return { kind: 'saved', project: saved.value }
  const { refusal } = saved
  // Only a conflict is worth a second look. If that load fails as well, the first refusal is what
  // the caller gets, since it tells why nothing was saved.
  const latest = refusal.status === 409 ? await loadProject(host, id) : null
  if (!latest?.ok) return { kind: 'refused', refusal }
  const { project } = latest.value
  // They were saved before, and only the answer was lost.
  if (project.instructions === instructions) return { kind: 'saved', project }
  // Says only that the latest instructions differ from those being saved, not that the
  // instructions were what changed meanwhile. Trying again needs the `updatedAt` in `latest`, as
  // the old one has been refused.
  return { kind: 'changed', latest: latest.value, refusal }
}
