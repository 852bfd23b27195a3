/*
 * Answers what pages ask of the crew: specialists are listed, looked up, added, changed, removed
 * or given a new home, and the soul of the Vuzez itself is read or written. Routes that write read
 * what is kept and change it within one `store.write`, so that both belong together. Adding,
 * changing and writing the soul first look whether all is already as wanted, and only then whether
 * it may be done.
 */
import { isAbsolute } from 'node:path'
import { longestSoul, osselLines, type VuzezProfile } from '#core/engine/ossels.ts'
import { answers } from '#engine/http/answers.ts'
import { type Answer, isRevision, ok, problem, type Route, text } from '#engine/http/route.ts'
import type { Sql } from '#engine/store/sql.ts'
import { newId } from '#engine/threads/ids.ts'
import { keyOf, once } from '#engine/threads/operations.ts'
import { refuseWhenFull } from '#engine/threads/routes/needs.ts'
import { loadThread } from '#engine/threads/threads.ts'
import type { Crew, CrewNeeds } from './crew.ts'
import { Changes, listSpecialists, loadSpecialist, Newcomer, removeSpecialist, type Specialist } from './specialists.ts'

const missing = () => problem(404, 'saved_vuzez_not_found', 'There is no such Vuzez any more.')
const closed = () => problem(403, 'not_writable', 'This file is no text that can be changed here.')
const changed = () => problem(412, 'revision_changed', 'It was changed elsewhere meanwhile.')

/** Whoever got no answer says it again, and has to hear that it was done. */
const isDone = (wanted: object, now: object) => {
  // Null, undefined and an empty text count as the same, and spaces around don't matter: `soul:
  // null` is done where the profile has `''`, but `model: 'a'` isn't where it has null. Only names
  // in `wanted` are compared, so an empty change is done at once.
  const wordsOf = (value: unknown) => String(value ?? '').trim()
  const known = new Map(Object.entries(now))
  return Object.entries(wanted).every(([name, value]) => wordsOf(value) === wordsOf(known.get(name)))
}

export function crewRoutes({ store, workspace }: CrewNeeds, crew: Crew): Route[] {
  const { souls, profileOf } = crew

  /** Why these can't be kept; null when they can. */
  function refuse(sql: Sql, id: string, given: Changes): Answer<never> | null {
    const { home_thread_id: home } = given
    if (crew.isClosed(id, given)) return closed()
    // Undefined leaves the home as it is and null takes it away, so neither names a conversation
    // to look for.
    const isGone = home && !loadThread(sql, home)
    return isGone ? problem(422, 'thread_not_found', 'The conversation that it shall be at home in is gone.') : null
  }
  // Tells the first issue alone, behind its field: a purpose of 161 letters gives a text that
  // begins with `purpose: `.
  const invalid = ({ issues: [issue] }: { issues: { path: PropertyKey[]; message: string }[] }) =>
    problem(422, 'invalid_vuzez', `${issue!.path.join('.')}: ${issue!.message}`)

  return answers(osselLines, {
    'GET /v1/ossels': () => ok(store.read((sql) => listSpecialists(sql).map((one) => profileOf(sql, one)))),
    'GET /v1/ossels/{id}': ({ params: { id } }) =>
      store.read((sql) => {
        const one = loadSpecialist(sql, id)
        return one ? ok<VuzezProfile>(profileOf(sql, one)) : missing()
      }),
    'POST /v1/ossels'({ body }) {
      const { data: given, error } = Newcomer.safeParse(body)
      if (error) return invalid(error)
      return store.write<Answer<VuzezProfile>>((sql) => {
        const known = loadSpecialist(sql, given.id)
        const profile = known && profileOf(sql, known)
        // Sent twice, the same newcomer gets its profile both times; the same id with another name
        // gets 409.
        if (profile) return isDone(given, profile) ? ok(profile) : problem(409, 'vuzez_exists', 'It is there already.')
        const { id, name } = given
        // `plain` comes first so that what was given wins. `fieldsIn` returns `Changes`, a type
        // without `id` and with an optional `name`, so both are set again.
        return refuse(sql, id, given) ?? ok(crew.save(sql, null, { ...plain, ...fieldsIn(given), id, name }, given))
      })
    },
    'PATCH /v1/ossels/{id}'({ params: { id }, body, headers }) {
      const { data: given, error } = Changes.safeParse(body)
      if (error) return invalid(error)
      return store.write<Answer<VuzezProfile>>((sql) => {
        const one = loadSpecialist(sql, id)
        if (!one) return missing()
        const profile = profileOf(sql, one)
        // Has to come before the revision: whoever repeats a change that was done still sends the
        // old one, and would get 412 for their own work.
        if (isDone(given, profile)) return ok(profile)
        if (!isRevision(headers, profile.revision)) return changed()
        return refuse(sql, id, given) ?? ok(crew.save(sql, one, { ...one, ...fieldsIn(given) }, given))
      })
    },
    'DELETE /v1/ossels/{id}'({ params: { id } }) {
      if (id === 'default') return problem(422, 'main_vuzez', 'The Vuzez itself can’t be removed.')
      return store.write((sql) => {
        const deleted = loadSpecialist(sql, id) !== null
        // `souls.remove` takes a whole folder along, so only an id that is kept gets there. A
        // second removal answers `deleted: false`.
        if (deleted) {
          removeSpecialist(sql, id)
          souls.remove(id)
        }
        return ok({ deleted })
      })
    },
    'POST /v1/ossels/{id}/recycle'({ params: { id }, body, headers }) {
      const folder = text(body.workspace) ?? workspace
      if (!isAbsolute(folder)) {
        return problem(422, 'invalid_workspace', 'A conversation needs the full path of its folder.')
      }
      const home = newId('thr')
      return store
        .write((sql) =>
          once<{ home_thread_id: string }>(sql, 'recycle', keyOf({ headers, body }), home, () => {
            const one = loadSpecialist(sql, id)
            // `default` alone goes on without a kept specialist: `recycle` then gets null, takes
            // the usual set-up and notes no home.
            if (!one && id !== 'default') return missing()
            crew.recycle(sql, one, home, folder)
            return ok({ home_thread_id: home })
          }),
        )
        .catch(refuseWhenFull)
    },
    'GET /v1/vuzez/soul': () => ok(souls.read('default')),
    'PUT /v1/vuzez/soul'({ body, headers }) {
      const given = text(body.text)
      if (given === undefined) return problem(422, 'invalid_soul', 'It has to be a text.')
      if (given.length > longestSoul) return problem(422, 'soul_too_long', `It may have ${longestSoul} letters.`)
      // Whoever writes there does it in here, one after the other, whichever Engine they ask.
      return store.write(() => {
        const known = souls.read('default')
        if (known.text === given) return ok(known)
        if (!isRevision(headers, known.revision)) return changed()
        if (!known.writable) return closed()
        souls.write('default', given)
        // Read again, because the answer has to carry the revision of the bytes just written.
        return ok(souls.read('default'))
      })
    },
  })
}

/**
 * What a newcomer has where nothing was given. The nulls have to be there: `setUpFor` compares
 * with `=== null`, so an absent `external_agent_id` would count as an agent program.
 */
const plain: Omit<Specialist, 'id' | 'name'> = {
  ...{ purpose: '', color: 'scout', model: null, model_provider_id: null, external_agent_id: null },
  ...{ permission_posture: null, child_posture: null },
}

/** Without what isn't kept with them. */
const fieldsIn = ({ soul: _, home_thread_id: __, ...fields }: Changes) => fields
