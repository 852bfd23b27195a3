/** Other computers and systems that the person has set up, to open a terminal on. */
import { join } from 'node:path'
import type { Clock } from '#core/clock.ts'
import type { TerminalProfile } from '#core/records/terminals.ts'
import { readOrdinaryText } from '#main/files/ordinary.ts'
import { type Environment, startProgram } from '#main/run/run.ts'
import { isDistribution, isHostAlias, systemProgram } from './command.ts'

export interface ProfilesNeeds {
  clock: Clock
  environment: Environment
  /** The person's home folder. */
  home: string
  system: NodeJS.Platform
}

/**
 * The longest that wsl.exe may take to list its distributions before it is killed.
 */
const limitMs = 4000

export function createProfiles({ clock, environment, home, system }: ProfilesNeeds) {
  async function readHosts() {
    // Settings that can't be read count as empty, so the list simply has no hosts.
    const text = await readOrdinaryText(join(home, '.ssh', 'config')).catch(() => '')
    return parseSshHosts(text)
  }

  async function readDistributions() {
    if (system !== 'win32') return []
    const program = startProgram(systemProgram(environment, 'wsl.exe'), ['--list', '--quiet'], { environment })
    const chunks: Uint8Array[] = []
    program.onOutput((chunk) => void chunks.push(chunk))
    // Set before the wait, as a program that hangs would otherwise keep the whole list waiting. It
    // is cancelled once the program has closed.
    const cancel = clock.after(limitMs, program.kill)
    await program.closed
    cancel()
    // Output counts only after exit code 0, so a list cut short by an error isn't shown in part.
    return program.exit?.code === 0 ? parseDistributions(Buffer.concat(chunks)) : []
  }

  return async function listTerminalProfiles(): Promise<TerminalProfile[]> {
    const [hosts, distributions] = await Promise.all([readHosts(), readDistributions()])
    return [
      ...hosts.map((name) => ({ kind: 'ssh' as const, name })),
      ...distributions.map((name) => ({ kind: 'wsl' as const, name })),
    ]
  }
}

/** The names after `Host`, without patterns and what they leave out. */
export function parseSshHosts(config: string): string[] {
  const names = config.split('\n').flatMap((line) => {
    // Takes what follows the keyword up to a '#'. 'Host one *.example # x' gives 'one *.example ',
    // and 'host=five' gives 'five'. Other lines give an empty string.
    const [, named = ''] = /^\s*host(?:\s*=\s*|\s+)([^#]*)/i.exec(line) ?? []
    return named.trim().split(/\s+/)
  })
  // Quotes go first, because isHostAlias would refuse them. It then drops patterns, '!' names and
  // empty strings, and the Set keeps the first of equal names.
  return [...new Set(names.map((name) => name.replace(/^"(.*)"$/, '$1')).filter(isHostAlias))]
}

/**
 * Decodes as UTF-16, as wsl.exe writes its list. Blank lines fail isDistribution and fall out.
 */
export const parseDistributions = (output: Buffer): string[] =>
  output
    .toString('utf16le')
    .replaceAll('\0', '')
    .split(/\r?\n/)
    .map((line) => line.trim())
    .filter(isDistribution)
