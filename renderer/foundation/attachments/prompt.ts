/** The message as the agent reads it: what was typed, then what was pasted, then the files by their path. */
import { type AttachmentItem, isFile, isPasted } from './items.ts'

const joined = (...parts: string[]) => parts.filter(Boolean).join('\n\n')
const pastedTexts = (items: readonly AttachmentItem[]) => items.filter(isPasted).map(({ text }) => text)

/** "@" and the path, short when the file lies in the folder, in quotes where it would fall apart. */
export function fileMention(path: string, folder: string | null): string {
  const root = folder?.replace(/[/\\]+$/, '')
  const isInside = root !== undefined && path.startsWith(root) && /^[/\\]./.test(path.slice(root.length))
  const short = isInside ? path.slice(root.length + 1) : path
  if (!/[\s"']/.test(short)) return `@${short}`
  const quote = ['"', "'"].find((sign) => !short.includes(sign)) ?? ''
  return `@${quote}${short}${quote}`
}

export function composePrompt(message: string, items: readonly AttachmentItem[], folder: string | null): string {
  const mentions = items.filter(isFile).map(({ path }) => fileMention(path, folder))
  return joined(message, ...pastedTexts(items), mentions.join(' '))
}

/** For a message that leaves this computer: its files travel as uploads. */
export const cloudPromptText = (message: string, items: readonly AttachmentItem[]): string =>
  joined(message, ...pastedTexts(items)) || items.map(({ name }) => name).join(', ')
