/** Shows the person the file in which their Vuzez's soul is written. */
import { lstatSync, mkdirSync, realpathSync } from 'node:fs'
import { dirname, isAbsolute, join, relative } from 'node:path'
import type { Handlers } from '#core/channels/types.ts'
import type { Clock } from '#core/clock.ts'
import type { Shell } from '#desktop/shell.ts'
import { createAsk } from '#main/engine/ask.ts'
import { sendByFetch } from '#main/engine/send.ts'
import type { EngineConnection } from '#main/engine/view.ts'
import type { WindowContext } from './context.ts'

export interface SoulNeeds {
  shell: Pick<Shell, 'outside'>
  clock: Clock
  fetch: typeof fetch
  /** The folder `ossels` of the application's home. */
  osselsFolder: string
  replay: boolean
}

export type SoulLocation = { kind: 'file' | 'dir'; path: string }

const patienceMs = 3_000

export function createSoul({ shell, clock, fetch, osselsFolder, replay }: SoulNeeds) {
  const ask = createAsk(sendByFetch(fetch), clock)

  /** Where the Engine says that the soul lies. */
  async function askEngine({ endpoint, token }: EngineConnection): Promise<string | null> {
    const question = { headers: { authorization: `Bearer ${token}` }, limitMs: patienceMs }
    // The leading slash replaces whatever path the endpoint has. A failed request counts as no
    // answer, which leads to the default folder.
    const reply = await ask(new URL('/v1/vuzez/soul', endpoint), question).catch(() => null)
    const path = (reply?.body as { path?: unknown } | undefined)?.path
    return typeof path === 'string' && path.trim() ? path.trim() : null
  }

  // Without a connection the Engine isn't asked and the search goes on with null. In replay, or
  // for a closed window, nothing is asked or created.
  async function revealVuzezFolder({ window, engine }: WindowContext) {
    if (replay || window.closed) return false
    const connection = engine?.connection()
    const found = resolveSoulLocation(osselsFolder, connection ? await askEngine(connection) : null)
    if (!found) return false
    // Null from `openPath` is taken as success; anything else makes the answer false.
    if (found.kind === 'dir') return (await shell.outside.openPath(found.path)) === null
    await shell.outside.showFile(found.path)
    return true
  }

  return {
    revealVuzezFolder,
    handlers: { 'vl:reveal-vuzez-folder': revealVuzezFolder } satisfies Partial<Handlers<WindowContext>>,
  }
}

const realPath = (path: string) => {
  try {
    return realpathSync.native(path)
  } catch {
    return null
  }
}

/** The soul's file, or else its folder; nothing outside the Ossels folder, whatever the Engine says. */
export function resolveSoulLocation(osselsFolder: string, soulPath: string | null): SoulLocation | null {
  const usual = join(osselsFolder, 'default')
  try {
    mkdirSync(usual, { recursive: true, mode: 0o700 })
  } catch {
    // What is there is looked at all the same.
  }
  // Resolved after the folder is made, since a missing path gives null. Both sides of the
  // comparisons below are then free of links.
  const root = realPath(osselsFolder)
  if (root === null) return null
  const inside = (path: string | null): path is string => {
    // For the root /o, /o/mine gives `mine` and passes; /o itself gives an empty way and /x gives
    // `../x`, so both fail. An absolute way comes up between Windows drives.
    const way = path === null ? '' : relative(root, path)
    return way !== '' && !way.startsWith('..') && !isAbsolute(way)
  }
  // Of the Engine's path just the folder counts: /o/mine/other.md leads to /o/mine/SOUL.md. If
  // that folder is missing or outside, the default one is tried.
  const folder = [soulPath === null ? null : realPath(dirname(soulPath)), realPath(usual)].find(inside)
  if (!folder) return null
  const file = join(folder, 'SOUL.md')
  try {
    // `lstatSync` doesn't follow a link, so a linked SOUL.md is refused and its folder given; a
    // missing one throws and ends there too.
    const real = realPath(file)
    if (lstatSync(file).isFile() && inside(real) && dirname(real) === folder) return { kind: 'file', path: real }
  } catch {
    // There is no such file yet.
  }
  return { kind: 'dir', path: folder }
}
