/** The message as the agent reads it: what was typed, then what was pasted, then the files by their path. */
import { type AttachmentItem, isFile, isPasted } from './items.ts'

const joined = (...parts: string[]) => parts.filter(Boolean).join('\n\n')
const pastedTexts = (items: readonly AttachmentItem[]) => items.filter(isPasted).map(({ text }) => text)

/** The whole path of a file that lies elsewhere. */
function pathFrom(folder: string | null, path: string): string {
  const root = folder?.replace(/[/\\]+$/, '')
  const isInside = root !== undefined && path.startsWith(root) && /^[/\\]./.test(path.slice(root.length))
  return isInside ? path.slice(root.length + 1) : path
}

/** "@" and the path, short when the file lies in the folder, in quotes where it would fall apart. */
export function fileMention(path: string, folder: string | null): string {
  const short = pathFrom(folder, path)
  if (!/[\s"']/.test(short)) return `@${short}`
  const quote = ['"', "'"].find((sign) => !short.includes(sign)) ?? ''
  return `@${quote}${short}${quote}`
}

/** What others have written, or is only shown: quotes, and blocks of code. */
const notOwn = /^>.*$|^ {0,3}(`{3,}|~{3,})[\s\S]*?(?:^ {0,3}\1|(?![\s\S]))/gm
/** A mention that leads out of the folder. */
const farMention = /(?<!\S)@(?:(["'])((?:~?\/|\.\.\/|[a-z]:\\).+?)\1|((?:~?\/|\.\.\/|[a-z]:\\)\S*[^\s.,;:!?)]))/gi

const mentionedFar = (text: string): string[] =>
  [...text.replace(notOwn, '').matchAll(farMention)].map(([, , quoted, plain]) => quoted ?? plain!)

/** It comes from elsewhere, and would pass for the person's own word for these files. */
export const namesFiles = (pasted: string): boolean => mentionedFar(pasted).length > 0

/** Files out of the folder that the person has attached or named themselves, not those that a pasted text names. */
export const namedFiles = (text: string, items: readonly AttachmentItem[], folder: string | null): string[] => [
  ...items.flatMap((item) => (isFile(item) && pathFrom(folder, item.path) === item.path ? [item.path] : [])),
  ...mentionedFar(text),
]

/**
 * A pasted text that names files is sent as a block: whoever takes the message back into the field, to say it otherwise,
 * still hasn't named them.
 */
function asPasted(text: string): string {
  if (!namesFiles(text)) return text
  const longest = Math.max(2, ...Array.from(text.matchAll(/~+/g), ([marks]) => marks.length))
  const fence = '~'.repeat(longest + 1)
  return `${fence}\n${text}\n${fence}`
}

export function composePrompt(message: string, items: readonly AttachmentItem[], folder: string | null): string {
  const mentions = items.filter(isFile).map(({ path }) => fileMention(path, folder))
  return joined(message, ...pastedTexts(items).map(asPasted), mentions.join(' '))
}

/** For a message that leaves this computer: its files travel as uploads. */
export const cloudPromptText = (message: string, items: readonly AttachmentItem[]): string =>
  joined(message, ...pastedTexts(items)) || items.map(({ name }) => name).join(', ')
