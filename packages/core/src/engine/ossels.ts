/**
 * The person's Vuzez and its crew, as the Engine keeps them: one crew for all folders. An Engine without one answers 404,
 * 405 or 501 to the list.
 */
import { isRecord, lenient, orAbsent, record, someWords, words, wordsOrNone } from '#core/records/open.ts'
import { late, z } from '#core/schema.ts'
import type { Lines } from './line.ts'

/** One that can't be read is left out of a list. */
export const VuzezProfile = record(() => ({
  /** `default` is the Vuzez itself. */
  id: someWords,
  name: wordsOrNone,
  purpose: wordsOrNone,
  color: wordsOrNone,
  /** All that it is told before its work. `text` is the older name. */
  soul: wordsOrNone,
  text: wordsOrNone,
  /** Only its beginning: never to be written back. */
  soul_preview: wordsOrNone,
  soul_path: wordsOrNone,
  path: wordsOrNone,
  folder_path: wordsOrNone,
  revision: wordsOrNone,
  model: wordsOrNone,
  model_provider_id: wordsOrNone,
  external_agent_id: wordsOrNone,
  permission_posture: wordsOrNone,
  child_posture: wordsOrNone,
  /** In the folder of the Engine that answers: it has a home in each. */
  home_thread_id: wordsOrNone,
  account_agent_id: wordsOrNone,
  /** What missions know it by; or why it can't take part. */
  fleet_role: wordsOrNone,
  fleet_member_selector: wordsOrNone,
  fleet_unavailable_reason: wordsOrNone,
}))
export type VuzezProfile = z.infer<typeof VuzezProfile>

type Listed = z.input<typeof VuzezProfile>[]
/** Bare, or under its name; anything else is an empty one. */
const Profiles = late(() =>
  z.preprocess((body: Listed | { ossels: Listed }) => {
    const listed: unknown = isRecord(body) ? body.ossels : body
    return Array.isArray(listed) ? (listed as Listed) : []
  }, lenient(VuzezProfile)),
)

/** As itself or inside. */
const Profile = late(() =>
  z.union([record(() => ({ vuzez: VuzezProfile })).transform(({ vuzez }) => vuzez), VuzezProfile]),
)

/** What is missing stays as it is; null clears it. */
const fields = () => ({
  name: words.optional(),
  purpose: words.optional(),
  color: words.optional(),
  soul: wordsOrNone,
  model: wordsOrNone,
  model_provider_id: wordsOrNone,
  external_agent_id: wordsOrNone,
  permission_posture: wordsOrNone,
  child_posture: wordsOrNone,
  home_thread_id: wordsOrNone,
})
export const ProfileChanges = record(fields)
export type ProfileChanges = z.input<typeof ProfileChanges>

export const NewProfile = record(() => ({ ...fields(), id: words, name: words, purpose: words, color: words }))
export type NewProfile = z.input<typeof NewProfile>

/** In letters: each of them goes out with every message. */
export const longestSoul = 100_000

/** `revision` is what a change of it is made to. */
export const Soul = record(() => ({ text: words, path: words, revision: words, writable: z.boolean() }))
export type Soul = z.infer<typeof Soul>

export const osselLines = {
  'GET /v1/ossels': { answer: Profiles },
  /** 404 `saved_vuzez_not_found` for one that isn't there. */
  'GET /v1/ossels/{id}': { answer: Profile },
  /** The id is made of a-z, 0-9, _ and -, and at most 64 long. 409 when there is one already. */
  'POST /v1/ossels': { body: NewProfile, answer: Profile },
  /** With the revision as `if-match`; 412 when it is another by now. */
  'PATCH /v1/ossels/{id}': { body: ProfileChanges, answer: Profile },
  /** Its conversations stay. */
  'DELETE /v1/ossels/{id}': { answer: record(() => ({ deleted: orAbsent(z.boolean()) })) },
  /** Begins its home anew, once for each operation key. Also for `default`. */
  'POST /v1/ossels/{id}/recycle': {
    body: record(() => ({ workspace: words.optional() })),
    answer: record(() => ({ home_thread_id: someWords })),
  },
  'GET /v1/vuzez/soul': { answer: Soul },
  /** With the revision as `if-match`; 412 when it is another by now. */
  'PUT /v1/vuzez/soul': { body: record(() => ({ text: words })), answer: Soul },
} satisfies Lines
