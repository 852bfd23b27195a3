/** Skills as the model has them: what there is when a conversation begins, and one tool that reads them. */
import { realpath, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { z } from '#core/schema.ts'
import type { Turn } from '#engine/agent/provider.ts'
import { readOrdinaryText } from '#engine/run/ordinary.ts'
import { isInside } from '#engine/run/sandbox.ts'
import { cutLines, deed, done, rowLimit } from '#engine/tools/deeds/deed.ts'
import { defineTool, tell } from '#engine/tools/model/define.ts'
import { createPerThread } from '#engine/tools/model/perThread.ts'
import { partOf } from '#engine/tools/model/text.ts'
import type { MoreTools } from '#engine/tools/tool.ts'
import { skillFile } from './readSkills.ts'
import { type KnownSkill, shortNameOf, type Skills } from './skills.ts'
import type { Slash } from './slash.ts'
import { aboutSkills, wholeSkill } from './tell.ts'

const largestFile = 1024 * 1024
/**
 * This bounds one answer, while `largestFile` bounds in bytes what is read from disk at all. A
 * longer text is read in parts by calling again with a later `from_line`.
 */
const mostLetters = 40_000

/**
 * `about` records which names the conversation has been told, `before` adds those that have
 * appeared since, and `read_skill` looks the skill up again when it is called.
 */
export function createSkillTools({ skills, slash }: { skills: Skills; slash: Slash }): MoreTools {
  /** The names that the conversation has heard; null where an Engine before this one has told them. */
  const conversations = createPerThread(() => ({ told: null as Set<string> | null }), 1000)

  // Everything here goes through this list, so a 'user-only' skill is neither announced nor
  // readable by the model, even if it guesses the name.
  const listed = async ({ workspace }: Turn) =>
    (await skills.usable(workspace)).filter(({ invocation }) => invocation !== 'user-only')

  /** Its list stays as it was told, or the provider would have to read all of the conversation again. So news follow. */
  async function news(turn: Turn): Promise<string> {
    // Null means that `about` hasn't run for this conversation here. What was told is then
    // unknown, so nothing is called new.
    const { told } = conversations(turn.threadId)
    if (!told) return ''
    const fresh = (await listed(turn)).filter(({ name }) => !told.has(name))
    // Marked at once, so each name is news only one time. Names are never taken out: a skill that
    // goes and comes back isn't announced again.
    for (const { name } of fresh) told.add(name)
    return fresh.length ? `[There is something new. ${aboutSkills(fresh)}]` : ''
  }

  const readSkillTool = defineTool({
    name: 'read_skill',
    description:
      'Reads a skill: instructions for a certain kind of work, or a file that such instructions name. Which there are you have heard in this conversation.',
    input: z.object({
      name: z.string().trim().min(1).max(200),
      file: z.string().default('').describe('From the skill’s folder. Leave it out to read the skill itself'),
      from_line: z.coerce.number().int().min(1).default(1).describe('Of a long file, where to begin'),
    }),
    looksOnly: true,
    async run({ name, file, from_line: from }, { turn, id }) {
      const input = { name, ...(file && { file }) }
      const summary = file ? `Read ${file} of the skill ${name}` : `Read the skill ${name}`
      const call = { kind: 'tool_call', name: 'read_skill', input, summary } as const
      const outcome = await deed({ turn, callId: id }, call, async (row) => {
        const skill = await find(turn, name)
        const text = file ? await fileOf(skill, file) : await wholeSkill(skill)
        // The row gets a shortened text, and of the skill itself just the body. The model's text
        // is returned whole and divided into parts below.
        await row.end({ status: 'completed', ...cutLines(file ? text : skill.body, rowLimit) })
        return done(text)
      })
      return tell(outcome, (whole) => {
        const { text, note } = partOf(whole, { from, count: undefined, limit: mostLetters })
        return note ? `${text}\n\n[${note}]` : text || 'This file is empty.'
      })
    },
  })

  /** Whoever names one may take it from a page, where it has capitals and blanks. */
  async function find(turn: Turn, name: string): Promise<KnownSkill> {
    const all = await listed(turn)
    const wanted = plain(name)
    // An exact name wins over a similar one. Otherwise “Release Notes” and “release-notes” both
    // become “releasenotes” and match; among several, the first in the list is taken.
    const found =
      all.find((one) => one.name === name) ??
      all.find((one) => plain(one.name) === wanted || plain(shortNameOf(one.name)) === wanted)
    if (found) return found
    const others = all.map((one) => one.name).join(', ')
    throw new Error(
      `There is no skill “${name}”, or the person hasn’t let you use it. ${others && `There are ${others}.`}`,
    )
  }

  return {
    toolsFor: async () => [readSkillTool],
    async about(turn) {
      const all = await listed(turn)
      conversations(turn.threadId).told = new Set(all.map(({ name }) => name))
      return aboutSkills(all)
    },
    async before(turn, words) {
      const meanings = await Promise.all(words.map((one) => slash.meaning(one, turn.workspace)))
      // News come before the meanings of the words. Empty and missing texts drop out, so a turn
      // without either adds nothing.
      return [await news(turn), ...meanings].flatMap((text) => text || [])
    },
  }
}

const plain = (name: string) => name.toLowerCase().replace(/[^\p{L}\p{N}]+/gu, '')

async function fileOf({ folder, name }: KnownSkill, file: string): Promise<string> {
  const missing = new Error(`The skill “${name}” has no file ${file}.`)
  // Without a folder, `join` would give a path relative to the process's working directory, and a
  // file from there could be read.
  if (!folder) throw missing
  // Links are resolved on both sides before the comparison, so neither “../” nor a link in the
  // folder leads out of it. Whatever lies outside gets the same error as a missing file.
  const [root, path] = await Promise.all([realpath(folder), realpath(join(folder, file))]).catch(() => {
    throw missing
  })
  const found = await stat(path)
  if (!isInside(path, root) || !found.isFile()) throw missing
  // Checked by size before reading, so a huge file is never loaded.
  if (found.size > largestFile) throw new Error(`${file} is too large to be read like this. Use a command.`)
  const text = await readOrdinaryText(path)
  if (text.includes('\0')) throw new Error(`${file} isn’t text. Its full path is ${path}.`)
  return file === skillFile ? text : text.trimEnd()
}
