/*
 * Turns HTTP requests into calls on the profiles: listing them, and reading, saving or deleting
 * the document of one. Nothing is kept between requests; a handler that is given an id looks it up
 * anew with `find`. The revision ties reading to saving: `show` gives it out, and PUT compares it
 * with the request's before it writes.
 */
import { createHash } from 'node:crypto'
import { join } from 'node:path'
import { type AgentProfileDocument, profileLines, type SavedAgentProfileDocument } from '#core/engine/profiles.ts'
import { answers } from '#engine/http/answers.ts'
import { isRevision, ok, problem, type Route, text } from '#engine/http/route.ts'
import { refusal } from '#engine/workspace/scope.ts'
import type { Profile, Profiles } from './profiles.ts'

const missing = () => problem(404, 'profile_not_found', 'There is no such profile any more.')
const changed = () => problem(412, 'revision_changed', 'It was changed elsewhere meanwhile.')

/**
 * `project` and `personal` have no entry, which is what makes them writable. The words serve both
 * as `refusal_reason` and as the message of the 403.
 */
const refusals: Partial<Record<Profile['origin'], string>> = {
  plugin: 'It belongs to a plugin.',
  claude: 'It belongs to another program.',
  'built-in': 'It comes with Ridavuz. Duplicate it to make one of your own.',
}

function show({ id, origin, file, document, revision }: Profile): AgentProfileDocument {
  const reason = refusals[origin]
  return {
    ...{ id, kind: 'profile', origin, text: document, revision, writable: !reason },
    path: file && join(file.inside.root, file.path),
    ...(reason && { refusal_reason: reason }),
  }
}

export function profileRoutes({ list, find, files, check }: Profiles): Route[] {
  return answers(profileLines, {
    async 'GET /v1/fleet/profiles'() {
      const { profiles, problems } = await list()
      return ok({
        profiles: profiles.map(({ id, name, description, origin }) => ({
          id,
          display_name: name,
          description,
          origin,
        })),
        load_error: problems.length ? problems.join('\n') : null,
      })
    },
    async 'GET /v1/fleet/profiles/{id}/document'({ params: { id } }) {
      const profile = await find(id)
      return profile ? ok(show(profile)) : missing()
    },
    async 'PUT /v1/fleet/profiles/{id}/document'({ params: { id }, body, headers }) {
      const given = text(body.text)
      if (given === undefined) return problem(422, 'invalid_profile', 'It has to be a text.')
      const profile = await find(id)
      if (!profile) return missing()
      const { file, origin, revision } = profile
      const why = refusals[origin]
      if (!file || why) return problem(403, 'not_writable', why ?? '')
      // Answers from the given text without reading the file again. The hash is made as
      // `readProfile` makes it, so the client can send it with its next save.
      const told = () => {
        const now = { ...profile, document: given, revision: createHash('sha256').update(given).digest('hex') }
        return ok<SavedAgentProfileDocument>({ ...show(now), activation: { state: 'applied' } })
      }
      // Whoever got no answer says it again.
      if (profile.document === given) return told()
      // Has to follow the comparison above: a repeated save still carries the old revision and
      // would end in 412 here.
      if (!isRevision(headers, revision)) return changed()
      // Both outcomes become a message or null. A text without an id passes; `id = "another"` for
      // `scribe` doesn't.
      const wrong = await check(given).then(
        (read) => (read.id && read.id !== id ? `Its id has to stay “${id}”.` : null),
        (error: Error) => `It can’t be saved: ${error.message}`,
      )
      if (wrong) return problem(422, 'invalid_profile', wrong)
      try {
        await files.write(file.inside, file.path, given, revision)
        return told()
      } catch (error) {
        // A 409 from the write reaches the client as the same 412 that a stale revision gets
        // above.
        const answer = refusal(error)
        return answer.status === 409 ? changed() : answer
      }
    },
    async 'DELETE /v1/fleet/profiles/{id}/document'({ params: { id } }) {
      const profile = await find(id)
      if (!profile) return ok({ deleted: false })
      const { file, origin, revision } = profile
      // Narrower than saving: a personal profile can be written but not deleted here.
      if (!file || origin !== 'project') return problem(403, 'not_in_folder', 'It doesn’t lie in this folder.')
      try {
        await files.remove(file.inside, file.path, revision)
        return ok({ deleted: true })
      } catch (error) {
        return refusal(error)
      }
    },
  })
}
