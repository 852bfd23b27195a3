/** The commands that a folder of files brings in its `commands/`: each a text that stands for a word behind a slash. */
import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { lineOf, readDescribed } from './frontMatter.ts'

export interface PluginCommand {
  /** What is typed behind the slash: the name of its file, without capitals. */
  name: string
  description: string
  /** What the model reads. `$ARGUMENTS` stands for what was typed after the name, `$1` for its first word. */
  prompt: string
}

export interface CommandsOfFolder {
  commands: PluginCommand[]
  /** What couldn't be read, in words for the person. */
  problems: string[]
}

const mostCommands = 200

/** Never rejects. A folder without commands brings none. */
export async function readCommands(folder: string): Promise<CommandsOfFolder> {
  const place = join(folder, 'commands')
  const names = await readdir(place).catch(() => [] as string[])
  const files = names.filter((name) => /^[^.].*\.md$/i.test(name)).sort()
  const commands: PluginCommand[] = []
  const problems: string[] = []
  for (const file of files.slice(0, mostCommands)) {
    const read = await readCommand(join(place, file), file.slice(0, -3).toLowerCase())
    if (typeof read === 'string') problems.push(`The command in ${file.slice(0, 100)} can’t be used: ${read}`)
    else commands.push(read)
  }
  return { commands, problems }
}

/** Or why it can't be one. */
async function readCommand(path: string, name: string): Promise<PluginCommand | string> {
  if (!/^[a-z0-9][\w.:-]{0,63}$/.test(name)) return 'its name has to be made of letters, digits and dashes.'
  try {
    const found = await readDescribed(path)
    if (!found?.body) return 'it says nothing.'
    const { facts, body } = found
    const description = lineOf(facts.description) || lineOf(body.replace(/^[#\s]+/, '').split('\n', 1)[0])
    return { name, description: description.slice(0, 200), prompt: body }
  } catch (error) {
    return (error as Error).message
  }
}
