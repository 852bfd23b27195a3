/** What the person can call by a slash beside the program's own commands: commands of plugins, and skills. */
import type { EngineCommand } from '#core/engine/commands.ts'
import type { ActivePlugins } from '#engine/plugins/active.ts'
import { readCommands } from './readCommands.ts'
import { shortNameOf, type Skills } from './skills.ts'
import { wholeSkill } from './tell.ts'

interface Called {
  command: Partial<EngineCommand> & { name: string }
  /** What the model reads for it. */
  text(given: string): string | Promise<string>
}

export type Slash = ReturnType<typeof createSlash>

/** `taken` are names that pages have something else for. */
export function createSlash({ skills, plugins, taken }: SlashNeeds) {
  async function ofPlugins(): Promise<Called[]> {
    const read = (await plugins()).map(async ({ name: plugin, folder }) => {
      const { commands } = await readCommands(folder)
      return commands.map(({ name, description, prompt }) => ({
        command: { name, summary: description, plugin_id: plugin, show_in_empty_discovery: true },
        text: (given: string) =>
          `The person calls the command “/${name}”. It stands for this:\n\n${fill(prompt, given)}`,
      }))
    })
    return (await Promise.all(read)).flat()
  }

  async function ofSkills(folder: string | null): Promise<Called[]> {
    const usable = await skills.usable(folder)
    return usable
      .filter(({ invocation }) => invocation !== 'model-only')
      .map((skill) => ({
        command: {
          name: shortNameOf(skill.name).toLowerCase(),
          summary: firstSentence(skill.description),
          ...(skill.plugin && { plugin_id: skill.plugin }),
          workspace_sourced: skill.from === 'folder',
        },
        text: async () => `The person wants you to use a skill for this. ${await wholeSkill(skill)}`,
      }))
  }

  async function all(folder: string | null): Promise<Map<string, Called>> {
    const found = new Map<string, Called>()
    for (const called of [...(await ofPlugins()), ...(await ofSkills(folder))]) {
      const { name, plugin_id: plugin } = called.command
      const other = found.get(name)
      // No plugin takes a word from what the person has without it.
      if (!taken.has(name) && (!other || (other.command.plugin_id && !plugin))) found.set(name, called)
    }
    return found
  }

  return {
    /** As pages list them. `folder` is where the conversation works. */
    list: async (folder: string | null) =>
      [...(await all(folder)).values()].map(({ command }) => ({
        ...{ kind: 'user', binding: 'prompt', runtime_expands: true },
        ...{ takes_arguments: true, composer_wants_trailing_space: true },
        ...command,
      })),

    /** What stands behind words that begin with a slash; null behind all others. */
    async meaning(words: string, folder: string | null): Promise<string | null> {
      const [, name, given = ''] = /^\s*\/([^\s/]+)(?:\s+(.*))?$/s.exec(words) ?? []
      const called = name && (await all(folder)).get(name.toLowerCase())
      return called ? called.text(given.trim()) : null
    },
  }
}

export interface SlashNeeds {
  skills: Pick<Skills, 'usable'>
  plugins: ActivePlugins
  taken: ReadonlySet<string>
}

/** The rest tells a model when to take it. */
const firstSentence = (text: string) => text.split(/(?<=\p{L}{2}\)?)\.(?:\s|$)/u, 1)[0]!.slice(0, 100)

/** In one go: what was typed is never taken for a place to fill. */
function fill(prompt: string, given: string): string {
  const words = given.match(/"[^"]*"|\S+/g)?.map((word) => word.replace(/^"(.*)"$/, '$1')) ?? []
  return prompt.replace(/\$(ARGUMENTS\b|[1-9]\b)/g, (_, place) =>
    place === 'ARGUMENTS' ? given : (words[Number(place) - 1] ?? ''),
  )
}
