/**
 * The skills that there are: the person's own, those that come with the program, with the folder and with plugins, and what
 * other programs on this computer have. What somebody else may have written is off until the person has read it, and again
 * as soon as it changes.
 */
import { realpath, stat } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import type { ActivePlugins } from '#engine/plugins/active.ts'
import { hashOfTree, lookAtTree } from '#engine/plugins/tree.ts'
import { ownFolder } from '#engine/workspace/own.ts'
import { projectOf } from '#engine/workspace/repository.ts'
import { builtInSkills } from './builtIn.ts'
import { createKeptSkills, type KeptSkill } from './kept.ts'
import { otherHomes } from './places.ts'
import { readSkill, readSkills, type Skill, skillFile } from './readSkills.ts'

export interface SkillsNeeds {
  environment: Record<string, string | undefined>
  /** A folder that all Engines share, and nothing else uses. */
  folder: string
  plugins: ActivePlugins
}

export interface KnownSkill extends Skill {
  /** There is no other of this name. Behind a colon stands what its folder is called. */
  name: string
  from: 'person' | 'program' | 'folder' | 'plugin' | 'elsewhere'
  /** The plugin that brings it. */
  plugin: string | null
  /** Under which something is kept about it. */
  key: string
  kept: KeptSkill
  /** Of all its files; null where nobody needs to trust it, or it can't be made. */
  digest: string | null
  trust: 'not_applicable' | 'untrusted' | 'trust_stale' | 'trusted_for_digest'
  /** It can be used. */
  isOn: boolean
}

export interface SkillList {
  skills: KnownSkill[]
  /** What couldn't be read, in words for the person. */
  problems: string[]
}

export type Skills = ReturnType<typeof createSkills>

/** What a folder has for agents. */
export const homeIn = (folder: string) => join(folder, '.ridavuz')

/** Under which something is kept about a folder's skill: agents mostly work in another checkout than the person. */
export async function keysIn(folder: string): Promise<(skill: string) => string> {
  const project = await projectOf(folder)
  return (skill) => `folder ${project} ${skill}`
}

export const shortNameOf = (name: string) => name.slice(name.indexOf(':') + 1)

export function createSkills({ environment, folder: place, plugins }: SkillsNeeds) {
  const own = ownFolder(environment)
  const kept = createKeptSkills(place)
  const digests = new Map<string, { print: string; digest: Promise<string> }>()
  const texts = new Map<string, { print: string; skill: ReturnType<typeof readSkill> }>()

  /** Reads each file anew only when it has changed: this is asked before every command. */
  async function readOnce(folder: string, name: string) {
    const file = await stat(join(folder, skillFile)).catch(() => null)
    if (!file) return null
    const print = `${file.ino} ${file.size} ${file.mtimeMs} ${file.ctimeMs}`
    const known = texts.get(folder)
    if (known?.print === print) return known.skill
    const skill = readSkill(folder, name)
    texts.set(folder, { print, skill })
    return skill
  }

  async function digestOf(folder: string): Promise<string> {
    const tree = await lookAtTree(folder)
    const known = digests.get(folder)
    if (known?.print === tree.print) return known.digest
    const digest = hashOfTree(folder, tree)
    digests.set(folder, { print: tree.print, digest })
    return digest
  }

  const trustedAlready = { digest: null, trust: 'not_applicable' } as const

  async function know(skill: Skill, from: KnownSkill['from'], more: { plugin?: string; key?: string } = {}) {
    const { plugin = null, key = skill.folder } = more
    const about = kept.read(key)
    const needsTrust = from === 'folder' || about.fetched !== null
    const trust = needsTrust ? await trustIn(skill.folder, about) : trustedAlready
    const isOn = about.enabled && (trust.trust === 'not_applicable' || trust.trust === 'trusted_for_digest')
    return { ...skill, ...trust, from, plugin, key, kept: about, isOn }
  }

  async function trustIn(folder: string, { trusted }: KeptSkill): Promise<Pick<KnownSkill, 'digest' | 'trust'>> {
    const digest = await digestOf(folder).catch(() => null)
    if (trusted === null) return { digest, trust: 'untrusted' }
    return { digest, trust: digest === trusted ? 'trusted_for_digest' : 'trust_stale' }
  }

  /** What lies in the folder itself, and not behind a link that leads elsewhere. */
  async function ofFolder(folder: string): Promise<SkillList> {
    const real = await realpath(folder).catch(() => folder)
    const home = homeIn(real)
    // Whoever works in their home folder has their own there.
    if (home === own) return { skills: [], problems: [] }
    const { skills, problems } = await readSkills(home, readOnce)
    if (!skills.length) return { skills: [], problems }
    const keyOf = await keysIn(real)
    const inHere = await Promise.all(
      skills.map(async (one) => ((await realpath(one.folder).catch(() => null)) === one.folder ? [one] : [])),
    )
    const known = inHere.flat().map((skill) => know(skill, 'folder', { key: keyOf(skill.name) }))
    return { skills: await Promise.all(known), problems }
  }

  async function ofPlugins(): Promise<SkillList> {
    const read = await Promise.all(
      (await plugins()).map(async ({ name: plugin, folder }) => {
        const { skills, problems } = await readSkills(folder, readOnce)
        const known = skills.map((skill) => {
          const name = `${plugin}:${skill.name}`
          // Its folder is another one with each version.
          return know({ ...skill, name }, 'plugin', { plugin, key: `plugin ${name}` })
        })
        return { skills: await Promise.all(known), problems }
      }),
    )
    return { skills: read.flatMap(({ skills }) => skills), problems: read.flatMap(({ problems }) => problems) }
  }

  /** `folder` is where a conversation works; null when in none. */
  async function list(folder: string | null): Promise<SkillList> {
    const homes = otherHomes(environment)
    const [mine, here, brought, ...others] = await Promise.all([
      readSkills(own, readOnce),
      folder === null ? { skills: [], problems: [] } : ofFolder(folder),
      ofPlugins(),
      ...homes.map((home) => readSkills(home, readOnce)),
    ])
    const known = [
      ...(await Promise.all(mine.skills.map((skill) => know(skill, 'person')))),
      ...(await Promise.all(builtInSkills.map((skill) => know(skill, 'program', { key: `program ${skill.name}` })))),
      ...here.skills,
      ...brought.skills,
      ...(await Promise.all(others.flatMap(({ skills }) => skills.map((skill) => know(skill, 'elsewhere'))))),
    ]
    const all = new Map<string, KnownSkill>()
    for (const skill of known) {
      // Several programs mostly have the same one.
      if (!all.has(skill.name)) all.set(skill.name, skill)
      else if (skill.from === 'folder') all.set(`folder:${skill.name}`, { ...skill, name: `folder:${skill.name}` })
    }
    return {
      skills: [...all.values()],
      // What is wrong in the folders of other programs is theirs to tell.
      problems: [...mine.problems, ...here.problems, ...brought.problems],
    }
  }

  return {
    /** Where the person keeps their own. */
    place: join(own, 'skills'),
    ...{ kept, list, digestOf },

    /** Those that can be used. */
    usable: async (folder: string | null) => (await list(folder)).skills.filter(({ isOn }) => isOn),

    /** What commands have to see of them. */
    async places(folder: string): Promise<string[]> {
      const { skills } = await list(folder)
      const outside = skills.filter(({ from }) => from !== 'program' && from !== 'folder')
      const all = new Map<string, KnownSkill[]>()
      for (const skill of outside) {
        const around = dirname(skill.folder)
        all.set(around, [...(all.get(around) ?? []), skill])
      }
      // Each is a mount.
      return [...all].flatMap(([around, inside]) =>
        inside.every(({ isOn }) => isOn) ? [around] : inside.flatMap(({ isOn, folder }) => (isOn ? [folder] : [])),
      )
    },
  }
}
