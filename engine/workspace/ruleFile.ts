import { redactCredentials } from '#core/secrets/credentials.ts'
import type { StandingRule } from '#engine/records.ts'
import type { Workspaces } from './workspaces.ts'

export const ruleFile = '.ridavuz/permissions.toml'

export const ruleHeading = `# What you always allow in this folder, written down here for you to read.
# Ridavuz keeps the rules themselves elsewhere: changing this file changes nothing.
`

/** Writes into a folder, for people, what is always allowed there. Nothing reads it: a folder brings no rights along. */
export function createRuleFile({ enter, files }: Pick<Workspaces, 'enter' | 'files'>) {
  let last: Promise<unknown> = Promise.resolve()

  async function write(folder: string, rules: readonly StandingRule[]) {
    const inside = await enter(folder)
    const before = await files.read(inside, ruleFile).catch(() => null)
    // What somebody else keeps there stays.
    if (before ? !before.content.startsWith(ruleHeading) : !rules.length) return
    await files.write(inside, ruleFile, [ruleHeading, ...rules.map(entry)].join('\n'), before?.revision ?? null)
  }

  return function showRules(folder: string, rules: readonly StandingRule[]): Promise<void> {
    const written = last.then(() => write(folder, rules))
    last = written.catch(() => {})
    return written
  }
}

/** A string of JSON is one of TOML, too. */
const entry = ({ tool, command, path }: StandingRule) =>
  ['[[allow]]', ...Object.entries({ tool, command, path }).flatMap(([name, value]) => line(name, value)), ''].join('\n')

const line = (name: string, value: string | undefined) =>
  value === undefined ? [] : `${name} = ${JSON.stringify(redactCredentials(value))}`
