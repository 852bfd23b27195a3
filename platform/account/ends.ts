/** Ends accounts whose time is over. All that was theirs alone goes with them; what they said to others stays there. */
import { type Clock, onTheBeat } from '#core/clock.ts'
import type { Environments } from '#platform/environments/environments.ts'
import type { Repositories } from '#platform/codeHost/repositories.ts'
import type { Computers } from '#platform/computers/computers.ts'
import type { Conversation, Conversations } from '#platform/conversations/conversations.ts'
import type { Setups } from '#platform/setups/setups.ts'
import type { Store } from '#platform/store/store.ts'
import type { Organizations } from '#platform/organizations/organizations.ts'
import { forgetInvites } from './invites.ts'
import type { People, Person } from './people.ts'

/**
 * Looks for people whose scheduled deletion has fallen due and removes them with everything that
 * hangs on them. `look` runs at once and then sets the timer for its next run, while `end` clears
 * one person inside the store's write. Work on workplaces, computers and repositories is handed to
 * `store.afterwards` instead of being done between the deletes.
 */
export interface AccountEndsNeeds {
  store: Store
  people: People
  organizations: Organizations
  conversations: Conversations
  workplace: { remove(conversation: Conversation): void }
  computers: Computers
  repositories: Repositories
  environments: Environments
  setups: Setups
  projects: { forget(person: Person): void }
  clock: Clock
}

const hour = 3_600_000

/** Answers how to stop looking. */
export function endAccounts(needs: AccountEndsNeeds): () => void {
  const {
    store,
    people,
    organizations,
    conversations,
    workplace,
    computers,
    repositories,
    projects,
    environments,
    setups,
    clock,
  } = needs

  // The person's own row goes last. The key range near the end covers exactly what begins with the
  // id and a space, as "!" directly follows the space: for "mira" it takes "mira x" but leaves
  // "mira-2 x".
  function end(person: Person) {
    const { id, email } = person
    for (const conversation of conversations.of(person)) {
      if (conversation.role === 'owner') {
        conversations.remove(conversation.id)
        store.afterwards(() => workplace.remove(conversation))
      } else conversations.removeMember(conversation.id, id, person)
    }
    projects.forget(person)
    for (const computer of computers.of(person)) store.afterwards(() => void computers.remove(computer.id))
    // These rows are found through `connections`, so they have to go before the next loop empties
    // that table.
    for (const table of ['carts', 'connection_keys'])
      store.run(`delete from ${table} where connection in (select id from connections where person = ?)`, id)
    for (const table of ['sessions', 'files', 'repositories', 'saved_plugins', 'connections', 'placements'])
      store.run(`delete from ${table} where person = ?`, id)
    organizations.forget(person)
    for (const environment of environments.allOf(person)) setups.forget(environment)
    store.run('delete from environments where owner = ?', id)
    store.afterwards(() => repositories.removeAllOf(person))
    forgetInvites(store, { person: id, email })
    // Their keys begin with whoever has asked.
    store.run('delete from operations where key > ? and key < ?', `${id} `, `${id}!`)
    store.run('delete from people where id = ?', id)
  }

  // A canceled deletion never counts. A date that can't be parsed gives NaN, which compares as
  // false, so the account stays.
  const isOver = ({ deletion }: Person) =>
    deletion?.status === 'scheduled' && Date.parse(deletion.hardDeleteAt ?? '') <= clock.now()

  let off = () => {}
  function look() {
    store.write(() => people.all().filter(isOver).forEach(end))
    off = clock.after(onTheBeat(clock, hour), look)
  }
  look()
  // `off` is replaced at each look, so it is read only when stopping: handing out `off` itself
  // would cancel just the first timer.
  return () => off()
}
