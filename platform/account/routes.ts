/** A person's own records, their keys, and the end of their account. */
import type { Clock } from '#core/clock.ts'
import { ok, type OpenRoute, problem, type Route, text } from '#platform/http/route.ts'
import type { Store } from '#platform/store/store.ts'
import type { Organizations } from '#platform/organizations/organizations.ts'
import type { People, Person } from './people.ts'
import type { Sessions } from './sessions.ts'

/**
 * Only the data export reads `store` directly. Changes to a person are saved through `people`, and
 * keys are made and ended by `sessions`.
 */
export interface AccountRoutesNeeds {
  store: Store
  people: People
  organizations: Organizations
  sessions: Sessions
  clock: Clock
}

/**
 * Milliseconds in a day: the 30 days of a scheduled deletion come to 2,592,000,000.
 */
const day = 86_400_000

/**
 * Entries marked `open` work from the body alone. The others are handed the `person` who asks and
 * act on that record only, so none of them takes a person's id from the request.
 */
export function accountRoutes({
  store,
  people,
  organizations,
  sessions,
  clock,
}: AccountRoutesNeeds): (Route | OpenRoute)[] {
  const userOf = ({ id, name, email }: Person) => ({ id, displayName: name, email })
  // The spread comes last so that a stored status replaces `not_scheduled`. A person without a
  // deletion keeps the default, because spreading undefined adds nothing, and a scheduled one
  // brings `hardDeleteAt` along.
  const deletionOf = (person: Person) =>
    ok({ deletion: { userId: person.id, status: 'not_scheduled', ...person.deletion } })

  return [
    {
      open: true,
      method: 'POST',
      path: '/api/auth/refresh',
      handle({ body }) {
        // `refresh` answers null for a key that has run out or been replaced as well as for a
        // person who can't be found. The computer gets the same 401 for each and has to sign in
        // again.
        const auth = sessions.refresh(text(body.refreshToken) ?? '')
        return auth ? ok({ auth }) : problem(401, 'session_ended')
      },
    },
    {
      open: true,
      method: 'POST',
      path: '/api/auth/logout',
      handle({ body }) {
        // The answer is ok whether or not a session had this key, so a repeated logout looks like
        // the first.
        sessions.endByRefresh(text(body.refreshToken) ?? '')
        return ok()
      },
    },
    {
      // For hosts that play back recorded work: no browser, and no Engine that could keep an account.
      open: true,
      isEntry: true,
      method: 'POST',
      path: '/api/dev/sign-in',
      handle({ body }) {
        const hint = text(body.hint, 64)
        // Without a hint the first person in `people` is taken, which needs at least one to be
        // there.
        const person = hint === undefined ? people.all()[0]! : people.named(hint)
        // Takes the letter at the start of each word, three at most: "North Pier Fish Market"
        // gives "NPF". `match` answers null when it finds none, and the initials are then empty.
        const initials =
          person.name
            .match(/\b\p{L}/gu)
            ?.slice(0, 3)
            .join('') ?? ''
        // Undefined for somebody without an organization; the spread below then leaves `org` out
        // of the answer altogether.
        const org = organizations.of(person)[0]?.organization.name
        // `begin` makes a pair of keys, but only the one for requests is passed on. Once that runs
        // out, the host can't refresh it and has to sign in anew.
        return ok({
          token: sessions.begin(person, 'Development').accessToken,
          person: { id: person.id, name: person.name, initials, ...(org && { org }) },
        })
      },
    },
    { method: 'GET', path: '/api/me', handle: ({ person }) => ok({ user: userOf(person) }) },
    {
      method: 'PATCH',
      path: '/api/me/preferences',
      // Only a real boolean is taken: the string "true" or a missing field gets 422, and nothing
      // is saved.
      handle({ person, body: { productTelemetryEnabled } }) {
        if (typeof productTelemetryEnabled !== 'boolean') return problem(422, 'invalid_preferences')
        // This replaces the whole object, so a second preference added later has to be carried
        // over here or it is lost with each change.
        person.preferences = { productTelemetryEnabled }
        people.save(person)
        return ok({ preferences: person.preferences })
      },
    },
    {
      method: 'GET',
      path: '/api/data/export',
      // The parts differ in reach. Conversations come with whatever role the person has in them,
      // projects and their notes only where that role is owner, and messages and discussions only
      // where the person is the one recorded with them. Of a message just the prompt goes out, and
      // of a file its name, type and size without the content.
      handle({ person }) {
        return ok({
          export: {
            manifest: { format: 'ridavuz.user-data-export', version: 1 },
            exportedAt: new Date(clock.now()).toISOString(),
            profile: userOf(person),
            preferences: person.preferences,
            conversations: store.all(
              `select id, title, role, updated_at as updatedAt from conversations join members on conversation = id
               where person = ?`,
              person.id,
            ),
            messages: store
              .all<{ id: string; json: string }>(
                'select conversation as id, json from messages where person = ?',
                person.id,
              )
              .map(({ id, json }) => ({ conversation: id, text: JSON.parse(json).prompt })),
            files: store.all('select id, name, mime, size from files where person = ?', person.id),
            projects: store
              .all<{ json: string }>(
                "select json from projects join project_people on project = id where person = ? and role = 'owner'",
                person.id,
              )
              .map(({ json }) => JSON.parse(json)),
            notes: store.all(
              `select project, kind, content from project_notes where project in
               (select project from project_people where person = ? and role = 'owner')`,
              person.id,
            ),
            discussions: store.all(
              "select project, body, created_at as createdAt from room_messages where author_kind = 'user' and author = ?",
              person.id,
            ),
            plugins: store.all('select entry as id, revision from saved_plugins where person = ?', person.id),
            connectors: store
              .all<{ json: string }>('select json from connections where person = ?', person.id)
              .map(({ json }) => JSON.parse(json)),
          },
        })
      },
    },
    { method: 'GET', path: '/api/data/delete-account', handle: ({ person }) => deletionOf(person) },
    {
      method: 'POST',
      path: '/api/data/delete-account',
      handle({ person, body: { reason, gracePeriodDays: days } }) {
        // Both values must match exactly, and the days must be a number: "30" as a string is
        // refused.
        if (reason !== 'user_requested' || days !== 30) return problem(422, 'invalid_deletion')
        // Asking again while a deletion is scheduled keeps the first date. Asked on day 0 and
        // again on day 10, it stays at day 30 and doesn't move to day 40. After a cancellation a
        // new request counts a fresh 30 days.
        if (person.deletion?.status !== 'scheduled') {
          person.deletion = { status: 'scheduled', hardDeleteAt: new Date(clock.now() + days * day).toISOString() }
          people.save(person)
        }
        return deletionOf(person)
      },
    },
    {
      method: 'DELETE',
      path: '/api/data/delete-account',
      handle({ person }) {
        // Only a scheduled deletion can be withdrawn: somebody who never asked, or who has
        // canceled already, gets 409.
        if (person.deletion?.status !== 'scheduled') return problem(409, 'not_scheduled')
        // The object is replaced, not changed, so that `hardDeleteAt` goes away with the schedule.
        person.deletion = { status: 'canceled' }
        people.save(person)
        return deletionOf(person)
      },
    },
  ]
}
