/** The frame in which the words of one agent reach another one, so that nobody takes them for the person's. */
const name = 'untrusted_agent_message'
const longestSender = 64

export interface AgentMessage {
  sender: string
  body: string
}

/** Nothing of it can open or close a frame any more. */
export function escapeAgentMessageTags(text: string): string {
  const clean = text.replaceAll('\0', '')
  let escaped = ''
  let done = 0
  for (let at = clean.indexOf('<'); at >= 0; at = clean.indexOf('<', at + 1)) {
    let next = skipSpace(clean, at + 1)
    if (clean[next] === '/') next = skipSpace(clean, next + 1)
    if (clean.slice(next, next + name.length).toLowerCase() !== name) continue
    escaped += `${clean.slice(done, at)}&lt;`
    done = at + 1
  }
  return escaped + clean.slice(done)
}

function skipSpace(text: string, from: number) {
  let at = from
  while (at < text.length && /\s/.test(text[at]!)) at++
  return at
}

/** A name that can stand in the frame. */
export function sanitizePeerSender(text: string): string {
  const kept = text
    .trim()
    .replace(/\s/g, '_')
    .replace(/[^\w.:-]/g, '')
  return kept.slice(0, longestSender) || 'unknown'
}

export const wrapAgentMessage = ({ sender, body }: AgentMessage) =>
  `<${name} sender="${sanitizePeerSender(sender)}">\n${escapeAgentMessageTags(body)}\n</${name}>`

/** Null unless all of the text is one such message. */
export function unwrapAgentMessage(text: string): AgentMessage | null {
  const whole = text.trim()
  const opening = new RegExp(`^<${name}\\s+sender="([^"]+)">\\r?\\n`, 'i').exec(whole)
  const closing = `</${name}>`
  if (!opening || whole.slice(-closing.length).toLowerCase() !== closing) return null
  const inner = whole.slice(opening[0].length, -closing.length)
  if (!inner.endsWith('\n')) return null
  const body = inner.replace(/\r?\n$/, '').replace(new RegExp(`&lt;(?=(?:/\\s*)?${name})`, 'gi'), '<')
  return { sender: sanitizePeerSender(opening[1]!), body }
}
