/** Makes this program the one that opens `ridavuz:` links, as desktops on Linux want it said. */
import { mkdirSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import type { Clock } from '#core/clock.ts'
import { createProgramStarter, type Environment, type StartProgram } from '#desktop/system/programs.ts'

export interface LinkNeeds {
  name: string
  environment: Environment
  clock: Clock
  system?: string
  /** The program and its first words; the link comes after them. */
  command: readonly string[]
  start?: StartProgram
}

/** A word as it stands in a desktop entry: nothing in it means anything to whoever reads the line. */
const quote = (word: string) =>
  `"${word
    .replace(/[\\"`$]/g, '\\$&')
    .replaceAll('\\', '\\\\')
    .replaceAll('%', '%%')}"`

export async function registerLinks(needs: LinkNeeds): Promise<boolean | 'unsupported'> {
  const { name, environment, clock, command, system = process.platform } = needs
  const { start = createProgramStarter(environment, system, clock) } = needs
  if (system !== 'linux') return 'unsupported'
  const folder = join(environment.XDG_DATA_HOME || join(environment.HOME || homedir(), '.local/share'), 'applications')
  const entry = [
    '[Desktop Entry]',
    'Type=Application',
    `Name=${name}`,
    `Exec=${command.map(quote).join(' ')} %u`,
    'MimeType=x-scheme-handler/ridavuz;',
    'NoDisplay=true',
    'StartupWMClass=Ridavuz',
  ]
  try {
    mkdirSync(folder, { recursive: true })
    writeFileSync(join(folder, 'ridavuz-links.desktop'), `${entry.join('\n')}\n`)
  } catch {
    return false
  }
  return (await start('xdg-mime', ['default', 'ridavuz-links.desktop', 'x-scheme-handler/ridavuz'])) === 'started'
}
