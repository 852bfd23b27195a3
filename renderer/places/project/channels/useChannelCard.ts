/** One private chat: the work that it opens, and choosing another. */
import { useEffect, useEffectEvent, useRef, useState } from 'react'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import type { TextKey } from '#renderer/locales/en/index.ts'
import type { Candidate } from './candidates.ts'
import {
  type ChannelWorkDestination,
  type ChannelWorkSelection,
  type ChannelWorkTarget,
  loadChannelWork,
  loadWorkDestinations,
  sameDestination,
  sameSelection,
  sameWork,
  selectChannelWork,
} from './client.ts'

export interface CardSection {
  /** Rises whenever everything is read again. */
  readings: number
  /** A selection is being changed, here or on another card. */
  isLocked: boolean
  lock(): boolean
  unlock(): void
  /** This chat can't be read any more; `isUnsure`: nor whether it has saved. */
  withdraw(destination: ChannelWorkDestination, isUnsure?: boolean): void
  /** Says so and reads everything again. */
  reconcile(message: TextKey): void
}

export interface CardProps {
  destination: ChannelWorkDestination
  project: string
  person: string
  candidates: readonly Candidate[]
  section: CardSection
  onOpenSession(id: string): void
}

/** The chat, its set-up and what it opens can change elsewhere at any moment: all are looked at before and after a change. */
export function useChannelCard({ destination, person, section, onOpenSession }: CardProps, hasSaved: () => void) {
  const api = useHost(({ api }) => api)
  const account = { accountId: person }
  const [selection, setSelection] = useState<ChannelWorkSelection | null>(null)
  const [message, say] = useState<TextKey | null>(null)
  const [isBusy, setBusy] = useState(false)
  const asked = useRef(0)

  const isListed = async () => {
    const listed = await loadWorkDestinations(api, account)
    return listed.ok && listed.value.some((one) => sameDestination(one, destination))
  }
  /** What holds now; null when the chat had to be withdrawn, or somebody has asked anew. */
  async function look(isLatest: () => boolean, isUnsure = false) {
    const isThere = await isListed()
    const fresh = isThere && isLatest() ? await loadChannelWork(api, account, destination) : null
    if (!isLatest()) return null
    if (fresh?.ok) return fresh.value
    setSelection(null)
    section.withdraw(destination, isUnsure)
    return null
  }
  function begin() {
    const own = ++asked.current
    return () => own === asked.current
  }
  async function during(act: (isLatest: () => boolean) => Promise<void>) {
    const isLatest = begin()
    setBusy(true)
    say(null)
    await act(isLatest)
    if (isLatest()) setBusy(false)
  }

  const read = useEffectEvent(async () => {
    if (isBusy) return
    const isLatest = begin()
    const answer = await loadChannelWork(api, account, destination)
    if (!isLatest()) return
    if (answer.ok) return setSelection(answer.value)
    setSelection(null)
    section.withdraw(destination)
  })
  // biome-ignore lint/correctness/useExhaustiveDependencies: another reading of the section is the reason to look again
  useEffect(() => void read(), [section.readings])
  useEffect(() => () => void asked.current++, [])

  async function change(shown: ChannelWorkSelection, target: ChannelWorkTarget | null, isLatest: () => boolean) {
    const before = await look(isLatest)
    if (!before) return
    if (!sameSelection(before, shown)) {
      // Whoever chooses again at once means this one.
      setSelection(before)
      return section.reconcile('channel_work.changed')
    }
    const saved = await selectChannelWork(api, account, destination, before, target)
    if (!isLatest()) return
    const after = await look(isLatest, true)
    if (!after) return
    setSelection(after)
    hasSaved()
    if (!saved.ok) {
      section.reconcile(saved.refusal.status === 409 ? 'channel_work.changed' : 'settings.save_unconfirmed')
    } else if (!sameWork(after.work, target) || saved.value.selectionId !== after.selectionId) {
      section.reconcile('channel_work.changed')
    } else say('editor.saved')
  }

  return {
    selection,
    message,
    isBusy,
    say,
    async save(target: ChannelWorkTarget | null) {
      if (!selection || isBusy || !section.lock()) return
      await during((isLatest) => change(selection, target, isLatest)).finally(section.unlock)
    },
    async open() {
      if (!selection?.work || isBusy) return
      await during(async (isLatest) => {
        const fresh = await look(isLatest)
        if (!fresh) return
        if (fresh.work && sameSelection(fresh, selection)) return onOpenSession(fresh.work.threadId)
        setSelection(fresh)
        say('channel_work.changed')
      })
    },
  }
}
