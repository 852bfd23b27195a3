/** What the person has noted on the steps of a plan. It lies beside the drafts of the conversation, and goes with them. */
import { useStore } from 'zustand'
import { createStore, type StoreApi } from 'zustand/vanilla'
import { late, z } from '#core/schema.ts'
import type { Codec } from '#renderer/foundation/kept/binding.ts'
import { draftScope } from '#renderer/foundation/kept/drafts.ts'
import { mergeTexts } from '#renderer/foundation/kept/mergeTexts.ts'
import { keep } from '#renderer/foundation/kept/records.ts'
import type { ThreadPlan } from './planArtifact.ts'

/** By the place of the step, from 0. */
export type PlanNotes = Readonly<Record<string, string>>

interface NotesState {
  notes: PlanNotes
}

const SavedNotes = late(() => z.record(z.string().regex(/^\d+$/), z.string()))

const written = (notes: PlanNotes): [string, string][] => Object.entries(notes).filter(([, note]) => note.trim())

function merge(here: PlanNotes, saved: PlanNotes, before: PlanNotes): PlanNotes {
  const steps = new Set([...Object.keys(here), ...Object.keys(saved)])
  const join = (step: string) => mergeTexts(here[step] ?? '', saved[step] ?? '', before[step] ?? '').replace('\n', ' ')
  return Object.fromEntries([...steps].map((step) => [step, join(step)]))
}

const codec: Codec<NotesState, PlanNotes> = {
  parse: (value) => SavedNotes.safeParse(value).data ?? false,
  encode: ({ notes }) => (written(notes).length > 0 ? Object.fromEntries(written(notes)) : null),
  restore: ({ notes }, saved, before) => ({ notes: merge(notes, saved ?? {}, before ?? {}) }),
  changed: (next, previous) => next.notes !== previous.notes,
}

const stores = new Map<string, StoreApi<NotesState>>()

export interface NotesPlace {
  person: string | null
  threadId: string
  /** The notes stay with it when there is a newer one. */
  revision: string
  title: string | null
}

function notesOf({ person, threadId, revision, title }: NotesPlace): StoreApi<NotesState> {
  const key = `draft:${draftScope(person, threadId)}:plan ${JSON.stringify([revision, title ?? ''])}`
  const known = stores.get(key)
  if (known) return known
  const store = createStore<NotesState>(() => ({ notes: {} }))
  stores.set(key, store)
  keep(store, key, codec)
  return store
}

export function usePlanNotes(place: NotesPlace) {
  const store = notesOf(place)
  const notes = useStore(store, ({ notes }) => notes)
  const change = (change: (notes: PlanNotes) => PlanNotes) => store.setState(({ notes }) => ({ notes: change(notes) }))
  return {
    notes,
    write: (step: number, note: string) => change((notes) => ({ ...notes, [step]: note })),
    /** They have arrived. What was written meanwhile stays. */
    remove: (sent: PlanNotes) =>
      change((notes) => Object.fromEntries(Object.entries(notes).filter(([step, note]) => note !== sent[step]))),
  }
}

/** For the model, and so in English. Null when nothing was noted. */
export function notesMessage({ title, steps }: ThreadPlan, notes: PlanNotes): string | null {
  const lines = steps.flatMap(({ step }, at) => {
    const note = notes[at]?.trim()
    return note ? [`${at + 1}. ${step}`, `   Note: ${note}`] : []
  })
  return lines.length > 0 ? [`Notes on the plan${title ? ` "${title}"` : ''}:`, ...lines].join('\n') : null
}
