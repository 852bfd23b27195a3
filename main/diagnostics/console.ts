/** What host and pages log of their own failures belongs to the problems as well. */
import type { Page } from '#desktop/shell.ts'
import type { Redaction } from '#main/secrets/redaction.ts'

export type OwnConsole = Pick<Console, 'error' | 'warn'>

export interface ConsoleHooksNeeds {
  console: OwnConsole
  secrets: Pick<Redaction, 'redactRegistered'>
  noteProblem(kind: string, detail: string): void
}

/** How each line of ours begins. */
const ours = '[ridavuz]'

export function createConsoleHooks({ console, secrets, noteProblem }: ConsoleHooksNeeds) {
  function hook(level: keyof OwnConsole, kind: string) {
    const write = console[level].bind(console)
    console[level] = (...values: unknown[]) => {
      if (typeof values[0] !== 'string' || !values[0].startsWith(ours)) return write(...values)
      const line = values.map(String).join(' ')
      write(secrets.redactRegistered(line))
      noteProblem(kind, line)
    }
  }

  return {
    hookConsole() {
      hook('error', 'logged error')
      hook('warn', 'logged warning')
    },
    /** `label` says which application the page belongs to. */
    pageConsoleHook(page: Page, label: string) {
      page.onConsole(({ level, text }) => {
        if (level === 'error' && text.startsWith(ours)) noteProblem('logged error', `${text} (app ${label})`)
      })
    },
  }
}
