type Joined<Parts> = Parts extends [infer First, ...infer Rest] ? First & Joined<Rest> : unknown

/** What services answer to pages, as one record. A plain spread would let the later of two answers win unnoticed. */
export function joinHandlers<Parts extends object[]>(...parts: Parts): Joined<Parts> {
  const joined = new Map<string, unknown>()
  for (const [channel, handler] of parts.flatMap((part) => Object.entries(part))) {
    if (joined.has(channel)) throw new Error(`Two services answer ${channel}`)
    joined.set(channel, handler)
  }
  return Object.fromEntries(joined) as Joined<Parts>
}
