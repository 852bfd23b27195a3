/** Conversations that several people share: who is in them, and the numbered record of all that happens there. */
import { randomUUID } from 'node:crypto'
import type { Clock } from '#core/clock.ts'
import { createSignal, type Signal } from '#core/signal.ts'
import { type Conversation, type Envelope, findPerson, type Kept, type Person, type Role } from '#platform/data.ts'
import type { SendEvent } from '#platform/http/route.ts'

/** Something that concerns one person's place in a conversation, and is no part of its record. */
export interface Notice {
  to: string
  reason: 'role_changed' | 'removed'
}

export type Conversations = ReturnType<typeof createConversations>

const quietMs = 20_000

export const authorOf = ({ id, name }: Person) => ({ id, name })

export function createConversations({ data, clock }: { data: Kept; clock: Clock }) {
  const followers = new Map<string, Signal<[Envelope | Notice]>>()
  const now = () => new Date(clock.now()).toISOString()

  function heard({ id }: Conversation) {
    const signal = followers.get(id) ?? createSignal<[Envelope | Notice]>()
    followers.set(id, signal)
    return signal
  }

  function begin(owner: Person, title: string): Conversation {
    const conversation: Conversation = {
      id: randomUUID(),
      title,
      preview: '',
      updatedAt: now(),
      archivedAt: null,
      computer: `computer-${randomUUID().slice(0, 8)}`,
      revision: 0,
      members: [{ person: owner.id, role: 'owner' }],
      invites: [],
      envelopes: [],
      work: { seq: 0, turns: [], items: [] },
    }
    data.conversations.push(conversation)
    data.save()
    return conversation
  }

  /** Adds to the record and tells who follows it. `save` is for whoever ends what they do. */
  function tell(conversation: Conversation, source: Envelope['source'], event: unknown, actor?: Person) {
    const last = conversation.envelopes.length
    const envelope: Envelope = {
      cursor: last + 1,
      previous_cursor: last || null,
      membership_revision: conversation.revision,
      source,
      event,
      ...(actor && { actor: authorOf(actor) }),
    }
    conversation.envelopes.push(envelope)
    conversation.updatedAt = now()
    heard(conversation).tell(envelope)
  }

  const memberOf = ({ members }: Conversation, { id }: Person) => members.find((member) => member.person === id)

  return {
    begin,
    tell,
    now,
    memberOf,
    of: (person: Person) => data.conversations.filter((one) => memberOf(one, person)),
    find(id: string | undefined, person: Person): { conversation: Conversation; role: Role } | null {
      const conversation = data.conversations.find((one) => one.id === id)
      const member = conversation && memberOf(conversation, person)
      return member ? { conversation, role: member.role } : null
    },
    owner: ({ members }: Conversation) =>
      findPerson(data, members.find(({ role }) => role === 'owner')?.person ?? '')?.name ?? null,
    /** People or roles are others now; whoever names the old revision must look again. */
    changePeople(conversation: Conversation, by: Person, event: Record<string, unknown>, notice?: Notice) {
      conversation.revision++
      tell(conversation, 'platform', { ...event, timestamp: now() }, by)
      if (notice) heard(conversation).tell(notice)
      data.save()
    },
    remove(conversation: Conversation) {
      data.conversations = data.conversations.filter((one) => one !== conversation)
      for (const { person } of conversation.members) heard(conversation).tell({ to: person, reason: 'removed' })
      followers.delete(conversation.id)
      data.save()
    },
    /** Sends what came after `since`, then what comes, until the reader leaves or has to. */
    async follow(conversation: Conversation, person: Person, since: number, signal: AbortSignal, send: SendEvent) {
      for (const envelope of conversation.envelopes.slice(since)) send(envelope, 'envelope')
      await new Promise<void>((done) => {
        const end = () => {
          off()
          calm()
          done()
        }
        const off = heard(conversation).on((told) => {
          if ('cursor' in told) return send(told, 'envelope')
          if (told.to !== person.id) return
          send({ reason: told.reason }, 'membership.changed')
          if (told.reason === 'removed') end()
        })
        // Silence would look like a line that is dead.
        let calm = clock.after(quietMs, function breathe() {
          send({}, 'stream.progress')
          calm = clock.after(quietMs, breathe)
        })
        if (signal.aborted) end()
        signal.addEventListener('abort', end, { once: true })
      })
    },
  }
}
