/** What conversations have made, in one list: the newest first, and then what is wanted of it. */
import type { MadeFile } from '#core/engine/artifacts.ts'
import { type ArtifactFileKind, artifactKindForPath } from '#core/files/artifactKinds.ts'
import type { KeptArtifact } from '#renderer/foundation/cloud/artifacts.ts'
import { timeOf } from '#renderer/foundation/state/list/order.ts'
import { fileBaseName } from '#renderer/foundation/thread/tools.ts'
import type { ArtifactKind } from '#renderer/kit/styled/references/ArtifactCard.tsx'
import { type ArtifactItem, fileArtifactId } from '#renderer/panes/artifacts/model/artifacts.ts'

/** Every list of kinds follows this order. */
export const ARTIFACT_KINDS: readonly ArtifactKind[] = [
  ...(['pull-request', 'branch', 'document', 'report', 'preview', 'file'] as const),
]

/** Those of files, which the Engine can list. */
export const FILE_KINDS: readonly ArtifactKind[] = ['document', 'report', 'preview'] satisfies ArtifactFileKind[]

export interface MadeItem extends ArtifactItem {
  /** The conversation that it comes from, and its name. */
  thread: string
  session: string | null
  /** Somebody else's conversation has made it. */
  isShared?: boolean
}

export interface PlacedItem extends MadeItem {
  /** When somebody did something with it last; 0 where nobody knows. */
  at: number
  atWhat: 'opened' | 'edited'
}

/** Named by its whole path: a conversation may have made one of the same name in another folder. */
export const itemOfFile = ({ thread_id: thread, title, folder, path, changed_at: editedAt }: MadeFile): MadeItem => ({
  ...{ id: fileArtifactId(thread, `${folder.replace(/\/$/, '')}/${path}`), kind: artifactKindForPath(path) ?? 'file' },
  ...{ title: fileBaseName(path), detail: path, target: { path, madeIn: folder }, editedAt },
  ...{ thread, session: title ?? null },
})

/** Its conversation goes by the id of the run. */
export const itemOfKept = ({
  id,
  runId,
  name,
  source,
  runTitle,
  createdAt,
  executionBinding,
}: KeptArtifact): MadeItem => ({
  ...{ id: `kept:${id}`, kind: artifactKindForPath(source?.path ?? name) ?? 'file', title: name },
  ...{
    detail: source?.path ?? runTitle ?? null,
    editedAt: createdAt ?? null,
    thread: runId,
    session: runTitle ?? null,
  },
  target: { kept: executionBinding ? { runId, artifactId: id, executionBinding } : null },
})

export function mergeArtifactItems(
  lists: readonly (readonly MadeItem[])[],
  opened: Readonly<Record<string, string>>,
): PlacedItem[] {
  const items = new Map(lists.flat().map((item) => [item.id, item]))
  return [...items.values()]
    .map((item): PlacedItem => {
      const [openedAt, editedAt] = [timeOf(opened[item.id]), timeOf(item.editedAt)]
      return { ...item, at: Math.max(openedAt, editedAt), atWhat: openedAt > editedAt ? 'opened' : 'edited' }
    })
    .sort((a, b) => b.at - a.at || a.title.localeCompare(b.title))
}

export interface ArtifactFilter {
  query: string
  /** None: every kind. */
  kinds: ReadonlySet<ArtifactKind>
  /** Whose they are. */
  scope?: ArtifactScope
}

export const artifactScopes = ['all', 'yours', 'shared'] as const
export type ArtifactScope = (typeof artifactScopes)[number]

export function filterArtifactItems(
  items: readonly PlacedItem[],
  { query, kinds, scope = 'all' }: ArtifactFilter,
): PlacedItem[] {
  const words = query.toLocaleLowerCase().split(/\s+/).filter(Boolean)
  return items.filter(({ kind, title, detail, session, isShared = false }) => {
    if (scope !== 'all' && isShared !== (scope === 'shared')) return false
    const text = [title, detail, session].join(' ').toLocaleLowerCase()
    return (kinds.size === 0 || kinds.has(kind)) && words.every((word) => text.includes(word))
  })
}
