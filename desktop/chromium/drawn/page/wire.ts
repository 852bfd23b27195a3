import type { Look } from '#core/drawn/messages.ts'

/** The other end of a document in a window of the shell's own; the shell provides it. */
interface ShellWindowPort {
  send(message: unknown): void
  listen(hear: (message: unknown) => void): () => void
}

declare const shellWindow: ShellWindowPort

/** Hears the host, and says that the document is there. */
export function connect<Hears, Says>(hear: (message: Hears) => void): (message: Says) => void {
  shellWindow.listen((message) => hear(message as Hears))
  shellWindow.send({ kind: 'ready' })
  return (message) => shellWindow.send(message)
}

export function wear({ theme, locale }: Look) {
  document.documentElement.dataset.theme = theme
  document.documentElement.lang = locale
}
