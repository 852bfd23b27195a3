/** Skills as pages list, read, trust, switch, add and remove them. */
import { mkdir } from 'node:fs/promises'
import { join, relative } from 'node:path'
import { type SkillAudit, skillLines } from '#core/engine/skills.ts'
import { answers } from '#engine/http/answers.ts'
import { type Answer, ok, problem, type Route, text } from '#engine/http/route.ts'
import { createBring, usualRegistry } from '#engine/plugins/bring.ts'
import { createDownloads, type DownloadsNeeds } from '#engine/plugins/downloads.ts'
import type { Plugins } from '#engine/plugins/plugins.ts'
import { lookAtTree, TreeTrouble } from '#engine/plugins/tree.ts'
import type { Run } from '#engine/run/run.ts'
import { isInside } from '#engine/run/sandbox.ts'
import { createSkillInstall, type Done } from './install.ts'
import { skillFile } from './readSkills.ts'
import type { KnownSkill, Skills } from './skills.ts'

/**
 * `fetch` isn't one of the four that `skillRoutes` names, so it stays in `needs` and goes on to
 * `createDownloads`.
 */
export interface SkillRoutesNeeds extends Pick<DownloadsNeeds, 'fetch'> {
  skills: Skills
  /** Skills are fetched as plugins are, from hosts that the person has allowed for both. */
  plugins: Pick<Plugins, 'file' | 'making'>
  run: Run
  /** Where this Engine works. */
  workspace: string
}

/**
 * Skills from the program, a plugin or elsewhere have no entry here. `audit` then says "other",
 * and removing one is refused.
 */
const scopes: Partial<Record<KnownSkill['from'], string>> = { person: 'global', folder: 'project' }
/**
 * How many names `listed` spells out before it counts the rest: 23 files become 20 names "and 3
 * more files".
 */
const mostFiles = 20

export function skillRoutes({ skills, plugins, run, workspace, ...needs }: SkillRoutesNeeds): Route[] {
  const { kept, list, digestOf, place } = skills
  const { home } = run
  // The hosts are a function, so `read()` runs when the downloads ask for them and not once while
  // the routes are built.
  const downloads = createDownloads({ hosts: () => plugins.file.read().hosts, ...needs })
  const bring = createBring({ downloads, run, registry: usualRegistry })
  const install = createSkillInstall({
    ...{ skills, bring, home, workspace },
    ...{ making: plugins.making, alone: plugins.file.alone },
  })
  // Nobody waits for this: the routes are returned while it may still be at work. Without the
  // `catch`, a failure would be an unhandled rejection.
  install.tidy().catch(() => {})

  // Looks the skill up anew for each request, among those that are off too, since those have to be
  // read and trusted before they can be on. `list` gives each name once, so the first match is the
  // only one.
  async function about<Said>(name: string, work: (skill: KnownSkill) => Promise<Answer<Said>> | Answer<Said>) {
    const skill = (await list(workspace)).skills.find((one) => one.name === name)
    return skill ? work(skill) : problem(404, 'skill_not_found', 'There is no such skill any more.')
  }

  /** Only on what the person has seen. */
  const onSeen = (name: string, seen: { scope?: unknown; expected_digest?: unknown }, work: typeof trust) =>
    about(name, async (skill) => {
      // A body leaves these undefined and a query gives null; both become null, which means that
      // nothing was stated and nothing is compared.
      const { scope = null, expected_digest: expected = null } = seen
      if (scope !== null && scope !== scopes[skill.from]) return changedMeanwhile
      // Made anew, since `skill.digest` is null for a skill that needs no trust. It's null here
      // too if there is no folder or a file can't be read, and then no stated digest matches.
      const digest = skill.folder ? await digestOf(skill.folder).catch(() => null) : null
      // `work` gets the same digest that was compared, so `trust` keeps exactly what the person
      // saw.
      return expected === null || expected === digest ? work(skill, digest) : changedMeanwhile
    })

  function trust({ key, trust }: KnownSkill, digest: string | null): Done | Promise<Done> {
    if (trust === 'not_applicable') return problem(409, 'trust_not_needed', 'This skill doesn’t need your trust.')
    if (digest === null) return problem(409, 'unreadable_skill', 'Not all of its files can be read.')
    // Both are needed: `know` counts a skill as on only if it's enabled and its present digest
    // equals the trusted one. A later change to a file therefore turns it off without anything
    // being written here.
    kept.change(key, { trusted: digest, enabled: true })
    return ok({})
  }

  async function audit(skill: KnownSkill): Promise<SkillAudit> {
    const { folder, from, kept: known, trust } = skill
    // The error is kept as a value, because the message of a `TreeTrouble` becomes a warning
    // below.
    const tree = folder ? await lookAtTree(folder).catch((error: Error) => error) : null
    const digest = tree && !(tree instanceof Error) ? await digestOf(folder).catch(() => null) : null
    const others = tree && !(tree instanceof Error) ? tree.files.filter((file) => file !== skillFile) : []
    const isOwn = from === 'person' || from === 'folder'
    const needsTrust = trust === 'untrusted' || trust === 'trust_stale'
    // `integrity` and `trust` answer different questions. The first compares with what was
    // fetched, the second with what the person has read, so a skill just updated can be "healthy"
    // and "trust_stale" at once.
    return {
      name: skill.name,
      safe_display_path: isInside(folder, home) ? join('~', relative(home, folder)) : folder,
      source_kind: known.fetched?.source ?? from,
      scope: scopes[from] ?? 'other',
      digest: { state: digest ? 'known' : 'unknown', value: digest },
      trust,
      integrity: !known.fetched ? 'unknown' : digest === known.fetched.digest ? 'healthy' : 'local_content_drift',
      available_actions: [needsTrust && 'trust', known.fetched && 'update', isOwn && 'remove'].flatMap(
        (action) => action || [],
      ),
      warnings: [
        ...(tree instanceof TreeTrouble ? [tree.message] : []),
        // Pages show its text, and agents go by all of it.
        ...(needsTrust && others.length ? [`It also brings ${listed(others)}.`] : []),
      ],
    }
  }

  return answers(skillLines, {
    async 'GET /v1/skills'() {
      // Pages open it for whoever wants to put something there.
      await mkdir(place, { recursive: true }).catch(() => {})
      const { skills: all, problems } = await list(workspace)
      return ok({ directory: place, directories: [place], warnings: problems, skills: all.map(shown) })
    },
    'GET /v1/skills/{name}': ({ params }) => about(params.name, ({ body }) => ok({ body })),
    'GET /v1/skills/{name}/audit': ({ params }) =>
      about(params.name, async (skill) => ok({ skills: [await audit(skill)] })),

    'POST /v1/skills/{name}': ({ params, body: { enabled } }) =>
      about(params.name, ({ key, trust }) => {
        if (typeof enabled !== 'boolean') return problem(400, 'invalid_body', 'On, or off?')
        // Only switching on asks for trust; switching off works in any state.
        if (enabled && (trust === 'untrusted' || trust === 'trust_stale')) return readFirst
        kept.change(key, { enabled })
        return ok({})
      }),
    'POST /v1/skills/{name}/trust': ({ params, body }) => onSeen(params.name, body, trust),
    'POST /v1/skills/{name}/update': ({ params, body, signal }) =>
      onSeen(params.name, body, (skill) => install.update(skill, signal)),

    'POST /v1/skills/install': ({ body, signal }) =>
      install.install(text(body.source) ?? '', text(body.scope) ?? 'global', signal),
    'DELETE /v1/skills/{name}': ({ params, query }) =>
      onSeen(
        params.name,
        { scope: query.get('scope'), expected_digest: query.get('expected_digest') },
        async (skill) => {
          if (!scopes[skill.from]) return problem(409, 'not_yours', 'This skill belongs to something else.')
          await install.remove(skill)
          return ok({})
        },
      ),
  })
}

/**
 * What a page gets of a skill in the list. Its text is left out, as that has a request of its own.
 */
const shown = ({ name, description, folder, from, plugin, isOn, invocation }: KnownSkill) => ({
  ...{ name, description, invocation },
  path: folder ? join(folder, skillFile) : null,
  source: plugin === null ? 'native' : `reviewed-plugin-snapshot:${plugin}`,
  plugin_id: plugin,
  enabled: isOn,
  is_bundled: from === 'program',
})

const listed = (files: readonly string[]) =>
  files.length > mostFiles
    ? `${files.slice(0, mostFiles).join(', ')} and ${files.length - mostFiles} more files`
    : files.join(', ')

/**
 * One answer for a scope and for a digest that don't match, made once and shared by all requests.
 */
const changedMeanwhile = problem(
  409,
  'skill_changed',
  'This skill has changed since you looked at it. Look again, then decide.',
)
const readFirst = problem(409, 'review_required', 'Read this skill first, then trust it.')
