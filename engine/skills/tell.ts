/** What a model reads of skills. */
import { lookAtTree } from '#engine/plugins/tree.ts'
import { skillFile } from './readSkills.ts'
import type { KnownSkill } from './skills.ts'

/** Of what each conversation begins with. */
export const mostLetters = 12_000
const shortDescription = 120
const mostFiles = 50

const introduction =
  'There are skills: instructions for certain kinds of work. When one of them fits what you are asked for, read it with read_skill before you begin, and go by it.'

const forms = [
  ({ name, description }: KnownSkill) => `- ${name}: ${description}`,
  ({ name, description }: KnownSkill) => `- ${name}: ${cut(description)}`,
  ({ name }: KnownSkill) => `- ${name}`,
]

/** A line for each that the model may take by itself. Of very many, only the names. */
export function linesOfSkills(skills: readonly KnownSkill[]): { skill: KnownSkill; line: string }[] {
  const listed = skills.filter(({ invocation }) => invocation !== 'user-only')
  const lists = forms.map((form) => listed.map((skill) => ({ skill, line: form(skill) })))
  const lettersIn = (list: { line: string }[]) => list.reduce((sum, { line }) => sum + line.length, 0)
  return lists.find((list) => lettersIn(list) <= mostLetters) ?? lists.at(-1)!
}

export function aboutSkills(skills: readonly KnownSkill[]): string {
  const lines = linesOfSkills(skills).map(({ line }) => line)
  return lines.length ? [introduction, ...lines].join('\n') : ''
}

/** The list had no room for all that it says of itself. */
export const isShortened = ({ skill, line }: { skill: KnownSkill; line: string }): boolean => line !== forms[0]!(skill)

const cut = (description: string) =>
  description.length > shortDescription ? `${description.slice(0, shortDescription).trimEnd()}…` : description

export async function wholeSkill({ name, body, folder }: KnownSkill): Promise<string> {
  const text = `The skill “${name}” says:\n\n${body}`
  if (!folder) return text
  const files = await lookAtTree(folder).then(
    (tree) => tree.files.filter((file) => file !== skillFile),
    () => [],
  )
  if (!files.length) return text
  const rest = files.length > mostFiles ? ` and ${files.length - mostFiles} more` : ''
  return `${text}\n\n[Its folder is ${folder}. Beside it lie ${files.slice(0, mostFiles).join(', ')}${rest}. Read them with read_skill when it says so; commands can run them by their full path.]`
}
