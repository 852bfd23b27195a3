/**
 * The mission that is being written in a folder. It lies in the page database until there is such a mission: nothing that
 * closes the form, no reload and no failure costs a word.
 */
import { useStore } from 'zustand'
import { createStore, type StoreApi } from 'zustand/vanilla'
import { late, z } from '#core/schema.ts'
import type { Codec } from '#renderer/foundation/kept/binding.ts'
import { draftScope } from '#renderer/foundation/kept/drafts.ts'
import { mergeLists } from '#renderer/foundation/kept/mergeLists.ts'
import { mergeTexts } from '#renderer/foundation/kept/mergeTexts.ts'
import { flushRecord, keep } from '#renderer/foundation/kept/records.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'

const Member = late(() =>
  z.object({
    id: z.string(),
    name: z.string(),
    brief: z.string(),
    /** Who does it: '' for whom the Engine takes, 'unavailable' for one that is gone, else "kind:" and which one. */
    choice: z.string(),
    /** As it is written: one path a line. */
    paths: z.string(),
  }),
)
export type MissionMember = z.infer<typeof Member>

const Saved = late(() =>
  z.object({
    name: z.string(),
    goal: z.string(),
    members: z.array(Member),
    isOpen: z.boolean(),
    coordinator: z.string().nullable(),
    isUnsure: z.boolean().default(false),
    signedOut: z.unknown().optional(),
  }),
)

export interface MissionDraft extends z.infer<typeof Saved> {
  /** The form is shown. What is written stays when it isn't. */
  isOpen: boolean
  /** The conversation that it will belong to: the one in which the person has begun it. */
  coordinator: string | null
  /** Perhaps there is such a mission: the person has to look before they make it again. */
  isUnsure: boolean
  /** What of it was written while nobody was signed in. */
  signedOut?: unknown
}

export const newMember = (more: Partial<MissionMember> = {}): MissionMember => ({
  ...{ id: crypto.randomUUID(), name: '', brief: '', choice: '', paths: '' },
  ...more,
})

const nothing: MissionDraft = {
  ...{ name: '', goal: '', members: [], isOpen: false, coordinator: null, isUnsure: false },
  signedOut: undefined,
}

const isWritten = ({ name, goal, members }: MissionDraft) =>
  Boolean(name || goal || members.some(({ name, brief, paths }) => name || brief || paths))

/** Texts that were written in two windows are joined; of a choice, the one that was made here counts. */
function join(own: MissionMember, there: MissionMember | undefined, before: MissionMember | undefined): MissionMember {
  if (!there) return own
  const text = (field: 'name' | 'brief' | 'paths') => mergeTexts(own[field], there[field], before?.[field] ?? '')
  return {
    ...{ id: own.id, name: text('name').replace('\n', ' '), brief: text('brief'), paths: text('paths') },
    choice: own.choice === before?.choice ? there.choice : own.choice,
  }
}

/** There is such a mission now, or the person has thrown it away. What was written since stays. */
function whatIsLeft(draft: MissionDraft, gone: MissionDraft): MissionDraft {
  const rest = (own: string, before = '') => mergeTexts(own, '', before).trim()
  const members = draft.members.flatMap((own) => {
    const before = gone.members.find(({ id }) => id === own.id)
    const left = { name: rest(own.name, before?.name), brief: rest(own.brief, before?.brief) }
    const isSame = before && !left.name && !left.brief && own.paths === before.paths
    return isSame ? [] : [{ ...own, ...left, name: left.name || own.name }]
  })
  const left = { ...draft, name: rest(draft.name, gone.name), goal: rest(draft.goal, gone.goal), members }
  return isWritten(left) ? { ...left, members: members.length ? members : [newMember()], isUnsure: false } : nothing
}

/** `isBeginning`: this window hasn't read yet what was written before it was there. */
const codecFor = (isBeginning: () => boolean): Codec<MissionDraft, MissionDraft> => ({
  parse: (value) => Saved.safeParse(value).data ?? false,
  encode: (draft) => (isWritten(draft) ? draft : null),
  restore(draft, saved, before) {
    if (!saved) return before ? whatIsLeft(draft, before) : {}
    const { name, goal, members } = saved
    const find = (list: readonly MissionMember[] | undefined, id: string) => list?.find((one) => one.id === id)
    return {
      name: mergeTexts(draft.name, name, before?.name ?? '').replace('\n', ' '),
      goal: mergeTexts(draft.goal, goal, before?.goal ?? ''),
      members: mergeLists(draft.members, members, before?.members ?? [], (member) => member).map((member) =>
        join(member, find(members, member.id), find(before?.members, member.id)),
      ),
      // Of another window that goes on writing, this one takes over only the words.
      ...(isBeginning() && !draft.isOpen && { isOpen: saved.isOpen, coordinator: saved.coordinator }),
      isUnsure: draft.isUnsure === (before?.isUnsure ?? false) ? saved.isUnsure : draft.isUnsure,
      signedOut: saved.signedOut,
    }
  },
  changed: (next, previous) => next !== previous,
})

const stores = new Map<string, StoreApi<MissionDraft>>()

export function missionDraft(person: string | null, folder: string): StoreApi<MissionDraft> {
  const key = `draft:${draftScope(person, `mission ${folder}`)}:form`
  const known = stores.get(key)
  if (known) return known
  const store = createStore<MissionDraft>(() => nothing)
  stores.set(key, store)
  let isBeginning = true
  keep(
    store,
    key,
    codecFor(() => isBeginning),
  )
  void flushRecord(key).then(() => (isBeginning = false))
  return store
}

const nowhere = createStore<MissionDraft>(() => nothing)

/** Of the folder that the window shows. */
export function useMissionDraft() {
  const person = useHost(({ state }) => state.account.person?.id ?? null)
  const folder = useHost(({ state }) => state.workspace)
  const store = folder === null ? nowhere : missionDraft(person, folder)
  return { store, draft: useStore(store) }
}

export const changeMember = (store: StoreApi<MissionDraft>, id: string, more: Partial<MissionMember>): void =>
  store.setState(({ members }) => ({
    members: members.map((member) => (member.id === id ? { ...member, ...more } : member)),
  }))

/** There is such a mission now. What another window has written meanwhile stays. */
export const clearDraft = (store: StoreApi<MissionDraft>, made: MissionDraft): void =>
  store.setState((draft) => whatIsLeft(draft, made), true)
