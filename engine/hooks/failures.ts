/**
 * How each hook failed the last time, until it does well again. Most run where nobody sees them, and in any Engine, so it
 * is kept for the page that lists them.
 */
import { createHash } from 'node:crypto'
import { readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import type { Clock } from '#core/clock.ts'
import { z } from '#core/schema.ts'
import { redactSecrets } from '#core/secrets/redact.ts'
import { writeWhole } from '#engine/store/whole.ts'
import { nameOf, type Ran, usualSeconds } from './runHook.ts'
import type { FoundHook } from './sources.ts'

const Failure = z.object({ at: z.number(), why: z.string() })

/** With these a shell says that it can't run the command. */
const unrunnable = [126, 127]
/** Any other number is an answer there: it refuses something, or has found something. */
const answering = ['tool_call_before', 'tool_call_after', 'message_submit']

export function createFailures({ folder: place, clock }: { folder: string; clock: Clock }) {
  function fileOf({ source, plugin, event, matcher, condition, command }: FoundHook, folder: string | null) {
    const whole = JSON.stringify([source === 'project' ? folder : plugin, event, matcher, condition, command])
    return join(place, `failed-${createHash('sha256').update(whole).digest('hex')}`)
  }

  return {
    note(hook: FoundHook, folder: string | null, ran: Ran) {
      // Somebody has stopped it: that says nothing.
      if (ran.how === 'stopped') return
      const file = fileOf(hook, folder)
      const why = reasonIn(hook, ran)
      try {
        if (why === null) rmSync(file, { force: true })
        else writeWhole(file, JSON.stringify({ at: clock.now(), why } satisfies z.infer<typeof Failure>))
      } catch {
        // A full disk. Whoever runs hooks has other things to do.
      }
    },
    /** In words for the person; null when it did well, or has never run. */
    of(hook: FoundHook, folder: string | null): string | null {
      try {
        const { at, why } = Failure.parse(JSON.parse(readFileSync(fileOf(hook, folder), 'utf8')))
        const when = new Date(at).toLocaleString('en', { dateStyle: 'medium', timeStyle: 'short' })
        return `The hook ${nameOf(hook)} failed on ${when}: ${why}`
      } catch {
        return null
      }
    },
  }
}

function reasonIn({ event, seconds }: FoundHook, { how, exitCode, output, errors }: Ran): string | null {
  if (how === 'time') return `it took longer than ${seconds ?? usualSeconds} s.`
  const said = redactSecrets((errors || output).slice(-500)).trim()
  if (how === 'not_started') return `it didn’t start. ${said}`
  const isAnswer = answering.includes(event) && !unrunnable.includes(exitCode ?? 0)
  return exitCode === 0 || isAnswer ? null : `exit code ${exitCode}. ${said}`.trim()
}
