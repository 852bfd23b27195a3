/**
 * An open file: what stands on disk, what the person has made of it, and how the two come together. What is typed is a
 * draft in the page's database at once; the editor shows the draft, else the disk. A save says which version it began
 * with, so it never replaces one that nobody here has seen.
 */
import { createStore, type StoreApi } from 'zustand/vanilla'
import { ask } from '#renderer/foundation/failure/ask.ts'
import { flushRecord } from '#renderer/foundation/kept/records.ts'
import type { WorkspaceFileContent } from '#renderer/foundation/state/shared/files.ts'
import { canWriteWorkspaceFiles, workspaceFileWriteQuery } from '#renderer/foundation/workspace/files.ts'
import { type EditorDraft, editorDraftStore } from '#renderer/panes/drafts/drafts.ts'
import { type DiskFile, fileOf, isTooLongToEdit, type TextFile } from './kinds.ts'
import { type EditorPlace, readEditorFile } from './place.ts'

export type EditorSaveStatus = 'saving' | 'saved' | 'failed' | 'conflict' | 'unconfirmed'
type Written = Exclude<EditorSaveStatus, 'saving'>
/** "noop": there was nothing to save, or the person has to decide something first. */
export type SaveResult = Written | 'noop'

type TextOnDisk = Extract<DiskFile, TextFile>
/** A version that a draft can be based on. */
export type Version = TextOnDisk & { revision: string }
/** What can be decided about. It may be no text any more, or too long a one. */
type Rival = DiskFile & { revision: string }

export interface EditorFileState {
  /** Null until it was read. */
  disk: DiskFile | 'failed' | null
  status: EditorSaveStatus | null
  /** Read to settle a conflict: the person decides which version stays. */
  rival: Rival | null
  /** Somebody has changed the file while the person was writing. */
  external: Version | null
  /** Nothing of this name is there any more. */
  isGone: boolean
  /** What is typed here outlives the page. */
  keepsDrafts: boolean
}

const unread: EditorFileState = {
  disk: null,
  status: null,
  rival: null,
  external: null,
  isGone: false,
  keepsDrafts: true,
}
const settled = { rival: null, external: null, isGone: false }

/** Where the cursor stands, for the foot of the pane. */
export interface Spot {
  line: number
  column: number
  indent: { kind: 'spaces' | 'tabs'; size: number }
}

export interface OpenFile {
  /** The same for whoever opens this file of this folder. */
  readonly key: string
  readonly path: string
  /** Its tab was closed: how it was left is forgotten. */
  isClosed: boolean
  readonly state: StoreApi<EditorFileState>
  readonly draft: StoreApi<{ value: EditorDraft | null }>
  readonly spot: StoreApi<Spot>
  isDirty(): boolean
  /** What the editor shows; null while there is no text. */
  text(): string | null
  load(): Promise<void>
  /** Whether it still is what was read. */
  check(): Promise<void>
  edit(text: string): void
  save(): Promise<SaveResult>
  readLatestVersion(): Promise<void>
  /** The person's version stays, as a change of the one on disk. */
  keepOwn(): void
  /** The one on disk stays. False when it can't be read as a text. */
  revertToDisk(): Promise<boolean>
}

export const isVersion = (file: EditorFileState['disk']): file is Version =>
  file !== null && file !== 'failed' && file.kind === 'text' && !file.isCut && file.revision !== null

/** Of a very long text only the beginning comes back, but its revision names all of it. */
function wholeOf(file: DiskFile | null, written: { revision: string; text: string }): Version | null {
  if (isVersion(file)) return file
  const isWritten = file?.kind === 'text' && file.revision === written.revision && written.text.startsWith(file.text)
  return isWritten ? { ...file, ...written, isCut: false } : null
}

const isRival = (file: DiskFile | null): file is Rival => file !== null && file.revision !== null

const isUndecided = ({ status, rival, external }: EditorFileState) =>
  rival !== null || external !== null || status === 'conflict' || status === 'unconfirmed'

export function createOpenFile(where: () => EditorPlace, path: string, onSaved: () => void): OpenFile {
  const { person, folder } = where()
  const kept = editorDraftStore(person, folder, path)
  const state = createStore<EditorFileState>(() => unread)
  const spot = createStore<Spot>(() => ({ line: 1, column: 1, indent: { kind: 'spaces', size: 2 } }))
  const { getState: now, setState: set } = state
  const draft = () => kept.store.getState().value
  const setDraft = (value: EditorDraft | null) => kept.store.setState({ value })
  const isDirty = () => {
    const own = draft()
    return own !== null && own.text !== own.baseText
  }

  /** What stands on disk by now, and can't be compared with the person's text. It waits until they save. */
  let incomparable: string | null = null

  /** An answer that was asked for before the file was read, saved or taken anew is old news. */
  let generation = 0
  const begin = () => {
    generation++
    return isStill()
  }
  const isStill = () => {
    const own = generation
    return () => own === generation
  }

  const onDisk = (answer: WorkspaceFileContent | string) => (typeof answer === 'string' ? null : fileOf(path, answer))
  const versionOf = (answer: WorkspaceFileContent | string): Version | null => {
    const file = onDisk(answer)
    return isVersion(file) ? file : null
  }

  function text(): string | null {
    const { disk } = now()
    if (disk === null || disk === 'failed' || disk.kind !== 'text') return null
    return draft()?.text ?? disk.text
  }

  /** The editor must never see the disk without the draft that lies over it, be that an old or a new one. */
  function settle(disk: DiskFile, own: EditorDraft | null, status: EditorSaveStatus | null) {
    if (own) setDraft(own)
    set({ ...settled, disk, status })
    if (!own) setDraft(null)
  }

  async function load() {
    const isLatest = begin()
    // Trying again shows what stands there until it has worked.
    if (now().disk !== 'failed') set(unread)
    // It waits until what was left here is back.
    const keepsDrafts = await flushRecord(kept.key)
    const answer = await readEditorFile(where(), path)
    if (!isLatest()) return
    set({ keepsDrafts })
    const own = draft()
    if (!own || !isDirty()) {
      set({ disk: typeof answer === 'string' ? 'failed' : fileOf(path, answer) })
      return
    }
    const disk = versionOf(answer)
    if (!disk) {
      // Gone, or out of reach, or something else by now: what was written still shows.
      set({ disk: { kind: 'text', text: own.baseText, isCut: false, revision: own.baseRevision, size: null } })
    } else if (own.text === disk.text) settle(disk, null, 'saved')
    else if (own.baseRevision === disk.revision && own.baseText === disk.text) set({ disk })
    else set({ disk, rival: disk, status: 'conflict' })
  }

  async function check() {
    const { disk, status } = now()
    if (disk === 'failed') return load()
    if (disk === null || status === 'saving') return
    // Whatever the person had to decide went with their text.
    if (!isDirty() && isUndecided(now())) set({ ...settled, status: null })
    const isLatest = isStill()
    // As long as its name is the same, the rest needn't be read.
    const head = await readEditorFile(where(), path, 1)
    if (!isLatest()) return
    if (now().isGone !== (head === 'missing')) set({ isGone: head === 'missing' })
    if (typeof head === 'string') return
    const known = [disk, now().rival, now().external].map((version) => version?.revision)
    if (isDirty()) known.push(incomparable)
    if (head.revision !== null && known.includes(head.revision)) {
      if (head.revision === disk.revision && now().external) set({ external: null })
      return
    }
    const answer = await readEditorFile(where(), path)
    if (isLatest() && typeof answer !== 'string') meet(fileOf(path, answer))
  }

  /** Another version stands on disk. It shows at once, unless the person has written something meanwhile. */
  function meet(file: DiskFile) {
    const { disk, status } = now()
    if (!isDirty()) {
      if (file.revision === null && isVersion(disk) && 'text' in file && file.text === disk.text) return
      set({ ...settled, disk: file, status: status === 'saved' ? status : null })
    } else if (isVersion(file)) {
      if (file.text === text()) settle(file, null, 'saved')
      else set({ external: file })
    } else incomparable = file.revision
  }

  function edit(text: string) {
    const { disk, status } = now()
    if (!isVersion(disk)) return
    const base = draft() ?? { baseRevision: disk.revision, baseText: disk.text }
    // First, or the editor would see the disk without it, and put that back.
    setDraft(text === base.baseText ? null : { ...base, text })
    if (status === 'saved' || status === 'failed') set({ status: null })
  }

  async function write(): Promise<SaveResult> {
    const sent = draft()
    if (!sent || !isDirty() || now().rival) return 'noop'
    const place = where()
    const query = workspaceFileWriteQuery(place)
    if (!query || !canWriteWorkspaceFiles({ ...place, isShared: false })) return 'failed'
    begin()
    set({ status: 'saving' })
    const put = (expected_revision?: string) => {
      const body = { path, content: sent.text, encoding: 'utf-8' as const, expected_revision }
      return ask(place.api, 'PUT /v1/workspace/files', { query, body, expectedWorkspace: place.workspace })
    }
    let told = await put(sent.baseRevision)
    // Deleted meanwhile: then it is made anew, which the Engine does only where nothing stands.
    if (told.answer?.status === 409 && (await readEditorFile(where(), path, 1)) === 'missing') told = await put()
    const result = told.kind === 'done' ? await confirm(sent, told.body) : resultOf(told)
    if (result !== 'saved') set({ status: result })
    return result
  }

  const resultOf = ({ kind, answer }: { kind: string; answer: { status: number } | null }): Written =>
    answer?.status === 409 ? 'conflict' : kind === 'unknown' ? 'unconfirmed' : 'failed'

  /** Only what can be read again is saved. */
  async function confirm(sent: EditorDraft, written: { path: string; revision: string } | null): Promise<Written> {
    if (written?.path !== path) return 'unconfirmed'
    const { revision } = written
    const disk = wholeOf(onDisk(await readEditorFile(where(), path, null)), { revision, text: sent.text })
    if (!disk || disk.revision === sent.baseRevision) return 'unconfirmed'
    if (disk.revision === revision && disk.text !== sent.text) {
      set({ rival: disk })
      return 'conflict'
    }
    begin()
    const typed = text() ?? draft()?.text ?? sent.text
    const own = typed === sent.text ? null : { baseRevision: revision, baseText: sent.text, text: typed }
    settle({ ...disk, revision, text: sent.text }, own, own ? null : 'saved')
    void flushRecord(kept.key)
    onSaved()
    // Somebody, the agent for instance, has gone on from there already.
    if (disk.revision !== revision) meet(disk)
    return 'saved'
  }

  let saving: Promise<SaveResult> | null = null

  return {
    ...{ key: kept.key, path, isClosed: false, state, spot, isDirty, text, load, check, edit },
    draft: kept.store,
    save() {
      saving ??= write().finally(() => {
        saving = null
      })
      return saving
    },
    async readLatestVersion() {
      const isLatest = begin()
      const disk = onDisk(await readEditorFile(where(), path))
      if (!isLatest()) return
      if (!isRival(disk)) set({ status: 'unconfirmed' })
      else if (isVersion(disk) && disk.text === text()) settle(disk, null, 'saved')
      else set({ external: null, rival: disk, status: 'conflict' })
    },
    keepOwn() {
      const { rival } = now()
      const own = text()
      if (!rival || own === null) return
      const { revision } = rival
      const isLikeOurs = isVersion(rival) && !isTooLongToEdit(rival)
      // Else it counts as an empty text, so that one can go on writing in its place.
      const base = isLikeOurs ? rival : { kind: 'text' as const, text: '', isCut: false, revision, size: null }
      settle(base, { baseRevision: revision, baseText: base.text, text: own }, null)
    },
    async revertToDisk() {
      const isLatest = begin()
      const disk = onDisk(await readEditorFile(where(), path))
      // What can't come back as a text goes only for what the person was told of.
      if (!disk || !(isVersion(disk) || disk.revision === now().rival?.revision)) return false
      if (!isLatest()) return true
      settle(disk, null, null)
      void flushRecord(kept.key)
      return true
    },
  }
}
