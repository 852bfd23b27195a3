/** Everything that a conversation has made, in one list: its plan, what its agents have published, and its files. */
import { artifactKindForPath } from '#core/files/artifactKinds.ts'
import type { KeptArtifactRef } from '#core/records/files.ts'
import { isRecord } from '#core/records/open.ts'
import { itemMediaRefs, type MediaRef } from '#renderer/content/media/refs.ts'
import { workspaceRelativePath } from '#renderer/foundation/page/workspaceRelativePath.ts'
import { isOnlyText } from '#renderer/foundation/state/conversations/pace.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { fileBaseName } from '#renderer/foundation/thread/tools.ts'
import type { ThreadAgent, ThreadState, ToolEntry } from '#renderer/foundation/thread/types.ts'
import type { ArtifactKind } from '#renderer/kit/styled/references/ArtifactCard.tsx'
import type { ThreadPlan } from '#renderer/panes/overview/plan/planArtifact.ts'
import { namedArtifactKind } from './kinds.ts'
import { planMarkdown } from './plan.ts'
import { pathsOf } from './strip.ts'

export interface ArtifactItem {
  /** The same as long as the conversation lasts. */
  id: string
  kind: ArtifactKind
  title: string
  /** Where it is: a path, or a repository. */
  detail: string | null
  /** Where it leads. A text has no file behind it, and a picture that a tool has returned lies with its turn. */
  target: MadeFile | { url: string } | { branch: string } | { text: string } | ReturnedPicture | KeptFile
  editedAt: string | null
}

/** The platform has it, wherever it was made. */
export interface KeptFile {
  /** Null: it can't be given out. */
  kept: KeptArtifactRef | null
}

interface MadeFile {
  path: string
  /** The folder that its path begins in, if that may not be the conversation's any more. */
  madeIn?: string
}

export interface ReturnedPicture {
  picture: MediaRef
  thread: string
  turn: string
}

export const fileArtifactId = (threadId: string, path: string): string => `${threadId}:file:${path}`

function published(
  threadId: string,
  { dispatch, title, endedAt, lastAt, startedAt }: ThreadAgent,
): ArtifactItem | null {
  if (!dispatch) return null
  const { pr, branch } = dispatch
  const detail = dispatch.repository ?? null
  const editedAt = endedAt ?? lastAt ?? startedAt
  if (pr?.url && /^https:\/\//i.test(pr.url)) {
    const name = pr.title ?? dispatch.title ?? title
    const more = { kind: 'pull-request', detail, target: { url: pr.url }, editedAt } as const
    return name ? { id: `${threadId}:pr:${pr.url}`, title: name, ...more } : null
  }
  if (!branch) return null
  const id = `${threadId}:branch:${detail ?? ''}:${branch}`
  return { id, kind: 'branch', title: branch, detail, target: { branch }, editedAt }
}

function picturesOf(thread: string, call: ToolEntry): ArtifactItem[] {
  const pictures = itemMediaRefs(call.item).filter(({ id }) => id?.startsWith('art_image_'))
  return pictures.map((picture) => ({
    ...{ id: `${thread}:media:${picture.id}`, kind: 'preview', title: translate('media.tool_image'), detail: null },
    ...{ target: { picture, thread, turn: call.item.turn_id }, editedAt: timeOf(call) },
  }))
}

const timeOf = ({ item }: ToolEntry) => item.ended_at ?? item.started_at ?? null

/** Files that a turn says it has made. */
const declared = (value: unknown) =>
  (Array.isArray(value) ? value : []).filter(isRecord).flatMap(({ kind, change, path, content_type }) => {
    const isFile = kind === 'file' && change !== 'deleted' && typeof path === 'string' && path.trim() !== ''
    return isFile ? [{ path: path as string, type: typeof content_type === 'string' ? content_type : undefined }] : []
  })

export function collectConversationArtifacts(
  state: ThreadState,
  folder: string | null,
  plan: ThreadPlan | null,
): ArtifactItem[] {
  const { threadId, agents, entries, turns } = state
  const list: ArtifactItem[] = []
  const files = new Map<string, ArtifactItem>()
  const places = new Map<string, string | null>()
  /** The same few files are named again and again. */
  function placeOf(path: string): string | null {
    if (!places.has(path)) places.set(path, workspaceRelativePath(path, folder))
    return places.get(path)!
  }

  if (plan) {
    const title = plan.title ?? translate('plan.artifact')
    const target = { text: planMarkdown(plan) }
    list.push({ id: `${threadId}:plan`, kind: 'document', title, detail: 'plan.md', target, editedAt: null })
  }

  const covered = new Set<string>()
  for (const agent of agents.values()) {
    const result = published(threadId, agent)
    if (!result) continue
    list.push(result)
    for (const { path } of agent.dispatch?.changes ?? []) covered.add(placeOf(path) ?? path)
  }

  function addFile(path: string, kind: ArtifactKind | null, editedAt: string | null) {
    if (!kind || files.has(path) || covered.has(path)) return
    const id = fileArtifactId(threadId, path)
    files.set(path, { id, kind, title: fileBaseName(path), detail: path, target: { path }, editedAt })
  }

  const calls = entries.all.filter((entry) => entry.kind === 'tool')
  for (const call of calls) {
    const { changed } = pathsOf(call)
    if (!changed) continue
    const path = placeOf(changed) ?? changed
    const known = files.get(path)
    if (known) files.set(path, { ...known, editedAt: timeOf(call) })
    else addFile(path, artifactKindForPath(path), timeOf(call))
  }
  for (const call of calls.toReversed()) {
    for (const named of pathsOf(call).named) {
      const path = placeOf(named)
      if (path) addFile(path, namedArtifactKind(path), timeOf(call))
    }
  }
  for (const { artifacts } of turns.values()) {
    for (const { path: named, type } of declared(artifacts)) {
      const path = placeOf(named)
      if (path) addFile(path, namedArtifactKind(path, type), null)
    }
  }
  // They may be many, and come after what was written.
  const pictures = new Map<string, ArtifactItem>()
  for (const picture of calls.toReversed().flatMap((call) => picturesOf(threadId, call))) {
    if (!pictures.has(picture.id)) pictures.set(picture.id, picture)
  }
  return [...list, ...files.values(), ...pictures.values()]
}

/** Nothing is collected anew while a reply merely grows. */
export function createArtifactsReader(folder: string | null, plan: ThreadPlan | null) {
  let seen: ThreadState | null = null
  let list: readonly ArtifactItem[] = []
  return (state: ThreadState): readonly ArtifactItem[] => {
    if (state !== seen && !(seen && isOnlyText(state, seen))) list = collectConversationArtifacts(state, folder, plan)
    seen = state
    return list
  }
}

/** A file as its id names it: by its path in the folder, or by the whole one. */
function fileOfId(id: string | null, folder: string | null): { thread: string; path: string } | null {
  const [, thread, path] = /^([^:]*):file:(.+)$/s.exec(id ?? '') ?? []
  return thread !== undefined && path ? { thread, path: workspaceRelativePath(path, folder) ?? path } : null
}

const isAt =
  (path: string) =>
  ({ target }: ArtifactItem) =>
    'path' in target && target.path === path

/** With the one that was asked for, also when no call names it: a command has made it. */
export function withAskedArtifact(
  list: readonly ArtifactItem[],
  wanted: string | null,
  { threadId, folder }: { threadId: string; folder: string | null },
): readonly ArtifactItem[] {
  const asked = fileOfId(wanted, folder)
  if (asked?.thread !== threadId || list.some(isAt(asked.path))) return list
  const { path } = asked
  const kind = namedArtifactKind(path) ?? 'file'
  const id = fileArtifactId(threadId, path)
  return [...list, { id, kind, title: fileBaseName(path), detail: path, target: { path }, editedAt: null }]
}

/** The one that was asked for, else the first. */
export function resolveSelectedArtifact(
  list: readonly ArtifactItem[],
  id: string | null,
  folder: string | null,
): ArtifactItem | null {
  const asked = fileOfId(id, folder)
  return list.find((artifact) => artifact.id === id) ?? (asked && list.find(isAt(asked.path))) ?? list[0] ?? null
}
