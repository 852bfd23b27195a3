/** What a view that failed to render says about itself in the console: who and why, nothing of what it held. */

const LONGEST = 300
const FRAMES = 6

/** An error says its name and message. Anything else that was thrown may hold the person's words: only its type is told. */
export function describeRenderError(thrown: unknown): string {
  const text = thrown instanceof Error ? `${thrown.name}: ${thrown.message}` : typeof thrown
  return text.replace(/\s+/g, ' ').slice(0, LONGEST)
}

/** The components around the failure, the nearest first. */
export function componentTrail(stack: string | null | undefined): string {
  const names = [...(stack ?? '').matchAll(/^\s*(?:at|in) ([\w$.]+)/gm)].map(([, name]) => name)
  return names.length ? ` · in ${names.slice(0, FRAMES).join(' < ')}` : ''
}
