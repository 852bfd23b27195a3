/**
 * Drafts that were set aside, for each person and folder. Each lies in a record of its own in the page's database, with its
 * pictures, so that setting one aside never copies the others:
 *
 *   prompt-stash:person:folder:id
 */
import { createStore, type StoreApi } from 'zustand/vanilla'
import { z } from '#core/schema.ts'
import { type AttachmentItem, isImage } from '#renderer/foundation/attachments/items.ts'
import { blobOf, restoredItem, SavedItem, savedItem } from '#renderer/foundation/kept/draftRecord.ts'
import type { Draft } from '#renderer/foundation/kept/draft.ts'
import {
  flushRecords,
  onRecordsChanged,
  readRecord,
  readRecordsWithPrefix,
  stashRecordsOf,
  writeRecord,
} from '#renderer/foundation/kept/records.ts'
import { latest } from '#renderer/foundation/latest.ts'
import { pendingDeletes } from '#renderer/shell/actions/pendingDeletes.ts'
import { lenient, read } from '#core/records/open.ts'

/** Of those with words, and of those without. */
const MOST = 20

const Saved = z.object({ text: z.string(), createdAt: z.number(), items: lenient(SavedItem) })

export interface PromptStashEntry {
  key: string
  text: string
  createdAt: number
  /** How many things go with it. */
  attached: number
}

export interface StashedDraft extends Draft {
  createdAt: number
}

/** As far as it can be read now. */
export interface ReadDraft extends Draft {
  /** The names of what can't. */
  unread: readonly string[]
}

export interface Stash {
  /** The newest first. */
  entries: StoreApi<readonly PromptStashEntry[]>
  /** Answers whether the disk has all of it. */
  add(draft: StashedDraft): Promise<boolean>
  /** Null when it is gone, or can't be read now. */
  read(key: string): Promise<ReadDraft | null>
  remove(key: string): Promise<boolean>
}

const stashes = new Map<string, Stash>()

export function stashOf(person: string | null, folder: string | null): Stash {
  const scope = `${stashRecordsOf(person)}${encodeURIComponent(folder ?? 'global')}:`
  const stash = stashes.get(scope) ?? createStash(scope)
  stashes.set(scope, stash)
  return stash
}

function createStash(scope: string): Stash {
  const entries = createStore<readonly PromptStashEntry[]>(() => [])
  const begin = latest()

  async function load() {
    const isLatest = begin()
    const records = await readRecordsWithPrefix(scope).catch(() => null)
    if (!records || !isLatest()) return
    const found = records.flatMap(({ key, value }) => {
      const saved = read(Saved, value)
      return saved ? [{ key, text: saved.text, createdAt: saved.createdAt, attached: saved.items.length }] : []
    })
    entries.setState(
      found.toSorted((one, other) => other.createdAt - one.createdAt),
      true,
    )
  }
  onRecordsChanged((keys) => {
    if (keys.some((key) => key.startsWith(scope))) void load()
  })
  void load()

  /** One for each that comes: somebody who signs in may bring more than there is room for. */
  async function dropOldest() {
    await load()
    const isWordless = ({ text }: PromptStashEntry) => !text.trim()
    const all = entries.getState().filter(({ key }) => !pendingDeletes.getState().has(key))
    const [wordless, written] = [all.filter(isWordless), all.filter((entry) => !isWordless(entry))]
    const oldest = [wordless, written].flatMap((those) => those.slice(MOST).slice(-1))
    for (const { key } of oldest) await writeRecord(key, null)
  }

  return {
    entries,

    async add({ text, items, createdAt }) {
      const saved = { text, createdAt, items: items.map(packed) }
      const isWritten = await writeRecord(scope + crypto.randomUUID(), saved)
      if (isWritten) await dropOldest()
      return isWritten
    },

    async read(key) {
      const saved = read(Saved, await readRecord(key).catch(() => null))
      if (!saved) return null
      const tried = await Promise.all(saved.items.map((item) => unpacked(item).catch(() => null)))
      return {
        text: saved.text,
        items: tried.filter((item) => item !== null),
        unread: saved.items.flatMap(({ name }, at) => (tried[at] ? [] : name)),
      }
    },

    remove: (key) => writeRecord(key, null),
  }
}

/** With its pictures, which are read only when somebody wants them back. */
const packed = (item: AttachmentItem) =>
  isImage(item) ? { ...savedItem(item), dataBase64: blobOf(item) } : savedItem(item)

const unpacked = async (item: SavedItem): Promise<AttachmentItem> =>
  restoredItem(
    item.kind === 'image' && item.dataBase64 instanceof Blob
      ? { ...item, dataBase64: await item.dataBase64.text() }
      : item,
  )

export const stashWithAttachments = async (
  person: string | null,
  folder: string | null,
  text: string,
  items: readonly AttachmentItem[],
): Promise<boolean> => stashOf(person, folder).add({ text, items, createdAt: Date.now() })

/** Lets go of an entry once its words are safe in the draft that they have gone to. */
export async function removeOnceKept(stash: Stash, key: string): Promise<void> {
  if (await flushRecords()) await stash.remove(key)
}
