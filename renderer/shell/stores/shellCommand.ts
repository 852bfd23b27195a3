/** A command on its way from a message to the terminal. One waits at a time, and it is delivered once. */
import { createSignal, type Off } from '#core/signal.ts'

const handedOver = createSignal()
let waiting: string | null = null

export function handToTerminal(command: string): void {
  // It is typed into a shell, where a tab would complete a name and make another command of it.
  waiting = command.replaceAll('\t', ' ')
  handedOver.tell()
}

/** Also for the window when its folder or person changes: what was meant for one must not run in another. */
export function takePendingShellCommand(): string | null {
  const command = waiting
  waiting = null
  return command
}

export const subscribePendingShellCommand = (listener: () => void): Off => handedOver.on(listener)

const shells = ['bash', 'sh', 'zsh', 'shell', 'console', 'shellsession']

/** The command of a code block that is one line for a shell. */
export function shellCommandFromFence(code: string, language: string | null | undefined): string | null {
  if (!shells.includes(language?.toLowerCase() ?? '')) return null
  let end = code.length
  while (code[end - 1] === '\n') end -= code[end - 2] === '\r' ? 2 : 1
  const line = code.slice(0, end)
  if (/[\u0000-\u0008\u000a-\u001f\u007f]/.test(line)) return null
  return line.replace(/^[ \t]*\$[ \t]+/, '').trim() || null
}
