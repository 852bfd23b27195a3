/** Puts skills among the person's or into their folder, and newer ones into their place. Nobody goes by a new one yet. */
import { mkdir, readdir, realpath, rm } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { type Answer, ok, problem } from '#engine/http/route.ts'
import { type createBring, reasonOf } from '#engine/plugins/bring.ts'
import { answered, Refused } from '#engine/plugins/refused.ts'
import { parseSource } from '#engine/plugins/sources.ts'
import { copyTree } from '#engine/plugins/tree.ts'
import type { Alone } from '#engine/store/lock.ts'
import { findLeft, putInPlace, tidyBeside } from './inPlace.ts'
import { isSkillName, readSkill, type Skill } from './readSkills.ts'
import { homeIn, keysIn, type KnownSkill, type Skills } from './skills.ts'

export interface InstallNeeds {
  skills: Skills
  bring: ReturnType<typeof createBring>
  /** Gives the work a new folder, which is gone after it. */
  making<Result>(work: (made: string) => Promise<Result>): Promise<Result>
  /** Among all Engines. */
  alone: Alone
  home: string
  /** Where this Engine works. */
  workspace: string
}

/** There is nothing more to say. */
export type Done = Answer<Record<string, never>>

/** Less than the application waits. */
const patienceMs = 280_000

export function createSkillInstall({ skills, bring, making, alone, home, workspace }: InstallNeeds) {
  const { kept, digestOf } = skills

  /** All skills that lie there. */
  const fetching = <Result>(given: string, signal: AbortSignal, work: (found: Skill[]) => Promise<Answer<Result>>) =>
    making(async (made) => {
      const { text, below, name } = readLink(given)
      const source = parseSource(text, home)
      if (!source) return badSource
      const limit = AbortSignal.any([signal, AbortSignal.timeout(patienceMs)])
      const place = await bring(source, made, limit).catch((error) => {
        if (error instanceof Refused) throw error
        throw new Refused(problem(502, 'download_failed', `It could not be fetched: ${reasonOf(error)}.`))
      })
      const found = await findSkills(join(place, below), name)
      return found.length ? work(found) : problem(422, 'no_skill', 'There is no SKILL.md in there.')
    }).catch(answered)

  /** `to` is its new place. What is known about it is written first, so that nobody takes it for the person's own. */
  const put = ({ folder }: Skill, to: string, key: string, source: string) =>
    alone(() =>
      putInPlace(to, async (draft) => {
        await copyTree(folder, draft)
        kept.change(key, { fetched: { source, digest: await digestOf(draft) } })
      }),
    )

  async function placeFor(scope: string): Promise<{ place: string; keyOf(skill: string): string } | null> {
    const root = scope === 'project' ? await realpath(workspace) : null
    const place = root === null ? skills.place : join(homeIn(root), 'skills')
    await mkdir(place, { recursive: true })
    if (root === null) return { place, keyOf: (skill) => join(place, skill) }
    // Behind a link it would land in another folder than the person's.
    return (await realpath(place)) === place ? { place, keyOf: await keysIn(root) } : null
  }

  return {
    install: (source: string, scope: string, signal: AbortSignal): Promise<Answer<{ name: string }>> =>
      fetching(source, signal, async (found) => {
        const goal = await placeFor(scope)
        if (!goal) return problem(409, 'linked_folder', 'The skills of this folder lie behind a link to another one.')
        const { place, keyOf } = goal
        const there = await readdir(place)
        const fresh = found.filter(({ name }) => !there.includes(name))
        const [first] = fresh
        if (!first) return problem(409, 'name_taken', `There is a skill “${found[0]!.name}” already. Remove it first.`)
        for (const skill of fresh) {
          const key = keyOf(skill.name)
          kept.forget(key)
          await put(skill, join(place, skill.name), key, source)
        }
        return ok({ name: first.name })
      }),

    update: ({ folder, key, kept: { fetched } }: KnownSkill, signal: AbortSignal): Promise<Done> =>
      fetched
        ? fetching(fetched.source, signal, async (found) => {
            const newer = found.find(({ name }) => name === basename(folder))
            if (!newer) return problem(409, 'skill_gone', 'It is no longer offered where it came from.')
            await put(newer, folder, key, fetched.source)
            return ok({})
          })
        : Promise.resolve(problem(409, 'not_fetched', 'This skill was fetched from nowhere.')),

    /** Puts right what an Engine has left that was killed. */
    async tidy() {
      const places = [skills.place, join(homeIn(workspace), 'skills')]
      const isLeft = (await Promise.all(places.map(findLeft))).flat().length > 0
      if (isLeft)
        await alone(async () => {
          for (const place of places) for (const folder of await findLeft(place)) await tidyBeside(folder)
        })
    },

    async remove({ folder, key }: KnownSkill) {
      await rm(folder, { recursive: true, force: true })
      kept.forget(key)
    },
  }
}

/** People copy it from their browser, where a skill is a folder of a repository. */
function readLink(given: string) {
  const [, repository, below = ''] =
    /^https:\/\/github\.com\/([\w-]+\/[\w.-]+?)(?:\.git)?(?:\/(?:tree|blob)\/[^/]+\/(.+?))?\/?$/.exec(given.trim()) ??
    []
  const folder = below.replace(/(^|\/)SKILL\.md$/, '')
  const text = repository ? `github:${repository}` : given.trim()
  const name = basename(folder || text.replace(/[?#].*$/, '')).replace(/(\.git|\.tgz|\.tar\.gz|\.zip)$/, '')
  return { text, below: folder.split('/').includes('..') ? '' : folder, name }
}

/** The folder is one itself, or holds some, right there or in `skills/`. */
async function findSkills(folder: string, name: string): Promise<Skill[]> {
  const only = await readOne(folder, isSkillName(name) ? name : 'skill')
  if (only) return [only]
  for (const place of [join(folder, 'skills'), folder]) {
    const entries = await readdir(place, { withFileTypes: true }).catch(() => [])
    const read = entries
      .filter((entry) => entry.isDirectory())
      .map((entry) => readOne(join(place, entry.name), entry.name))
    const found = (await Promise.all(read)).flatMap((skill) => skill ?? [])
    if (found.length) return found
  }
  // Most archives have everything in one folder of their own.
  const [inner, ...others] = await readdir(folder, { withFileTypes: true }).catch(() => [])
  return inner?.isDirectory() && !others.length ? findSkills(join(folder, inner.name), name) : []
}

async function readOne(folder: string, name: string): Promise<Skill | null> {
  const skill = await readSkill(folder, name)
  if (skill && 'problem' in skill) throw new Refused(problem(422, 'invalid_skill', skill.problem))
  return skill
}

const badSource = problem(
  400,
  'invalid_source',
  'A skill comes from github:owner/repository, an https address or a full path.',
)
