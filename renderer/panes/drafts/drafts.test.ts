/*
 * Holds the drafts and the editor's tabs to their rules. The draft tests type through the stores
 * or write records by hand, then look at the store, the record and the counts, flushing first
 * wherever the disk is asked. The tab tests hand lists of open tabs to reconcileEditorTabs one
 * after another, and each answer depends on what the calls before it left in that scope. Drafts
 * and scopes live in module-wide maps, so tests keep apart by folder or by scope name.
 */
import { describe, expect, it } from 'vitest'
import { flushRecords, readRecord, writeRecord } from '#renderer/foundation/kept/records.ts'
import {
  discardEditorDraft,
  draftFolder,
  editorDraftCounts,
  editorDraftStore,
  rememberReadThreadWorkspace,
  unsavedFiles,
} from './drafts.ts'
import {
  editorPreviewTab,
  forgetEditorTab,
  isEditorTabPinned,
  pinEditorTab,
  reconcileEditorTabs,
} from './editorTabs.ts'

/**
 * Sixty-four lowercase hex digits pass the record's schema; the lone 'A' used further down
 * doesn't.
 */
const baseRevision = 'a'.repeat(64)
/**
 * A draft counts as unsaved only where text and baseText differ: draft('new') does, draft('old')
 * doesn't.
 */
const draft = (text: string, baseText = 'old') => ({ baseRevision, baseText, text })
const newFolder = () => `/work/${crypto.randomUUID()}`
const place = (folder: string) => ({ person: null, folder, conversationId: null, readThread: null })

describe('an unsaved file', () => {
  it('is on the disk, counted, and found again by its folder alone', async () => {
    const folder = newFolder()
    editorDraftStore(null, folder, 'a "b", c.ts').store.setState({ value: draft('new') })
    editorDraftStore(null, folder, 'same.ts').store.setState({ value: draft('old') })
    editorDraftStore('ann', folder, 'hers.ts').store.setState({ value: draft('new') })
    await flushRecords()
    // same.ts equals its base, and hers.ts lies under another person's prefix. The quotes, comma
    // and space in the name show that the path survives being cut from its key and parsed as JSON.
    expect(await unsavedFiles(null, folder)).toEqual(['a "b", c.ts'])
    const tabs = ['a "b", c.ts', 'same.ts']
    expect(editorDraftCounts(tabs, place(folder))).toEqual({ openCount: 2, dirtyCount: 1 })
    const shared = { ...place(folder), conversationId: 'group' }
    expect(editorDraftCounts(tabs, shared).dirtyCount, 'its files lie elsewhere').toBe(0)
  })

  it('is gone from the disk once that says so', async () => {
    const folder = newFolder()
    const { key, store } = editorDraftStore(null, folder, 'a.ts')
    store.setState({ value: draft('new') })
    await flushRecords()
    expect(await discardEditorDraft(null, folder, 'a.ts')).toBe(true)
    // The store stays in the map with null in it, so an editor that still holds it sees the text
    // go.
    expect([await readRecord(key), store.getState().value]).toEqual([undefined, null])
  })

  it('comes back only from a record that can be read', async () => {
    const folder = newFolder()
    // Spelled out by hand, since asking for a store would create one before the record is there.
    const keyOf = (path: string) => `file-editor:${JSON.stringify([null, folder, path])}`
    await writeRecord(keyOf('bad.ts'), { ...draft('new'), baseRevision: 'A' })
    await writeRecord(keyOf('good.ts'), draft('new'))
    expect(await unsavedFiles(null, folder)).toEqual(['good.ts'])
    const text = (path: string) => editorDraftStore(null, folder, path).store.getState().value?.text
    // unsavedFiles has already made this store, but it is filled from the record a moment later,
    // hence the poll.
    await expect.poll(() => text('good.ts')).toBe('new')
    expect(text('bad.ts')).toBeUndefined()
  })

  it('keeps the words of both windows that have it open', async () => {
    const folder = newFolder()
    // So long that it isn't written at every key.
    const text = 'line\n'.repeat(20_000)
    const { key, store } = editorDraftStore(null, folder, 'a.ts')
    store.setState({ value: draft(text, text) })
    await flushRecords()
    // The text has 100,000 characters, over the limit of 65,536, so this change is still waiting
    // when the other window's record arrives.
    store.setState({ value: draft(`${text}mine`, text) })
    // Both drafts share a baseRevision, so restore merges them; with differing ones it would keep
    // only the store's own text.
    await writeRecord(key, draft(`theirs ${text}`, text))
    await flushRecords()
    expect(store.getState().value?.text === `theirs ${text}mine`).toBe(true)
  })

  it('lies in the folder in which the conversation works', () => {
    rememberReadThreadWorkspace('thread', '/copy')
    // Without a conversation only the last folder is remembered, here replacing the '/copy' that
    // the line before left there.
    rememberReadThreadWorkspace(null, '/last')
    expect([draftFolder('/work', 'thread'), draftFolder('/work', 'other'), draftFolder(null, null)]).toEqual([
      '/copy',
      '/work',
      '/last',
    ])
  })
})

describe('tabs', () => {
  const dirty = new Set<string>()
  const opened = (scope: string, open: string[], following: boolean) =>
    reconcileEditorTabs(scope, { open, active: open.at(-1)!, following, isDirty: (path) => dirty.has(path) })

  it('that the agent opens take turns in one', () => {
    expect(opened('turns', ['a'], true)).toEqual({ evictPath: null, previewPath: 'a' })
    expect(opened('turns', ['a', 'b'], true)).toEqual({ evictPath: 'a', previewPath: 'b' })
    // Being evicted made 'a' unknown again, so it counts as newly opened and takes the tab back
    // from 'b'.
    expect(opened('turns', ['b', 'a'], true), 'again').toEqual({ evictPath: 'b', previewPath: 'a' })
  })

  it('that are pinned or changed stay', () => {
    opened('stay', ['a'], true)
    pinEditorTab('stay', 'a')
    expect(opened('stay', ['a', 'b'], true)).toEqual({ evictPath: null, previewPath: 'b' })
    dirty.add('b')
    // 'b' holds the preview but is dirty, so it isn't evicted; 'c' becomes the preview and 'b'
    // stays as an ordinary tab.
    expect(opened('stay', ['a', 'b', 'c'], true)).toEqual({ evictPath: null, previewPath: 'c' })
  })

  it('that the person opens are pinned until they close them', () => {
    expect(opened('own', ['a'], false)).toEqual({ evictPath: null, previewPath: null })
    expect([isEditorTabPinned('own', 'a'), editorPreviewTab('own')]).toEqual([true, null])
    forgetEditorTab('own', 'a')
    expect(isEditorTabPinned('own', 'a')).toBe(false)
  })
})
