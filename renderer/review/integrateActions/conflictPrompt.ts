import type { Conflict } from './site.ts'

/** For the agent, in its own language. */
export function conflictPrompt({ branch, parentBranch, detail }: Conflict): string {
  const parent = `\`${parentBranch?.trim() || 'the main branch'}\``
  const own = `\`${branch}\``
  const words = [
    `Bringing branch ${own} back into ${parent} hit merge conflicts.`,
    `Please resolve the conflicts cleanly so ${own} can be integrated into ${parent}.`,
  ].join(' ')
  return detail.trim() ? `${words}\n\n${detail.trim()}` : words
}
