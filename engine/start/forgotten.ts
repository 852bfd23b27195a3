import { readFileSync } from 'node:fs'

/**
 * A host notes each Engine right after starting it, so that its next run finds it. Killed between the two, it leaves one
 * that would run for ever. Asked once, at the start: afterwards an Engine works on without its host.
 */
export function isForgotten({ RIDAVUZ_NOTED_BY = '', RIDAVUZ_RUNTIME_TOKEN = '' }: NodeJS.ProcessEnv): boolean {
  const [, host, record] = /^(\d+) (.+)$/s.exec(RIDAVUZ_NOTED_BY) ?? []
  if (!host || !record) return false
  const isHostThere = holds(() => process.kill(Number(host), 0))
  return !isHostThere && !holds(() => readFileSync(record, 'utf8').includes(RIDAVUZ_RUNTIME_TOKEN))
}

function holds(ask: () => boolean): boolean {
  try {
    return ask()
  } catch {
    return false
  }
}
