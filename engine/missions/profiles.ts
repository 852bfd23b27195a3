/**
 * Ways of working that the person can give to a mission's workers. Each is a file `agents/NAME.toml` in `.ridavuz` of the
 * folder, in the person's own folder or in a plugin:
 *
 *     display_name = "Release notes"
 *     description = "Writes what is new, for users"
 *     model = "…"                  # and provider, reasoning_effort: where the mission names no model
 *
 *     [instructions]
 *     text = "…"
 *
 * All but the instructions can be missing. Those that the person has for another program are read from there.
 */
import { createHash } from 'node:crypto'
import { join } from 'node:path'
import { parse, TomlError } from 'smol-toml'
import { fields, text } from '#engine/http/route.ts'
import type { ActivePlugins } from '#engine/plugins/active.ts'
import { lineOf, splitFacts } from '#engine/skills/frontMatter.ts'
import type { Inside } from '#engine/workspace/paths.ts'
import { PathRefused } from '#engine/workspace/paths.ts'
import { homeFolder, ownFolder } from '#engine/workspace/own.ts'
import type { Workspaces } from '#engine/workspace/workspaces.ts'
import { builtInProfiles } from './builtInProfiles.ts'

export interface ProfilesNeeds {
  workspaces: Pick<Workspaces, 'enter' | 'files' | 'isTrusted'>
  environment: Record<string, string | undefined>
  plugins: ActivePlugins
  /** The folder of this Engine. */
  workspace: string
}

/** What a worker takes from it. */
export interface Manner {
  instructions: string
  model?: string
  provider?: string
  reasoning_effort?: string
}

export interface Profile extends Manner {
  id: string
  name: string | null
  description: string | null
  origin: 'project' | 'personal' | 'plugin' | 'claude' | 'built-in'
  /** The whole of its file. */
  document: string
  revision: string
  /** Null for those that come with the program. */
  file: { inside: Inside; path: string } | null
}

export type Profiles = ReturnType<typeof createProfiles>

const most = 200
const isProfileId = (id: string) => /^[a-z0-9][a-z0-9_-]{0,63}$/.test(id)

/** Throws, in words for the person. */
async function readProfile(document: string, format: 'toml' | 'md'): Promise<Omit<Profile, 'origin' | 'file'>> {
  const revision = createHash('sha256').update(document).digest('hex')
  if (format === 'md') {
    const { facts, body } = await splitFacts(document)
    // Its models have other names.
    const about = { id: lineOf(facts.name), name: null, description: text(facts.description) ?? null }
    return { ...about, document, revision, instructions: body }
  }
  const all = readToml(document)
  const role = fields(all.role)
  const words = (value: unknown) => text(value)?.trim() || undefined
  const { model, provider, reasoning_effort: effort } = all
  return {
    id: words(all.id) ?? '',
    name: words(all.display_name) ?? null,
    description: words(all.description) ?? words(role.description) ?? null,
    ...{ document, revision },
    // Older files have them elsewhere.
    instructions: words(fields(all.instructions).text) ?? words(all.persona) ?? words(role.instructions) ?? '',
    ...(words(model) && { model: words(model)! }),
    ...(words(provider) && { provider: words(provider)! }),
    ...(words(effort) && { reasoning_effort: words(effort)! }),
  }
}

function readToml(document: string): Record<string, unknown> {
  try {
    return parse(document)
  } catch (error) {
    if (!(error instanceof TomlError)) throw error
    throw new Error(`line ${error.line} isn’t TOML.`)
  }
}

export function createProfiles({ workspaces, environment, plugins, workspace }: ProfilesNeeds) {
  const { files } = workspaces
  const own = ownFolder(environment)

  /** What lies in one folder. Nothing where that isn't there. */
  async function from(origin: Profile['origin'], root: string, place: string, format: 'toml' | 'md') {
    const profiles: Profile[] = []
    const problems: string[] = []
    try {
      const inside = await workspaces.enter(root)
      const entries = await inside.list(await inside.find(place))
      const names = entries.map(({ name }) => name).filter((name) => /^[^.]/.test(name) && name.endsWith(`.${format}`))
      for (const name of names.sort().slice(0, most)) {
        const path = `${place}/${name}`
        try {
          const { content, encoding, truncated } = await files.read(inside, path)
          if (encoding !== 'utf-8' || truncated) throw new Error('it is no text, or too long.')
          const read = await readProfile(content, format)
          const id = isProfileId(read.id) ? read.id : name.slice(0, -format.length - 1)
          if (!isProfileId(id)) throw new Error('its name has to be made of small letters, digits, _ and -.')
          if (profiles.some((one) => one.id === id)) throw new Error(`there is another one called “${id}”.`)
          profiles.push({ ...read, id, origin, file: { inside, path } })
        } catch (error) {
          problems.push(`${path}: ${(error as Error).message}`)
        }
      }
    } catch (error) {
      if (!(error instanceof PathRefused)) throw error
      if (!['folder_gone', 'not_found', 'not_a_folder'].includes(error.why)) problems.push(error.message)
    }
    return { profiles, problems }
  }

  /** Of several with the same id the first counts. */
  async function list(): Promise<{ profiles: Profile[]; problems: string[] }> {
    // Whoever works in their home folder has their own there.
    const isOwn = join(workspace, '.ridavuz') === own
    const isRead = !isOwn && (await workspaces.isTrusted(workspace))
    const all = await Promise.all([
      ...(isRead ? [from('project', workspace, '.ridavuz/agents', 'toml')] : []),
      from('personal', own, 'agents', 'toml'),
      ...(await plugins()).map(({ folder }) => from('plugin', folder, 'agents', 'toml')),
      // What is wrong in the folder of another program is theirs to tell.
      from('claude', join(homeFolder(environment), '.claude'), 'agents', 'md').then((found) => ({
        ...found,
        problems: [],
      })),
    ])
    const known = new Map<string, Profile>()
    for (const profile of [...all.flatMap(({ profiles }) => profiles), ...(await builtIn)]) {
      if (!known.has(profile.id)) known.set(profile.id, profile)
    }
    return { profiles: [...known.values()], problems: all.flatMap(({ problems }) => problems) }
  }

  const find = async (id: string) => (await list()).profiles.find((profile) => profile.id === id) ?? null

  return { list, find, files, check: (document: string) => readProfile(document, 'toml') }
}

const builtIn: Promise<Profile[]> = Promise.all(
  builtInProfiles.map(async (document) => ({
    ...(await readProfile(document, 'toml')),
    origin: 'built-in' as const,
    file: null,
  })),
)
