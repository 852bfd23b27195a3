/** What a plugin brings, read from its folder by those who use it: what the person says yes to is what then happens. */
import { createHash } from 'node:crypto'
import { stat } from 'node:fs/promises'
import { join } from 'node:path'
import type { Clock } from '#core/clock.ts'
import { readServers, type ServerDefinition } from '#engine/connectors/definitions.ts'
import { type Hook, readHooks } from '#engine/hooks/readHooks.ts'
import { type PluginCommand, readCommands } from '#engine/skills/readCommands.ts'
import { readSkills, type Skill } from '#engine/skills/readSkills.ts'
import { type Manifest, readManifest, runsHere } from './manifest.ts'
import { hashOfTree, lookAtTree, TreeTrouble } from './tree.ts'

export interface Contents {
  /** Null when it can't be read. */
  manifest: Manifest | null
  /** Of all files. */
  hash: string
  /** Of all that needs the person's yes. */
  abilities: string
  servers: ServerDefinition[]
  skills: Skill[]
  commands: PluginCommand[]
  hooks: Hook[]
  /** Why it can't be used at all, in words for the person. */
  trouble: string | null
  /** What of it can't be used. */
  problems: string[]
}

const digest = (...texts: readonly string[]) => createHash('sha256').update(texts.join('\n')).digest('hex')

/** Sent back with the person's yes, which is worth nothing for another content. */
export const tokenOf = ({ hash, abilities }: Contents) => digest(hash, abilities)

const unreadable = (trouble: string): Contents => ({
  ...{ manifest: null, hash: '', abilities: '', trouble, problems: [] },
  ...{ servers: [], skills: [], commands: [], hooks: [] },
})

/** Never rejects. */
export async function readContents(folder: string): Promise<Contents> {
  try {
    const tree = await lookAtTree(folder)
    const [manifest, servers, skills, commands, hooks] = await Promise.all([
      readManifest(folder),
      readServers(folder),
      readSkills(folder),
      readCommands(folder),
      readHooks(join(folder, 'hooks.toml')),
    ])
    const brought = {
      servers: servers.servers,
      skills: skills.skills,
      commands: commands.commands,
      hooks: hooks.hooks,
    }
    const problems = [servers, skills, commands, hooks].flatMap((part) => part.problems)
    const hash = await hashOfTree(folder, tree)
    if ('problem' in manifest) return { ...unreadable(manifest.problem), hash, problems }
    for (const script of Object.values(manifest.ui ?? {})) {
      const isThere = await stat(join(folder, 'ui', script)).then(
        (found) => found.isFile(),
        () => false,
      )
      if (!isThere) problems.push(`There is no ui/${script}.`)
    }
    return {
      ...{ manifest, hash, problems, ...brought },
      abilities: abilitiesOf(manifest, brought),
      trouble: runsHere(manifest.platforms) ? null : `It is made for ${manifest.platforms!.join(', ')}.`,
    }
  } catch (error) {
    return unreadable(error instanceof TreeTrouble ? error.message : `It can’t be read: ${(error as Error).message}`)
  }
}

type Brought = Pick<Contents, 'servers' | 'skills' | 'commands' | 'hooks'>

/** Skills and commands count by their names: what stands in them may change without another question. */
const abilitiesOf = ({ ui = {} }: Manifest, { servers, skills, commands, hooks }: Brought) =>
  digest(
    JSON.stringify([
      ...[servers, hooks, Object.keys(ui).sort()],
      ...[skills, commands].map((all) => all.map(({ name }) => name)),
    ]),
  )

/** Reads each folder anew only when something in it has changed. Who asks often can do with what was seen a moment ago. */
export function createContentsReader(clock: Clock) {
  const known = new Map<string, { seen: number; print: string; contents: Promise<Contents> }>()
  return async (folder: string, oldMs = 0): Promise<Contents> => {
    const now = clock.elapsed()
    const last = known.get(folder)
    if (last && now - last.seen < oldMs) return last.contents
    const print = await lookAtTree(folder).then((tree) => tree.print, String)
    const contents = last?.print === print ? last.contents : readContents(folder)
    known.set(folder, { seen: now, print, contents })
    return contents
  }
}
