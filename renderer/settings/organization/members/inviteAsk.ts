let isAsked = false

/** Whoever comes to the members next wants to invite somebody. */
export function askToInvite(): void {
  isAsked = true
}

export function takeInviteAsk(): boolean {
  const wasAsked = isAsked
  isAsked = false
  return wasAsked
}
