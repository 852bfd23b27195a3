/** Brings a message into view, also one that the list hasn't drawn: its dot in the minimap knows the way. */

/** How many frames the conversation gets to appear, and the list to arrive. */
const FRAMES_TO_APPEAR = 30
const FRAMES_TO_ARRIVE = 20

const nextFrame = () => new Promise(requestAnimationFrame)
const all = (selector: string) => [...document.querySelectorAll<HTMLElement>(selector)]

export function findMessageElement(id: string | null, text: string | null): HTMLElement | null {
  const [named] = id ? all(`[data-message-id="${CSS.escape(id)}"]`) : []
  const words = text?.trim()
  if (named || !words) return named ?? null
  // biome-ignore lint/performance/useDomNodeTextContent: only the rendered text has the breaks between paragraphs
  const holdsWords = ({ innerText, textContent }: HTMLElement) =>
    innerText.includes(words) || textContent.includes(words)
  return all('article[data-message-role="mine"]').find(holdsWords) ?? null
}

export function findTurnDot(turnNumber: number | null | undefined, text: string | null): HTMLElement | null {
  const [numbered] = turnNumber && turnNumber > 0 ? all(`button[data-turn-dot="${turnNumber}"]`) : []
  const start = text?.replace(/\s+/g, ' ').trim().slice(0, 32)
  if (numbered || !start) return numbered ?? null
  return all('button[data-turn-dot]').find((dot) => (dot.ariaLabel ?? dot.textContent).includes(start)) ?? null
}

export async function scrollToMessage(
  id: string | null,
  text: string | null,
  { turnNumber }: { turnNumber?: number | null } = {},
): Promise<boolean> {
  if (!id && !text) return false
  const findMessage = () => findMessageElement(id, text)
  const findDot = () => findTurnDot(turnNumber, text)

  for (let frame = 0; frame < FRAMES_TO_APPEAR && !findMessage() && !findDot(); frame++) await nextFrame()
  const dot = findMessage() ? null : findDot()
  dot?.click()
  for (let frame = 0; dot && frame < FRAMES_TO_ARRIVE && !findMessage(); frame++) await nextFrame()

  const message = findMessage()
  message?.scrollIntoView({ block: 'center', behavior: 'instant' })
  message?.focus({ preventScroll: true })
  return message !== null
}
