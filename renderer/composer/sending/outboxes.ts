/** One outbox for each conversation that was shown. It works on until the conversation leaves the window's list. */
import { useContext, useEffect, useMemo, useSyncExternalStore } from 'react'
import type { StoreApi } from 'zustand/vanilla'
import { systemClock } from '#core/clock.ts'
import type { MessageImage } from '#core/records/images.ts'
import { createBox } from '#renderer/composer/box/box.ts'
import { carry } from '#renderer/composer/box/send.ts'
import type { ComposerResult } from '#renderer/foundation/kept/draft.ts'
import { composerOutcome, draftScope } from '#renderer/foundation/kept/drafts.ts'
import { enqueue, pause } from '#renderer/foundation/kept/queues.ts'
import { changeTogether, flushRecord } from '#renderer/foundation/kept/records.ts'
import { HostContext, type HostView, useHost, useRegistry } from '#renderer/foundation/state/contexts.ts'
import type { RosterEntry, SessionRoster } from '#renderer/foundation/state/conversations/types.ts'
import type { OperationKey } from '#renderer/foundation/thread/types.ts'
import { stopThread } from '#renderer/foundation/threadActions/changes.ts'
import { refusal } from './delivery.ts'
import { createOutbox, type Outbox } from './outbox.ts'
import { isAgentConversation, rightsOf } from './rights.ts'
import { toast } from './toast.ts'

interface Kept {
  person: string | null
  outbox: Outbox
  /** Once is enough; it ends by itself. */
  start(): void
}

const kept = new WeakMap<RosterEntry, Kept>()

const personOf = ({ state }: HostView) => state.account.person?.id ?? null

function keptFor(registry: SessionRoster, host: StoreApi<HostView>, entry: RosterEntry, person: string | null): Kept {
  const known = kept.get(entry)
  if (known?.person === person) return known

  const { id } = entry.meta
  const outbox = createOutbox({
    ...{ id, person, host, toast, session: entry.conv, clock: systemClock, flush: flushRecord, changeTogether },
    rights: () => rightsOf(entry.conv.store.getState(), entry.meta),
    isAgent: () => isAgentConversation(entry.conv.store.getState(), entry.meta),
  })
  let isRunning = false
  function start() {
    if (isRunning) return
    isRunning = true
    const endIfOver = () => {
      if (registry.get(id) === entry && personOf(host.getState()) === person) return
      isRunning = false
      for (const end of ends) end()
    }
    const ends = [outbox.start(), registry.subscribe(endIfOver), host.subscribe(endIfOver)]
  }
  const made = { person, outbox, start }
  kept.set(entry, made)
  return made
}

/**
 * Stops what a conversation is doing, wherever in the window that is asked for. Its outbox sees to what waits behind the
 * turn. Answers whether it will end.
 */
export async function stopConversation(
  registry: SessionRoster,
  host: StoreApi<HostView>,
  id: string,
): Promise<boolean> {
  const entry = registry.get(id)
  if (entry) {
    const { outbox } = keptFor(registry, host, entry, personOf(host.getState()))
    const { kind } = await outbox.stop()
    if (kind !== 'no_turn') return kind === 'interrupting'
    // The list can know of a turn before the conversation does.
    pause(outbox.queue)
  }
  return stopThread(host.getState().api, id)
}

/** The outbox at work, for a conversation that need not be open. */
export function outboxOf(registry: SessionRoster, host: StoreApi<HostView>, entry: RosterEntry): Outbox {
  const { outbox, start } = keptFor(registry, host, entry, personOf(host.getState()))
  start()
  return outbox
}

/**
 * Sends words that are no draft's to a conversation that need not be open: behind what runs there, else at once. `held`: they
 * would stay behind others that the person has to send first, and nobody would see it.
 */
export async function deliverTo(
  registry: SessionRoster,
  host: StoreApi<HostView>,
  id: string,
  { text, key, images = [] }: { text: string; key: OperationKey; images?: readonly MessageImage[] },
): Promise<ComposerResult & { held?: true }> {
  const entry = registry.get(id)
  if (!entry) return refusal('outcome.not_sent')
  if (images.length > 0 && isAgentConversation(entry.conv.store.getState(), entry.meta)) {
    return refusal('composer.attachments_agent')
  }
  const person = personOf(host.getState())
  const outbox = outboxOf(registry, host, entry)
  const record = `queue:${draftScope(person, id)}`
  // What waits there from before a reload holds up all that comes after it.
  await flushRecord(record)
  if (registry.get(id) !== entry || personOf(host.getState()) !== person) return refusal('outcome.not_sent')
  if (outbox.queue.getState().paused) return { ...refusal('queue.held'), held: true }
  if (entry.conv.store.getState().activeTurnId === null && outbox.queue.getState().items.length === 0) {
    const outcome = await outbox.deliver({ text, key, images }).catch(() => null)
    if (!outcome) return refusal('outcome.not_sent')
    if (outcome.kind === 'delivered') return { kind: 'ok' }
    if (outcome.kind !== 'no_turn') return composerOutcome(outcome)
  }
  enqueue(outbox.queue, { id: key, text, images: [...images] })
  return (await flushRecord(record)) ? { kind: 'ok' } : refusal('composer.save_failed')
}

/** Lets what is finished in its draft leave a conversation that nobody has opened yet. */
export function carryUnseen(registry: SessionRoster, host: StoreApi<HostView>, entry: RosterEntry): void {
  const { meta, conv } = entry
  const { state, api } = host.getState()
  const person = personOf(host.getState())
  const box = createBox(draftScope(person, meta.id), {
    ...{ api, person, folder: state.workspace, workFolder: conv.store.getState().workspace, model: null },
    ...{ cloud: meta.kind === 'group', held: null, attach: true, disabled: false, objection: null },
    ...{ writable: false, running: false, stopping: false },
    waiting: () => () => false,
    send: outboxOf(registry, host, entry).send,
  })
  carry(box)
}

export function useOutbox(id: string): Outbox | null {
  const registry = useRegistry()
  const host = useContext(HostContext)
  const person = useHost(personOf)
  const entry = useSyncExternalStore(registry.subscribe, () => registry.get(id))
  const own = useMemo(() => entry && host && keptFor(registry, host, entry, person), [registry, host, entry, person])
  useEffect(() => own?.start(), [own])
  return own?.outbox ?? null
}
