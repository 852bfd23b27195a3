/*
 * Turns the facts gathered about a folder into a Markdown introduction: what it is, what stands
 * where, how to start it and what can be asked. Each section is built from the facts alone and
 * comes back as an empty string when it has nothing to tell. `tour` drops the empty ones before
 * joining the rest, so no heading stands without content.
 */
import { code, many } from './markdown.ts'
import type { Facts } from './facts.ts'

/** A short walk through a folder, in Markdown. */
export function tour(facts: Facts, lookedAtPictures: boolean): string {
  const parts = [opening(facts), standing(facts), starting(facts), asking(facts)]
  // Goes in right after the opening, before the empty sections are filtered out, so its place
  // doesn't depend on which of them are there.
  if (lookedAtPictures) parts.splice(1, 0, 'Pictures I can’t look at yet, I’m afraid.')
  return parts.filter(Boolean).join('\n\n')
}

function opening({ name, kind, language, about, files, more, branch, changed }: Facts): string {
  if (!files) return `**${name}** is still empty. A good moment to begin.`
  const size = `${more ? 'more than ' : ''}${many(files, 'file')}`
  const written = language ? `, written mostly in ${language}` : ''
  const lines = [`**${name}** is ${kind ?? 'a folder'} with ${size}${written}.`]
  if (about) lines.push(`In its own words: *${about}*`)
  if (branch) {
    const verb = changed === 1 ? 'has' : 'have'
    const state = changed ? `${many(changed, 'file')} ${verb} changed since the last commit` : 'everything is committed'
    lines.push(`You are on the branch ${code(branch)}; ${state}.`)
  }
  return lines.join(' ')
}

function standing({ places, top }: Facts): string {
  const rows = places.map(({ path, files, language, about }) => {
    const inside = `${many(files, 'file')}${language ? `, mostly ${language}` : ''}`
    return `- ${code(`${path}/`)}: ${about ? `${about} (${inside})` : inside}`
  })
  const shown = top.filter((name) => !name.startsWith('.')).slice(0, 5)
  if (shown.length) rows.push(`- at the top: ${shown.map(code).join(', ')}`)
  return rows.length ? `### What stands where\n${rows.join('\n')}` : ''
}

function starting({ commands }: Facts): string {
  const order = ['install', 'build', 'start', 'test'] as const
  // Sorted by what they do, not by where they were found; commands for the same purpose keep the
  // order they have in the facts.
  const lines = order.flatMap((does) => commands.filter((command) => command.does === does).map(({ line }) => line))
  return lines.length ? `### How to start it\n\`\`\`sh\n${lines.join('\n')}\n\`\`\`` : ''
}

function asking({ places, top, commands, files }: Facts): string {
  const readable = top.find((name) => /\.(md|txt|json|toml)$/i.test(name) && !name.startsWith('.'))
  // A test is suggested before a start. With neither, the example falls back to `date`, so there
  // is always something to run.
  const run = commands.find(({ does }) => does === 'test') ?? commands.find(({ does }) => does === 'start')
  const examples = [
    files ? `list${places[0] ? ` ${places[0].path}` : ''}` : null,
    readable ? `read ${readable}` : null,
    files ? 'find TODO' : null,
    'write notes.md: A first thought',
    `run ${run?.line ?? 'date'}`,
    'ask me something',
  ]
  const list = examples.flatMap((example) => (example ? [`- ${code(example)}`] : []))
  return `### What you can ask me\nI work without a language model, so I keep to plain requests. These I do well:\n${list.join('\n')}`
}
