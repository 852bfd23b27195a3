/** The skills that a folder of files brings in its `skills/`: each a folder with a `SKILL.md`. */
import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { lineOf, readDescribed } from './frontMatter.ts'

export interface Skill {
  /** The name of its folder. */
  name: string
  /** When to take it, for whoever has to choose. */
  description: string
  /** What it says. */
  body: string
  folder: string
  /** Who may begin with it. */
  invocation: 'model+user' | 'model-only' | 'user-only'
}

export interface SkillsOfFolder {
  skills: Skill[]
  /** What couldn't be read, in words for the person. */
  problems: string[]
}

export const skillFile = 'SKILL.md'
export const mostSkills = 500
const longestDescription = 1024

/** Goes into the path of a request, and into the person's messages. "install" is a request of its own. */
export const isSkillName = (name: string) =>
  /^[A-Za-z0-9][\w.~@-]{0,63}$/.test(name) && !name.includes('..') && name !== 'install'

/** Never rejects. A folder without skills brings none. */
export async function readSkills(folder: string, readOne = readSkill): Promise<SkillsOfFolder> {
  const place = join(folder, 'skills')
  const names = await readdir(place).catch(() => [] as string[])
  const read = await Promise.all(
    names
      // Others keep things of their own there.
      .filter((name) => !name.startsWith('.'))
      .sort()
      .slice(0, mostSkills)
      .map((name) => readOne(join(place, name), name)),
  )
  const skills = read.flatMap((one) => (one && 'body' in one ? [one] : []))
  const problems = read.flatMap((one) => (one && 'problem' in one ? [one.problem] : []))
  return { skills, problems }
}

/** Null where there is no skill at all. Never rejects. */
export async function readSkill(folder: string, name: string): Promise<Skill | { problem: string } | null> {
  const trouble = (why: string) => ({ problem: `The skill “${name.slice(0, 100)}” can’t be used: ${why}` })
  try {
    const found = await readDescribed(join(folder, skillFile))
    if (!found) return null
    if (!isSkillName(name)) return trouble('its folder has no possible name.')
    const { facts, body } = found
    if (!body) return trouble(`its ${skillFile} says nothing.`)
    // Without one, what it begins with has to do.
    const description = lineOf(facts.description) || lineOf(body.replace(/^[#\s]+/, '').split('\n', 1)[0])
    return { name, description: description.slice(0, longestDescription), body, folder, invocation: whoBegins(facts) }
  } catch (error) {
    return trouble((error as Error).message)
  }
}

function whoBegins(facts: Record<string, unknown>): Skill['invocation'] {
  if (facts['disable-model-invocation'] === true) return 'user-only'
  return facts['user-invocable'] === false ? 'model-only' : 'model+user'
}
