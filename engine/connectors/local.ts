/**
 * How a tool server on this computer starts: with what the person can reach, as any program that they have chosen. If its
 * program or its code lie where an agent can write, it starts inside the sandbox. Else an agent could write itself a program
 * that nobody has allowed.
 */
import { join, resolve } from 'node:path'
import type { Run } from '#engine/run/run.ts'
import { foldersAround, real } from '#engine/run/sandbox.ts'
import { enterFenced } from '#engine/tools/fence/fence.ts'
import type { Workspaces } from '#engine/workspace/workspaces.ts'
import type { PipeStart } from './pipe.ts'
import type { Server } from './roster.ts'
import type { Workplaces } from './workplaces.ts'

export interface LocalNeeds {
  workspaces: Workspaces
  /** Where agents work, beside the folders that the person trusts. */
  workplaces: Pick<Workplaces, 'has'>
}

export type LocalServer = Pick<Server, 'command' | 'args' | 'folder'>

/** Some programs fetch what they run. What follows its name is for that one, not code. */
export const runsPackages = ({ command, args }: Pick<Server, 'command' | 'args'>) =>
  /(^|[\s/\\])(npx|uvx|bunx|pnpx|pipx|dlx)(\.cmd|\.exe)?(\s|$)/.test(`${command} ${args[0] ?? ''}`)

export async function startOf(
  server: LocalServer,
  env: Record<string, string>,
  { workspaces, workplaces }: LocalNeeds,
  signal: AbortSignal,
): Promise<PipeStart> {
  const { command, args, folder } = server
  const { run } = workspaces
  const from = folder ?? run.home
  const file = await findFile(command!, from, run)
  if (!file) throw new Error(`There is no program “${command}” on this computer.`)
  const start = { file, args, folder: from, environment: env }
  const code = codeOf(server, env).map((path) => resolve(from, path))
  const place = await writablePlace([file, from, ...code], { workspaces, workplaces })
  if (!place) return { ...start, reach: null }
  const fence = await enterFenced(workspaces, place, 'ask')
  return { ...start, folder: fence.inside.root, reach: await fence.reach(signal) }
}

async function findFile(command: string, from: string, run: Pick<Run, 'find' | 'home'>): Promise<string | null> {
  if (!/[\\/]/.test(command)) return run.find(command)
  const path = command.startsWith('~/') ? join(run.home, command.slice(2)) : resolve(from, command)
  return real(path).length ? path : null
}

/** Whatever names a place may name code. */
function codeOf(server: LocalServer, env: Record<string, string>): string[] {
  const searched = ['PYTHONPATH', 'NODE_PATH'].flatMap((name) => env[name]?.split(':') ?? [])
  const words = server.args.map((word) => word.replace(/^--?[\w-]+=/, ''))
  // One of them may be a whole line for a shell.
  const inLines = words.flatMap((word) => word.match(/[^\s'"=:;&|()<>]*\/[^\s'"=:;&|()<>]*/g) ?? [])
  const first = words.find((word) => !word.startsWith('-') && word !== 'dlx')
  return [...(runsPackages(server) ? [first ?? ''] : [...words, ...inLines]), ...searched].filter(Boolean)
}

/** The nearest folder around one of these files in which agents work. */
async function writablePlace(files: readonly string[], { workspaces, workplaces }: LocalNeeds): Promise<string | null> {
  for (const file of new Set(files.flatMap(real))) {
    for (const place of [file, ...foldersAround(file, '/')]) {
      if (workplaces.has(place) || (await workspaces.isTrusted(place))) return place
    }
  }
  return null
}
