import type { Environment } from '#main/run/run.ts'
import { personEnvironment } from '#main/run/tool.ts'

/** What a start through another program leaves behind. */
const leftBehind = /^(electron_.*|npm_.*|__cfbundleidentifier)$/i
const shortestSecret = 8

/** The person's own variables, without ours and without any that holds one of these secrets. */
export function terminalEnvironment(all: Environment, secrets: (string | undefined)[]): Environment {
  const hidden = secrets.filter((secret) => secret !== undefined && secret.length >= shortestSecret) as string[]
  const own = Object.entries(personEnvironment(all)).filter(
    ([name, value]) =>
      value !== undefined && !leftBehind.test(name) && !hidden.some((secret) => value.includes(secret)),
  )
  const environment = Object.fromEntries(own)
  return { ...environment, TERM: 'xterm-256color', COLORTERM: 'truecolor', LANG: environment.LANG || 'en_US.UTF-8' }
}
