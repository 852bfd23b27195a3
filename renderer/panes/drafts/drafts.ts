/**
 * Files with changes that aren't saved. What was typed lies in the page database at once, and outlives the editor, the
 * window and the application.
 */
import { useSyncExternalStore } from 'react'
import { createStore, type StoreApi } from 'zustand/vanilla'
import { Sha256 } from '#core/records/fields.ts'
import { late, z } from '#core/schema.ts'
import type { Codec } from '#renderer/foundation/kept/binding.ts'
import { mergeTexts } from '#renderer/foundation/kept/mergeTexts.ts'
import { flushRecord, keep, readRecordsWithPrefix, recordsOf } from '#renderer/foundation/kept/records.ts'

const SavedFile = late(() =>
  z.object({
    /** Of the file's text, when the change began. */
    baseRevision: Sha256,
    baseText: z.string(),
    text: z.string(),
  }),
)
export type EditorDraft = z.infer<typeof SavedFile>

interface DraftState {
  value: EditorDraft | null
}

export interface KeptDraft {
  key: string
  store: StoreApi<DraftState>
}

const isUnsaved = (draft: EditorDraft | null | undefined) => !!draft && draft.text !== draft.baseText

const isSame = (a: EditorDraft | null, b: EditorDraft | null) =>
  a === b || (!!a && !!b && a.text === b.text && a.baseRevision === b.baseRevision)

/** Another window may have the same file open. */
function restore({ value: mine }: DraftState, saved: EditorDraft | null, before: EditorDraft | null): DraftState {
  if (!mine || isSame(mine, before)) return { value: saved }
  if (!saved || saved.baseRevision !== mine.baseRevision) return { value: mine }
  return { value: { ...mine, text: mergeTexts(mine.text, saved.text, before?.text ?? mine.baseText) } }
}

/** Too much to be written down at every key. */
const HEAVY_CHARACTERS = 64 * 1024

const codec: Codec<DraftState, EditorDraft> = {
  parse: (value) => SavedFile.safeParse(value).data ?? false,
  encode: ({ value }) => value,
  restore,
  changed: (next, previous) => next.value !== previous.value,
  heavy: ({ value }) => (value?.text.length ?? 0) > HEAVY_CHARACTERS,
}

const drafts = new Map<string, KeptDraft>()
const listeners = new Set<() => void>()
let version = 0

function changed() {
  version++
  for (const listener of [...listeners]) listener()
}

function subscribe(listener: () => void) {
  listeners.add(listener)
  return () => void listeners.delete(listener)
}

const keyOf = (person: string | null, folder: string | null, path: string) =>
  `file-editor:${JSON.stringify([person, folder, path])}`

export function editorDraftStore(person: string | null, folder: string | null, path: string): KeptDraft {
  const key = keyOf(person, folder, path)
  const known = drafts.get(key)
  if (known) return known
  const draft = { key, store: createStore<DraftState>(() => ({ value: null })) }
  drafts.set(key, draft)
  draft.store.subscribe(changed)
  keep(draft.store, key, codec)
  return draft
}

export const isEditorDraftDirty = (person: string | null, folder: string | null, path: string): boolean =>
  isUnsaved(drafts.get(keyOf(person, folder, path))?.store.getState().value)

/** Answers whether the disk has forgotten it too. */
export async function discardEditorDraft(person: string | null, folder: string | null, path: string): Promise<boolean> {
  const draft = drafts.get(keyOf(person, folder, path))
  if (!draft) return true
  draft.store.setState({ value: null })
  return flushRecord(draft.key)
}

/** The files of a folder that somebody has changed and not saved, whether or not they have a tab. */
export async function unsavedFiles(person: string | null, folder: string | null): Promise<string[]> {
  const prefix = `${recordsOf(person, 'file-editor')}${JSON.stringify(folder)},`
  const records = await readRecordsWithPrefix(prefix).catch(() => [])
  const kept = records.filter(({ value }) => isUnsaved(SavedFile.safeParse(value).data)).map(({ key }) => key)
  // A long text is written down a moment later.
  const typed = [...drafts].filter(([key, { store }]) => key.startsWith(prefix) && isUnsaved(store.getState().value))
  const keys = new Set([...kept, ...typed.map(([key]) => key)])
  return [...keys].map((key) => {
    const [path] = JSON.parse(`[${key.slice(prefix.length)}`) as [string]
    // Who counts what is unsaved knows only the drafts that have a store.
    editorDraftStore(person, folder, path)
    return path
  })
}

// Whose folder it is ------------------------------------------------------------------------------------------------------

/** By conversation: where its editor works. Null is that of a window without one. */
const folders = new Map<string, string>()
let lastFolder: string | null = null

export function rememberReadThreadWorkspace(readThread: string | null, folder: string | null): void {
  lastFolder = folder
  if (readThread === null || folder === null || folders.get(readThread) === folder) return
  folders.set(readThread, folder)
  changed()
}

/** The folder under which the drafts of that conversation lie. */
export const draftFolder = (folder: string | null, readThread: string | null): string | null =>
  readThread === null ? (folder ?? lastFolder) : (folders.get(readThread) ?? folder)

export interface DraftsPlace {
  person: string | null
  folder: string | null
  /** Of a shared conversation; its files lie elsewhere. */
  conversationId: string | null
  readThread: string | null
}

export function editorDraftCounts(tabs: readonly string[], place: DraftsPlace) {
  const folder = draftFolder(place.folder, place.readThread)
  const isDirty = (path: string) => isEditorDraftDirty(place.person, folder, path)
  return { openCount: tabs.length, dirtyCount: place.conversationId === null ? tabs.filter(isDirty).length : 0 }
}

export function useEditorDraftCounts(tabs: readonly string[], place: DraftsPlace) {
  useSyncExternalStore(subscribe, () => version)
  return editorDraftCounts(tabs, place)
}
