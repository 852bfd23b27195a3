/** Brings the files of a plugin into a folder, from wherever they are. Nothing that comes with them runs. */
import { createHash } from 'node:crypto'
import { existsSync } from 'node:fs'
import { readdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { gitEnvironment, gitNeverAsks, gitOptions } from '#core/git/options.ts'
import { z } from '#core/schema.ts'
import type { Run } from '#engine/run/run.ts'
import type { Downloads } from './downloads.ts'
import { manifestFile } from './manifest.ts'
import { Refused } from './refused.ts'
import type { Source } from './sources.ts'
import { copyTree } from './tree.ts'
import { unpack } from './unpack.ts'

export interface BringNeeds {
  downloads: Downloads
  run: Pick<Run, 'find' | 'program'>
  /** Where packages come from. */
  registry: string
}

export const usualRegistry = 'https://registry.npmjs.org/'

const Package = z.object({ dist: z.object({ tarball: z.url(), integrity: z.string().optional() }) })

export function createBring({ downloads, run, registry }: BringNeeds) {
  /** Where a repository is by now. git would go there too, whatever host that is. */
  async function placeOf({ href }: URL, signal: AbortSignal): Promise<string> {
    const list = '/info/refs?service=git-upload-pack'
    const found = await downloads.follow(new URL(href + list), signal).catch((error) => {
      if (error instanceof Refused || signal.aborted) throw error
      // The person's git may know another way.
      return null
    })
    await found?.answer.body?.cancel()
    return found?.url.href.endsWith(list) ? found.url.href.slice(0, -list.length) : href
  }

  async function clone(url: URL, folder: string, signal: AbortSignal) {
    const place = await placeOf(url, signal)
    const git = await run.find('git')
    if (!git) throw new Error('git is not installed')
    // Links come as files that name their goal. Large files elsewhere stay there.
    const plain = ['core.symlinks=false', 'core.autocrlf=false', 'http.followRedirects=false'].flatMap((one) => [
      '-c',
      one,
    ])
    const whole = ['clone', '--quiet', '--depth=1', '--no-tags', '--no-recurse-submodules']
    const ended = await run.program({
      file: git,
      args: [...gitOptions, ...plain, ...whole, '--', place, folder],
      folder,
      environment: { ...gitEnvironment, ...gitNeverAsks, GIT_LFS_SKIP_SMUDGE: '1' },
      signal,
    })
    signal.throwIfAborted()
    if (ended.exitCode !== 0) throw new Error(ended.errors.trim().split('\n').at(-1) || 'git has failed')
    await rm(join(folder, '.git'), { recursive: true, force: true })
  }

  async function fetchPackage(name: string, version: string | null, folder: string, signal: AbortSignal) {
    const about = new URL(`${name.replace('/', '%2F')}/${version ?? 'latest'}`, registry.replace(/\/?$/, '/'))
    const { dist } = Package.parse(JSON.parse(Buffer.from(await downloads.download(about, signal)).toString()))
    const archive = await downloads.download(new URL(dist.tarball), signal)
    const [, kind, sum] = /(sha512)-(\S+)/.exec(dist.integrity ?? '') ?? []
    if (kind && createHash(kind).update(archive).digest('base64') !== sum) throw new Error('the package is damaged')
    await unpack(archive, folder)
  }

  /** Answers where in the folder the plugin lies: most archives have everything in one folder of their own. */
  return async (source: Source, folder: string, signal: AbortSignal): Promise<string> => {
    if (source.kind === 'folder') await copyTree(source.path, folder)
    else if (source.kind === 'repository') await clone(source.url, folder, signal)
    else if (source.kind === 'package') await fetchPackage(source.name, source.version, folder, signal)
    else await unpack(await downloads.download(source.url, signal), folder)
    const [only, ...others] = await readdir(folder)
    const isWrapped = only && !others.length && existsSync(join(folder, only, manifestFile))
    return isWrapped ? join(folder, only) : folder
  }
}

/** Why it didn't come, for whoever reads on after a colon. */
export function reasonOf(error: unknown): string {
  const { message, cause, name, code } = error as NodeJS.ErrnoException
  if (name === 'TimeoutError') return 'it took too long'
  if (code === 'ENOENT' || code === 'ENOTDIR') return 'there is no such folder'
  const reason = message === 'fetch failed' && cause instanceof Error ? cause.message : message
  return reason.replace(/\.$/, '')
}
